/** The printers' character set. Browsers only read it, so what each code stands for is asked of them once. */

type Table = ReadonlyMap<string, readonly number[]>

const ASCII = 0x80
const FIRST_OTHER_PLANE = 0x10000
/** Where the characters of the other planes begin among the codes of four bytes, and where those of the first end. */
const OTHER_PLANES = 189_000
const FIRST_PLANE_END = 39_420

function inFour(place: number): number[] {
  const rest = Math.floor(place / 10)
  return [
    0x81 + Math.floor(rest / 1260),
    0x30 + (Math.floor(rest / 126) % 10),
    0x81 + (rest % 126),
    0x30 + (place % 10),
  ]
}

/**
 * What each code stands for, read in one go: line breaks keep the codes apart. Of two codes for one character, as the wide
 * space has them, the first is the printers'.
 */
function read(codes: readonly (readonly number[])[]): Table {
  const bytes = Uint8Array.from(codes.flatMap(code => [...code, 10]))
  const texts = new TextDecoder('gb18030').decode(bytes).split('\n')
  return new Map(codes.map((code, at) => [texts[at] ?? '', code] as const).reverse())
}

let pairs: Table | undefined
/** The codes of two bytes: nearly everything that a label says. */
function inPairs(): Table {
  if (pairs) return pairs
  const codes: number[][] = []
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) if (trail !== 0x7f) codes.push([lead, trail])
  }
  pairs = read(codes)
  return pairs
}

let fours: Table | undefined
function inFours(): Table {
  fours ??= read(Array.from({ length: FIRST_PLANE_END }, (_, place) => inFour(place)))
  return fours
}

function codeOf(char: string): readonly number[] {
  const point = char.codePointAt(0) ?? 0
  if (point < ASCII) return [point]
  if (point >= FIRST_OTHER_PLANE) return inFour(point - FIRST_OTHER_PLANE + OTHER_PLANES)
  return inPairs().get(char) ?? inFours().get(char) ?? [0x3f]
}

/** A text in the bytes that printers read. They have no "¥", but its wide form. */
export const encode = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from([...text.replace(/¥/g, '￥')].flatMap(codeOf))
