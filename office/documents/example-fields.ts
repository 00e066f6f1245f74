/** Fields that the examples of several document types have in common. */

import { hugeSupplierId, suppliers } from '../company/master.ts'

export const money = (value: unknown) => Number(Number(value).toFixed(2))

const ordinarySuppliers = suppliers.filter(one => one.state.key === 'NORMAL' && one.id !== hugeSupplierId).slice(0, 5)
export const pick = <T>(list: readonly T[], n: number): T => list[n % list.length]!

export const ofSupplier = (n: number) => ({ supplierId: pick(ordinarySuppliers, n).id })

/** How far the payment of a document has come. */
export const settled = (n: number) => ({
  paymentState: pick(['NORMAL', 'SETTLED_PARTIAL', 'SETTLED'], n),
  paymentSettleState: pick(['NORMAL', 'PAY_PARTIAL', 'PAYOFF'], n),
})

export const costs = () => [
  { id: '1', name: '运输费', amount: '', inputTax: 9, hasCost: true },
  { id: '2', name: '装卸费', amount: '', inputTax: 6, hasCost: true },
  { id: '3', name: '招待费', amount: '', inputTax: 0, hasCost: false },
]
