/** Highlights an element for a moment. Before Chrome 84, the last keyframe must set the same properties as the others. */
export function mark(element: Element | null | undefined, backgroundColor: string): Animation | undefined {
  if (!element?.animate) return undefined
  const own = getComputedStyle(element).backgroundColor
  return element.animate([{ backgroundColor }, { backgroundColor, offset: 0.6 }, { backgroundColor: own }], 2500)
}
