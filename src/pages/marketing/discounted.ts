import { divide, multiply } from '@/common/calculate'

/**
 * Returns a price after the discount. `rate` is the percentage that the customer still pays: 85 means 15 % off. The result has two
 * decimals, or four if it is less than one cent.
 */
export function getDiscountedPrice(price: unknown, rate: unknown): string {
  const discountedPrice = multiply(price, divide(rate, 100))
  return discountedPrice.toFixed(discountedPrice > 0 && discountedPrice < 0.01 ? 4 : 2)
}
