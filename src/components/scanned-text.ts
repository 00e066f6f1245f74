/**
 * Many scanners type through the phone's input method: a whole code, or several, with their line breaks in one go.
 * Every line that has ended is a code; what follows the last break is still being typed.
 */
export function splitCodes(text: string): { codes: string[]; rest: string } {
  const lines = text.split(/[\r\n]+/)
  const rest = lines.pop() ?? ''
  return { codes: lines.filter(line => line !== ''), rest }
}
