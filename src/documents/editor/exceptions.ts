import { idToString } from '@/common/ids'
import type { ExceptionDetails, ExceptionRow, GoodsLine } from '@/common/voucher'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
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

  /** Lists the changed products in a dialog. Shows the same products only once, unless the user must correct their lines. */
  async showChangedProducts(changeData: ExceptionDetails): Promise<void> {
    const { page } = this
    const mustCorrectLines = page.changedProductsPolicy === 'mustCorrect'

    const products = JSON.stringify(changeData)
    const hasSeenProducts = products === this.lastShownProducts
    this.lastShownProducts = products
    if (hasSeenProducts && !mustCorrectLines) return

    // after an approval, the lines may be read-only: the dialog then has no buttons to update or delete them
    const canCorrectLines = mustCorrectLines && !page.readonly
    const productsToDelete = await openDialog(DkCkOdGoods, {
      changeData,
      authorityClean: canCorrectLines,
      apply: rows => this.application(rows),
      confirmRemoval: invalid => this.askToDeleteInvalidProducts(invalid),
    })
    if (productsToDelete) this.deleteError(productsToDelete)
  }

  /** Updates the lines with the current master data of their products. */
  private application(rows: readonly ExceptionRow[]): void {
    const { page } = this
    page.tableData = page.transformProducts(lines => copyMasterDataToLines(lines, rows))
    page.markAsEdited()
    toastSuccess('应用成功')
  }

  /** Separates the lines of invalid products from the remaining lines. If each line is a collection, products in it can be invalid, too. */
  private separateInvalidLines({ goods, groups }: InvalidGoods) {
    const invalidCollectionIds = new Set(groups.map(idToString))
    const isInvalidCollection = ({ id }: GoodsLine) => invalidCollectionIds.has(idToString(id))
    const invalidCollections = this.page.tableData.filter(isInvalidCollection)

    const invalidProducts: GoodsLine[] = []
    const linesWithValidProducts = this.page.transformProducts(products => {
      // called with all lines or, if each line is a collection, once for the products of each collection
      const { invalidLines, validLines } = separateInvalidProducts(products, goods)
      invalidProducts.push(...invalidLines)
      return validLines
    })

    const remainingLines = linesWithValidProducts.filter(line => !isInvalidCollection(line))
    return { remainingLines, invalidLines: [...invalidCollections, ...invalidProducts] }
  }

  /**
   * Asks before the lines of invalid products are deleted. The list of these products opens by itself, with its delete button where the
   * save button was, so the user may have tapped it by accident.
   */
  private async askToDeleteInvalidProducts(invalid: InvalidGoods): Promise<boolean> {
    const { invalidLines } = this.separateInvalidLines(invalid)
    const enteredLines = invalidLines.filter(line => this.shouldAskBeforeDeletion(line))
    const names = [...new Set(enteredLines.map(({ name }) => name))]
    if (names.length === 0) return true

    // the dialog behind the question lists all of them
    const listedNames = names.slice(0, MAX_NAMES).join('、')
    const totalCount = names.length > MAX_NAMES ? `等${names.length}个商品` : ''
    return ask(`将删除已录入的明细：${listedNames}${totalCount}，是否继续?`, { isDestructive: true })
  }

  /** Whether the user is asked before this line is deleted. They aren't if the line still needs its quantity. */
  private shouldAskBeforeDeletion(line: GoodsLine): boolean {
    const { page } = this
    if (!page.isQuantityRequired) return true

    // a line without the required quantity can still contain free items
    const hasRequiredQuantity = !page.hasZeroQuantity(line)
    return hasRequiredQuantity || hasPaidOrFreeItems(line)
  }

  /** Deletes the lines of invalid products, and shows the remaining lines. */
  private deleteError(invalid: InvalidGoods): void {
    const { page } = this
    const { remainingLines, invalidLines } = this.separateInvalidLines(invalid)
    page.isHeaderShown = false
    if (invalidLines.length === 0) return

    page.tableData = remainingLines
    page.markAsEdited()
    toastSuccess('清除成功')
  }
}
