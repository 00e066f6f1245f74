/** The content of each icon's SVG element, drawn on a 24 × 24 grid, by the names in icons.ts. */
declare module 'virtual:icon-pictures' {
  export const pictures: Readonly<Record<string, string>>
}
