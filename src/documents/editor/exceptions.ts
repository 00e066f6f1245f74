import { idToString } from '@/common/ids'
import type { ExceptionDetails, ExceptionRow, GoodsLine } from '@/common/voucher'
import ChangedProductsDialog from '@/documents/goods/DkCkOdGoods.vue'
import {
  copyMasterDataToLines,
  findProductExceptions,
  type InvalidGoods,
  separateInvalidProducts,
} from '@/documents/goods/exception-goods'
import { ask, openDialog } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { hasPaidOrFreeItems } from '@/rules/amounts'
import type { DocumentEditMixin } from './document-edit'

/** The maximum number of product names to list when the user is asked whether to delete invalid lines. */
const MAX_NAMES = 10

/** Handles products that were changed, disabled or deleted after they were added to the document. */
export class ProductExceptions {
  /**
   * The changed products that the dialog showed last, as JSON. With the `changedProductsPolicy` "showOnly", the same products aren't shown
   * twice.
   */
  private lastShownProducts = ''

  constructor(private readonly page: DocumentEditMixin) {}

  /** Returns the changed products that a response reports. Returns nothing if this kind of document ignores them. */
  findChangedProducts(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
    return this.page.changedProductsPolicy === 'ignore' ? undefined : findProductExceptions(details)
  }

  /** Shows the changed products in a dialog, in which the user can update their lines, or delete them. */
  async showChangedProducts(changeData: ExceptionDetails): Promise<void> {
    const { page } = this
    const mustCorrectLines = page.changedProductsPolicy === 'mustCorrect'
    const products = JSON.stringify(changeData)
    // users who needn't correct the lines see the same products only once
    if (!mustCorrectLines && products === this.lastShownProducts) return
    this.lastShownProducts = products

    const canCorrectLines = mustCorrectLines && !page.readonly
    const productsToDelete = await openDialog(ChangedProductsDialog, {
      changeData,
      authorityClean: canCorrectLines,
      apply: rows => this.application(rows),
      confirmRemoval: invalid => this.askToDeleteInvalidProducts(invalid),
    })
    if (!productsToDelete) return

    page.isHeaderShown = false
    this.deleteError(productsToDelete)
  }

  /** Updates the lines with the current master data of their products. */
  private application(rows: readonly ExceptionRow[]): void {
    const { page } = this
    page.tableData = page.transformProducts(lines => copyMasterDataToLines(lines, rows))
    page.markAsEdited()
    toastSuccess('应用成功')
  }

  /** Returns the lines of invalid products. If the lines are collections of products, returns invalid collections and products. */
  private findInvalidLines({ goods: productIds, groups: collectionIds }: InvalidGoods): GoodsLine[] {
    const { page } = this
    const invalidCollections = page.tableData.filter(createIdFilter(collectionIds))
    const invalidProducts = page
      .getProductLists()
      .flatMap(products => separateInvalidProducts(products, productIds).invalidLines)
    return [...invalidCollections, ...invalidProducts]
  }

  /** Returns the document's lines without those that `findInvalidLines` returns. */
  private getRemainingLines({ goods: productIds, groups: collectionIds }: InvalidGoods): GoodsLine[] {
    const isInvalidCollection = createIdFilter(collectionIds)
    return this.page
      .transformProducts(products => separateInvalidProducts(products, productIds).validLines)
      .filter(line => !isInvalidCollection(line))
  }

  /**
   * Asks before the lines of invalid products are deleted. The list of these products opens by itself, with its delete button where the
   * save button was, so the user may have tapped it by accident.
   */
  private async askToDeleteInvalidProducts(invalid: InvalidGoods): Promise<boolean> {
    const filledInLines = this.findInvalidLines(invalid).filter(line => this.isFilledIn(line))
    const names = [...new Set(filledInLines.map(({ name }) => name))]
    if (names.length === 0) return true

    // the dialog behind the question lists all of them
    const listedNames = names.slice(0, MAX_NAMES).join('、')
    const totalCountText = names.length > MAX_NAMES ? `等${names.length}个商品` : ''
    return ask(`将删除已录入的明细：${listedNames}${totalCountText}，是否继续?`, { isDestructive: true })
  }

  /** Whether the user would lose something with this line. A line that still needs its quantity can be deleted without a question. */
  private isFilledIn(line: GoodsLine): boolean {
    const { page } = this
    const needsQuantity = page.isQuantityRequired && page.hasZeroQuantity(line)
    // a line can contain free items although it still needs its quantity
    return !needsQuantity || hasPaidOrFreeItems(line)
  }

  /** Deletes the lines of invalid products. */
  private deleteError(invalid: InvalidGoods): void {
    const { page } = this
    if (this.findInvalidLines(invalid).length === 0) return

    page.tableData = this.getRemainingLines(invalid)
    page.markAsEdited()
    toastSuccess('清除成功')
  }
}

/** Returns a filter for lines with one of these ids. */
function createIdFilter(ids: readonly string[]): (line: GoodsLine) => boolean {
  const idSet = new Set(ids.map(idToString))
  return ({ id }) => idSet.has(idToString(id))
}
