/*
 * Encodes text in GB18030, the character set of the printers. Browsers can only decode it, so this file lets the browser decode
 * every code once and keeps the result as a table from characters to codes.
 */

/** The bytes of one character, such as [0xb0, 0xa1] for 啊. */
type GbCode = readonly number[]
type CodeTable = ReadonlyMap<string, GbCode>

const LINE_BREAK = 0x0a
const QUESTION_MARK = 0x3f
/** The first character that isn't an ASCII character. */
const ASCII_END = 0x80
const FIRST_OTHER_PLANE = 0x10000
/** The position of the first character outside Unicode's basic plane, in the list of all four-byte GB18030 codes. */
const OTHER_PLANES_START = 189_000
/** The number of codes for characters inside the basic plane. They are at the beginning of that list. */
const FIRST_PLANE_END = 39_420

/** Returns the four-byte GB18030 code at this position: 81 30 81 30 for position 0, 81 30 81 39 for 9, and 81 30 82 30 for 10. */
function computeFourByteGbCode(position: number): GbCode {
  // the second and the fourth byte have 10 possible values, the third has 126
  const codesPerThirdByteValue = 10
  const codesPerSecondByteValue = 126 * codesPerThirdByteValue
  const codesPerFirstByteValue = 10 * codesPerSecondByteValue
  return [
    0x81 + Math.floor(position / codesPerFirstByteValue),
    0x30 + (Math.floor(position / codesPerSecondByteValue) % 10),
    0x81 + (Math.floor(position / codesPerThirdByteValue) % 126),
    0x30 + (position % 10),
  ]
}

/**
 * Returns the GB18030 code of each character. Browsers can't encode GB18030, but they can decode it. So the browser decodes all codes at
 * once, separated by line breaks. Some characters, such as the full-width space, have two codes: printers use the first one.
 */
function mapCharactersToGbCodes(codes: readonly GbCode[]): CodeTable {
  const bytes = Uint8Array.from(codes.flatMap(code => [...code, LINE_BREAK]))
  const characters = new TextDecoder('gb18030').decode(bytes).split('\n')

  const table = new Map<string, GbCode>()
  for (const [index, code] of codes.entries()) {
    const character = characters[index] ?? ''
    if (!table.has(character)) table.set(character, code)
  }
  return table
}

let twoByteCodes: CodeTable | undefined
/** Returns the table of the two-byte codes, which cover nearly all text on labels. */
function getTwoByteGbCodes(): CodeTable {
  if (twoByteCodes) return twoByteCodes

  const codes: GbCode[] = []
  for (let firstByte = 0x81; firstByte <= 0xfe; firstByte++) {
    for (let secondByte = 0x40; secondByte <= 0xfe; secondByte++) {
      // GB18030 has no code with this second byte
      if (secondByte !== 0x7f) codes.push([firstByte, secondByte])
    }
  }
  twoByteCodes = mapCharactersToGbCodes(codes)
  return twoByteCodes
}

let fourByteCodes: CodeTable | undefined
function getFourByteGbCodes(): CodeTable {
  fourByteCodes ??= mapCharactersToGbCodes(
    Array.from({ length: FIRST_PLANE_END }, (_, position) => computeFourByteGbCode(position)),
  )
  return fourByteCodes
}

function encodeCharacterInGb18030(char: string): GbCode {
  const point = char.codePointAt(0) ?? 0
  if (point < ASCII_END) return [point]
  if (point >= FIRST_OTHER_PLANE) return computeFourByteGbCode(point - FIRST_OTHER_PLANE + OTHER_PLANES_START)
  return getTwoByteGbCodes().get(char) ?? getFourByteGbCodes().get(char) ?? [QUESTION_MARK]
}

/** Encodes text for printers. Replaces "¥", which they can't print, with its full-width form "￥". */
export const encodeForPrinter = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from([...text.replace(/¥/g, '￥')].flatMap(encodeCharacterInGb18030))
