/** Formats the barcodes of a product. The space after each comma lets the text wrap between two codes, not within one. */
export const formatBarcodes = (codes: unknown): string =>
  String(codes ?? '')
    .split(',')
    .join(', ')

/** Calculates the EAN-13 check digit for the first twelve digits. */
export function calculateCheckDigit(code: string): number {
  const sum = [...code.slice(0, 12)].reduce((total, digit, at) => total + Number(digit) * (at % 2 ? 3 : 1), 0)
  return (10 - (sum % 10)) % 10
}

export const checkEAN13 = (code: string): boolean =>
  /^\d{13}$/.test(code) && calculateCheckDigit(code) === Number(code[12])

/** Checks the last of eight digits by this system's own rule, which differs from that of real EAN-8 barcodes. */
function checkEAN8(code: string): boolean {
  if (!/^\d{8}$/.test(code)) return false
  const sum = [...code].reduce((total, digit, at) => {
    const weighted = at % 2 ? Number(digit) : Number(digit) * 2
    return total + (weighted > 9 ? weighted - 9 : weighted)
  }, 0)
  return (10 - (sum % 10)) % 10 === Number(code[7])
}

/**
 * Whether a barcode has 13 or 8 characters and meets `rule`, a setting from the server:
 * - "ean13" or "ean8" requires a barcode of this kind with a correct check digit.
 * - If the setting contains both, the length of the barcode decides which check applies.
 * - 0, false or an empty string means that there is no rule.
 */
export function checkValiData(code: string, rule?: unknown): boolean {
  if (code.length !== 13 && code.length !== 8) return false
  const [long, short] = [String(rule).includes('ean13'), String(rule).includes('ean8')]
  if (long && short) return code.length === 13 ? checkEAN13(code) : checkEAN8(code)
  return (!long || checkEAN13(code)) && (!short || checkEAN8(code))
}
