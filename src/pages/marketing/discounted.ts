import { $calculate } from '@/common/calculate'

/** What is left of a price at a rate in hundredths: in cents, but for what costs less than one. */
export function discounted(price: unknown, rate: unknown): string {
  const left = $calculate.cheng(price, $calculate.chu(rate, 100))
  return left.toFixed(left > 0 && left < 0.01 ? 4 : 2)
}
