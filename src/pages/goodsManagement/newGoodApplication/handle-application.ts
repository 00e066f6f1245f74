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
  findSuppliersOrShowError,
  requestedSuppliers,
  toChosenSupplier,
} from './suppliers'

/** Finds the new supplier that a store has requested, if it was created in the meantime. Otherwise, the user creates it in a form. */
async function findSupplierOrAskUser(application: GoodsApplication): Promise<ChosenSupplier | undefined> {
  const storedSupplier = await requestedSuppliers.loadStoredSupplier(application)
  const name = storedSupplier.name ?? application.supplierName
  const suppliers = name ? await findSuppliersOrShowError(name) : []
  if (!suppliers) return undefined

  const createdSupplier = suppliers.find(({ id }) => isSameId(id, storedSupplier.id))
  if (createdSupplier) return toChosenSupplier(createdSupplier)

  const [existingSupplier] = suppliers
  if (existingSupplier && (await askToUseExistingSupplier(existingSupplier.name))) {
    return toChosenSupplier(existingSupplier)
  }

  return openDialog(SupplierAdd, { application })
}

/** Opens the form to create the product that a store has requested. A new supplier is created first. */
export async function openFormForRequestedProduct(page: DocumentListMixin, row: DocumentRow): Promise<void> {
  const currentApplication = await loadProductApplication(row)
  if (!currentApplication || warnIfProductApplicationProcessed(currentApplication)) {
    await page.list.reload({ keepsScrollPosition: true })
    return
  }

  const application: GoodsApplication = { ...row, ...currentApplication, id: row.id }
  const changedSupplierFields = isNewSupplierRequested(application) ? await findSupplierOrAskUser(application) : {}
  if (!changedSupplierFields) return

  // `askedSupplier` and `asked` show later whether the store has changed its request
  const formData: GoodsApplication = {
    ...application,
    ...changedSupplierFields,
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
      // Without a response, the server may still have rejected the application. The list then no longer offers to reject it.
      const shouldCloseDialog = isRejected || !page.isActionStillAvailable(id, '驳回')
      return shouldCloseDialog
    },
  })
}
