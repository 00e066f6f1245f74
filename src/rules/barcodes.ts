/** The barcodes of a goods as they are read: a line ends between two of them, never within one. */
export const shownCodes = (codes: unknown): string =>
  String(codes ?? '')
    .split(',')
    .join(', ')

/** The check digit of twelve digits. */
export function checkDigit(code: string): number {
  const sum = [...code.slice(0, 12)].reduce((total, digit, at) => total + Number(digit) * (at % 2 ? 3 : 1), 0)
  return (10 - (sum % 10)) % 10
}

export const checkEAN13 = (code: string): boolean => /^\d{13}$/.test(code) && checkDigit(code) === Number(code[12])

/** The system's own check of codes with eight digits; it is not the one printed on goods. */
function checkEAN8(code: string): boolean {
  if (!/^\d{8}$/.test(code)) return false
  const sum = [...code].reduce((total, digit, at) => {
    const weighted = at % 2 ? Number(digit) : Number(digit) * 2
    return total + (weighted > 9 ? weighted - 9 : weighted)
  }, 0)
  return (10 - (sum % 10)) % 10 === Number(code[7])
}

/**
 * Whether a barcode passes the checks that a rule names: "ean13", "ean8", or both, each then for its own length. Who has no
 * such rule may call that 0 or false.
 */
export function checkValiData(code: string, rule?: unknown): boolean {
  if (code.length !== 13 && code.length !== 8) return false
  const [long, short] = [String(rule).includes('ean13'), String(rule).includes('ean8')]
  if (long && short) return code.length === 13 ? checkEAN13(code) : checkEAN8(code)
  return (!long || checkEAN13(code)) && (!short || checkEAN8(code))
}
