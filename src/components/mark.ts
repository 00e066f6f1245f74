/** Marks an element for a moment. Before Chrome 84 the last frame, too, has to name what the others do. */
export function mark(element: Element | null | undefined, backgroundColor: string): Animation | undefined {
  if (!element?.animate) return undefined
  const own = getComputedStyle(element).backgroundColor
  return element.animate([{ backgroundColor }, { backgroundColor, offset: 0.6 }, { backgroundColor: own }], 2500)
}
