/** Fields that the example documents of several types have in common. */

import { hugeSupplierId, suppliers } from '../company/master.ts'
import { addDays, formatDay } from '../protocol/time.ts'

export const roundToCents = (value: unknown) => Number(Number(value).toFixed(2))

const ordinarySuppliers = suppliers.filter(one => one.state.key === 'NORMAL' && one.id !== hugeSupplierId).slice(0, 5)
export const pickInTurn = <T>(list: readonly T[], n: number): T => list[n % list.length]!

export const getExampleSupplier = (n: number) => ({ supplierId: pickInTurn(ordinarySuppliers, n).id })

export const getExamplePaymentStates = (n: number) => ({
  paymentState: pickInTurn(['NORMAL', 'SETTLED_PARTIAL', 'SETTLED'], n),
  paymentSettleState: pickInTurn(['NORMAL', 'PAY_PARTIAL', 'PAYOFF'], n),
})

/**
 * Returns whether the n-th example order was used for a receipt, and its last valid day, which may have passed. Only approved orders were
 * used.
 */
export const getExampleValidity = (n: number, now: Date) => ({
  useState: n % 12 === 1 ? 1 : 0,
  validityTime: formatDay(addDays(now, n % 3 === 2 ? -1 : 7)),
})

export const createExampleCosts = () => [
  { id: '1', name: '运输费', amount: '', inputTax: 9, hasCost: true },
  { id: '2', name: '装卸费', amount: '', inputTax: 6, hasCost: true },
  { id: '3', name: '招待费', amount: '', inputTax: 0, hasCost: false },
]
