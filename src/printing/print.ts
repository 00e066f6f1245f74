import { encodeForPrinter } from './gb18030'

const ESC = 0x1b
const GS = 0x1d
const FS = 0x1c

/** The first two bytes of the printer commands for text settings. The value of the setting follows. */
const commands = {
  align: [ESC, 0x61],
  moveRight: [ESC, 0x24],
  setSize: [GS, 0x21],
  setFont: [ESC, 0x4d],
  setBold: [ESC, 0x45],
  underlineLatinCharacters: [ESC, 0x2d],
  underlineChineseCharacters: [FS, 0x2d],
  turnUpsideDown: [ESC, 0x7b],
  setWhiteOnBlack: [GS, 0x42],
  turnBy90Degrees: [ESC, 0x56],
}

/** Two commands that allow Chinese characters in the text that follows. */
const ALLOW_CHINESE = [FS, 0x26, ESC, 0x39, 0]

/** Removes quotes and control characters. They would end the printer command that contains the text. */
export const removeUnprintableCharacters = (text: unknown): string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: printers interpret these characters as commands
  String(text ?? '').replace(/["\u0000-\u001f\u007f]/g, '')

/** The formats in the `style` of a text, each with the position of its bit. 0 is the lowest bit. */
const styleBits = {
  bold: 3,
  /** Two bits, for the thickness of the line. */
  underline: 7,
  upsideDown: 9,
  whiteOnBlack: 10,
  turnedBy90Degrees: 12,
}
const getBit = (style: number, position: number) => (style >> position) & 1
/** Returns two bits as a number from 0 to 3. */
const getTwoBits = (style: number, position: number) => (style >> position) & 3

/** Returns the commands for a text style, which combines the `styleBits`. */
function createStyleCommands(style: number): number[][] {
  const underlineThickness = getTwoBits(style, styleBits.underline)
  return [
    [...commands.setBold, getBit(style, styleBits.bold)],
    [...commands.underlineLatinCharacters, underlineThickness],
    [...commands.underlineChineseCharacters, underlineThickness],
    [...commands.turnUpsideDown, getBit(style, styleBits.upsideDown)],
    [...commands.setWhiteOnBlack, getBit(style, styleBits.whiteOnBlack)],
    [...commands.turnBy90Degrees, getBit(style, styleBits.turnedBy90Degrees)],
  ]
}

/**
 * Returns the commands for the position of a text: its distance from the left margin in dots, or an alignment, which is -1 for left, -2 for
 * centred and -3 for right.
 */
function createPositionCommands(position: number): number[][] {
  const isAlignment = position < 0 && position >= -3
  if (isAlignment) {
    // printers call the alignments 0, 1 and 2 instead of -1, -2 and -3
    return [
      [...commands.align, -position - 1],
      [...commands.moveRight, 0, 0],
    ]
  }
  return [
    [...commands.align, 0],
    [...commands.moveRight, position % 256, Math.floor(position / 256)],
  ]
}

/** Returns the printer commands for a piece of receipt text, with all settings, because printers keep those of the previous piece. */
export function setString(text: string, position = 0, widthScale = 0, heightScale = 0, font = 0, style = 0) {
  // one byte: the height is in the lower four bits, the width in the upper ones
  const size = heightScale | (widthScale * 16)
  const settings = [
    ...createPositionCommands(position),
    [...commands.setSize, size],
    [...commands.setFont, font],
    ...createStyleCommands(style),
    ALLOW_CHINESE,
  ]
  return Uint8ArraysToUint8Array([Uint8Array.from(settings.flat()), encodeForPrinter(text)])
}

export const print_FeedLine = () => Uint8Array.of(0x0d, 0x0a)

/** Joins several byte arrays. */
export function Uint8ArraysToUint8Array(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const totalLength = parts.reduce((length, part) => length + part.length, 0)
  const joined = new Uint8Array(totalLength)
  let position = 0
  for (const part of parts) {
    joined.set(part, position)
    position += part.length
  }
  return joined
}
