/** The inside of each icon's SVG, 24 units wide and high, by the names of icons.ts. */
declare module 'virtual:icon-pictures' {
  export const pictures: Readonly<Record<string, string>>
}
