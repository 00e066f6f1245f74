import { $http } from '@/common/http'
import { isSameId } from '@/common/ids'
import type { DocumentRow } from '@/common/voucher'
import type { DocumentListMixin } from '@/documents/list/document-list'
import AskReason from '@/forms/AskReason.vue'
import { openDialog } from '@/platform/dialogs'
import { push } from '@/platform/navigation'
import { toastSuccess } from '@/platform/overlay'
import {
  APPLICATIONS_PATH,
  type GoodsApplication,
  getValuesRequestedByStore,
  isNewSupplierRequested,
  loadProductApplication,
  warnIfProductApplicationProcessed,
} from './applications'
import SupplierAdd from './supplierAdd.vue'
import {
  askToUseExistingSupplier,
  type ChosenSupplier,
  findSuppliersWithNameOrShowError,
  requestedSuppliers,
  toChosenSupplier,
} from './suppliers'

/** Returns the new supplier that a store has requested. If the supplier doesn't exist yet, the user creates it in a form. */
async function findOrCreateSupplier(application: GoodsApplication): Promise<ChosenSupplier | undefined> {
  // the user may have created the supplier before, perhaps under another name
  const { id: createdId, name: createdName } = await requestedSuppliers.loadStoredSupplier(application)
  const name = createdName ?? application.supplierName
  const suppliersWithName = name ? await findSuppliersWithNameOrShowError(name) : []
  if (!suppliersWithName) return undefined

  const createdSupplier = suppliersWithName.find(({ id }) => isSameId(id, createdId))
  if (createdSupplier) return toChosenSupplier(createdSupplier)

  // another supplier that happens to have this name may be the right one
  const [otherSupplier] = suppliersWithName
  if (otherSupplier && (await askToUseExistingSupplier(otherSupplier.name))) return toChosenSupplier(otherSupplier)

  return openDialog(SupplierAdd, { application })
}

/** Opens the form to create the product that a store has requested. If the store wants a new supplier, that is created first. */
export async function openFormForRequestedProduct(page: DocumentListMixin, row: DocumentRow): Promise<void> {
  const currentApplication = (await loadProductApplication(row))?.application
  if (!currentApplication || warnIfProductApplicationProcessed(currentApplication)) {
    await page.list.reload({ keepsScrollPosition: true })
    return
  }

  const application: GoodsApplication = { ...row, ...currentApplication, id: row.id }
  const newSupplier = isNewSupplierRequested(application) ? await findOrCreateSupplier(application) : {}
  // the user has closed the supplier's form, or a request has failed
  if (!newSupplier) return

  const formData: GoodsApplication = {
    ...application,
    ...newSupplier,
    // these show later whether the store has changed its request
    askedSupplier: application.supplierName,
    asked: getValuesRequestedByStore(currentApplication),
  }
  const obj = encodeURIComponent(JSON.stringify(formData))
  await push(`/pages/goodsManagement/newGoodApplication/goodsAdd?obj=${obj}`)
}

/** Rejects a store's request for a new product, once the user has entered the reason and confirmed. */
export async function rejectOrder(page: DocumentListMixin, { id }: DocumentRow): Promise<void> {
  await openDialog(AskReason, {
    title: '驳回原因',
    label: '驳回',
    must: true,
    submitReason: async rejectReason => {
      const isRejected = await page.confirmAndSend('是否确认驳回该新品？', {
        isDestructive: true,
        request: () => $http.get(`${APPLICATIONS_PATH}/reject`, { ids: id, rejectReason }),
        onSuccess: () => toastSuccess('驳回成功'),
        failureMessage: '驳回失败',
      })
      // without a response, the list shows whether the server has rejected the application
      const isRejectedInList = !page.isActionStillAvailable(id, '驳回')
      const shouldCloseDialog = isRejected || isRejectedInList
      return shouldCloseDialog
    },
  })
}
