import { $http } from '@/common/http'
import { countFormat } from '@/common/number-format'
import type { HeaderInfo, RowDescription, TaskHeader } from '@/documents/tasks/task'
import type { PickRow, SummaryMethod } from '../sorting/pick-row'
import { SortingTask } from '../sorting/sorting-task'
import { getApprovalInfos } from '../task-fields'

/** The screen on which a worker picks the products for a single store's request, without a separate sorting task. */
export class RequisitionSorting extends SortingTask {
  override get requestPath(): string {
    return 'voucher/branchApplyVouchers'
  }
  override readonly showsBoxSize = false

  protected override fetchSortingTask(method: SummaryMethod) {
    const summaryMethod = method === 'BRANCH' ? method : ''
    return $http.post<object>(`${this.requestPath}/${encodeURIComponent(this.selectId)}/getNormalDetails`, {
      voucherId: this.selectId,
      summaryMethod,
    })
  }

  override get header(): TaskHeader {
    return { ...super.header, caption: '' }
  }
  protected override get headerInfos(): HeaderInfo[] {
    const { no, handleStateText } = this.form
    return [
      { label: '单据编号', text: no ?? '' },
      this.warehouseInfo,
      { label: '分拣状态', text: handleStateText ?? '' },
      ...getApprovalInfos(this.form),
      ...this.editableHeaderInfos,
    ]
  }

  override readonly textLinesPerRow = 2
  override describeRow(row: PickRow): RowDescription {
    const quantityWord = this.getQuantityWord(row)
    const createRowValue = (label: string, value: unknown) => ({
      label: label + quantityWord,
      text: countFormat(value),
    })
    return {
      ...super.describeRow(row),
      // no colour for the progress
      tint: '',
      values: [
        createRowValue('机构要货', row.applyCount),
        createRowValue('建议拣货', row.adviceCount),
        createRowValue('已拣货', row.count),
        createRowValue('未拣货', row.noPickingCount),
      ],
    }
  }
  private getQuantityWord({ hasWeigh }: PickRow): string {
    if (this.hasStoreRows) return '总量'
    return String(hasWeigh) === '0' ? '数量' : '重量'
  }

  override get totals() {
    return super.totals.slice(0, 1)
  }
}
