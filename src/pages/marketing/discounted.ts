import { $calculate } from '@/common/calculate'

/**
 * Returns the discounted price. `rate` is the percentage that the customer still pays: 85 means 15 % off. The price is rounded to cents or,
 * if it is less than one cent, to four decimals.
 */
export function getDiscountedPrice(price: unknown, rate: unknown): string {
  const left = $calculate.cheng(price, $calculate.chu(rate, 100))
  return left.toFixed(left > 0 && left < 0.01 ? 4 : 2)
}
