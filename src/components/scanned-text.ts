/**
 * Splits scanned text into codes. Many scanners send one or several codes at once, each with a line break at its end. `rest` is the text
 * after the last line break: the beginning of a code that is still arriving.
 */
export function splitCodes(text: string): { codes: string[]; rest: string } {
  const lines = text.split(/[\r\n]+/)
  const rest = lines.pop() ?? ''
  return { codes: lines.filter(line => line !== ''), rest }
}
