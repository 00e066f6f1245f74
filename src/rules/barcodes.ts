/** Formats the barcodes of a product. The space after each comma lets the text wrap between two codes, not within one. */
export const formatBarcodes = (codes: unknown): string =>
  String(codes ?? '')
    .split(',')
    .join(', ')

/** Calculates the EAN-13 check digit for the first twelve digits. */
export function calculateCheckDigit(code: string): number {
  let sum = 0
  for (const [index, digit] of [...code.slice(0, 12)].entries()) {
    const weight = index % 2 === 1 ? 3 : 1
    sum += Number(digit) * weight
  }
  return completeToTen(sum)
}

/** Returns the digit that has to be added to a sum to reach a multiple of ten: 14 becomes 6. */
const completeToTen = (sum: number): number => (10 - (sum % 10)) % 10

export const checkEAN13 = (code: string): boolean =>
  /^\d{13}$/.test(code) && calculateCheckDigit(code) === Number(code[12])

/**
 * Checks the last of eight digits by this system's own rule, which differs from that of real EAN-8 barcodes: the sum includes the check
 * digit itself. For example, 12345672 is valid.
 */
function checkEAN8(code: string): boolean {
  if (!/^\d{8}$/.test(code)) return false

  let sum = 0
  for (const [index, digit] of [...code].entries()) {
    const weight = index % 2 === 1 ? 1 : 2
    const weighted = Number(digit) * weight
    // add up the digits of a two-digit number: 14 becomes 5
    sum += weighted > 9 ? weighted - 9 : weighted
  }
  return completeToTen(sum) === Number(code[7])
}

/** Whether a barcode has 13 or 8 characters, and the correct check digit if the server's setting `rule` requires one. */
export function checkValiData(code: string, rule?: unknown): boolean {
  if (code.length !== 13 && code.length !== 8) return false

  // the setting can name both kinds; 0, false or an empty string means that there is no rule
  const allowsEan13 = String(rule).includes('ean13')
  const allowsEan8 = String(rule).includes('ean8')
  if (allowsEan13 && allowsEan8) return code.length === 13 ? checkEAN13(code) : checkEAN8(code)
  if (allowsEan13) return checkEAN13(code)
  if (allowsEan8) return checkEAN8(code)
  return true
}
