/** Highlights an element for a moment. Chrome before 84 needs a last keyframe that sets the same properties as the others. */
export function highlightElement(element: Element | null | undefined, backgroundColor: string): Animation | undefined {
  if (!element?.animate) return undefined
  const originalColour = getComputedStyle(element).backgroundColor
  return element.animate(
    [{ backgroundColor }, { backgroundColor, offset: 0.6 }, { backgroundColor: originalColour }],
    2500,
  )
}
