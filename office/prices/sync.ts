/**
 * Pretends to send changed prices to the cash registers, shelf labels and scales of the stores. This task is finished at the fourth poll.
 */

import { organisations } from '../company/master.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import type { Row } from '../protocol/http.ts'

const names = organisations.slice(0, 3).map(one => one.name)

/**
 * Returns the progress of the shelf labels for each store. The status is 0 (in progress), 1 (done) or 2 (failed). The last store always
 * fails.
 */
const getLabelProgress = (isFinished: boolean): Row[] =>
  names.map((merchantName, i) => ({
    merchantName,
    status: isFinished ? (i === 2 ? 2 : 1) : 0,
    name: { key: 'BRAND_A', text: '电子价签基站' },
    goodsCount: 12 + i,
  }))

const getScaleProgress = (isFinished: boolean): Row[] =>
  names.map((merchantName, i) => ({
    merchantName,
    groupName: '生鲜秤组',
    status: isFinished ? (i === 2 ? 2 : 1) : 0,
    name: `${i + 1}号秤`,
    ip: `192.168.1.${31 + i}`,
    goodsCount: 6 + i,
  }))

const STEPS = 4

/** The current step of each task, by task id. */
const currentSteps = defineDeskState(() => new Map<string, number>())

const routes: Routes = {
  'GET voucher/goodsAdjustPriceVouchers/getSyncDatas': () => ({
    elecTagCount: 39,
    elecScaleCount: 21,
    scaleGroupCount: 1,
    syncPosCount: 12,
    merchantCount: names.length,
    hasElecTag: true,
    hasElecScale: true,
    elecConfigList: getLabelProgress(false),
    scaleList: getScaleProgress(false),
  }),
  'POST voucher/goodsAdjustPriceVouchers/syncPosScale': ({ desk }) => {
    const taskId = desk.createId('sync-')
    currentSteps().set(taskId, 0)
    return taskId
  },
  'GET voucher/goodsAdjustPriceVouchers/fetchOrderProcess': ({ call }) => {
    const taskId = String(call.params.taskId)
    const previousStep = currentSteps().get(taskId)
    if (previousStep === undefined) return { code: 0 }
    const step = Math.min(previousStep + 1, STEPS)
    currentSteps().set(taskId, step)
    const isFinished = step === STEPS
    return {
      code: 1,
      step,
      dzjqState: isFinished ? 2 : 1,
      dzjqMsg: '',
      dzcState: isFinished ? 2 : 1,
      deviceCount: 3,
      clients: names
        .slice(0, step - 1)
        .map((hostName, i) => ({ clientNo: `00${i + 1}`, clientIp: `192.168.1.${11 + i}`, hostName })),
      eleResult: getLabelProgress(isFinished),
      dzcResult: getScaleProgress(isFinished),
    }
  },
}

export const priceSync: ServerPart = { routes }
