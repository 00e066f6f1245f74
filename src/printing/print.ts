import { encodeForPrinter } from './gb18030'

const ESC = 0x1b
const GS = 0x1d
const FS = 0x1c

/** Removes quotes and control characters. They would end the printer command that contains the text. */
export const removeUnprintableCharacters = (text: unknown): string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: printers interpret these characters as commands
  String(text ?? '').replace(/["\u0000-\u001f\u007f]/g, '')

const getBits = (style: number, from: number, mask = 1) => (style >> from) & mask

/**
 * Returns the printer commands for a piece of receipt text. They contain all format settings, because the printer would otherwise keep the
 * settings of the previous piece. A `position` of -1 aligns the text left, -2 centres it, and -3 aligns it right. Other positions are in
 * dots.
 */
export function setString(text: string, position = 0, widthScale = 0, heightScale = 0, font = 0, style = 0) {
  const aligned = position < 0 && position >= -3
  const [place, dots] = aligned ? [-position - 1, 0] : [0, position]
  const underline = getBits(style, 7, 3)
  const settings = [
    ...[ESC, 0x61, place],
    ...[ESC, 0x24, dots % 256, Math.floor(dots / 256)],
    ...[GS, 0x21, heightScale | (widthScale * 16)],
    ...[ESC, 0x4d, font],
    ...[ESC, 0x45, getBits(style, 3)],
    ...[ESC, 0x2d, underline],
    ...[FS, 0x2d, underline],
    ...[ESC, 0x7b, getBits(style, 9)],
    ...[GS, 0x42, getBits(style, 10)],
    ...[ESC, 0x56, getBits(style, 12)],
    ...[FS, 0x26],
    ...[ESC, 0x39, 0],
  ]
  return Uint8ArraysToUint8Array([Uint8Array.from(settings), encodeForPrinter(text)])
}

export const print_FeedLine = () => Uint8Array.of(0x0d, 0x0a)

export function Uint8ArraysToUint8Array(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}
