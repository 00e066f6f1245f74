import type { Row } from '../protocol/http.ts'
import { roundTo } from '../protocol/numbers.ts'
import { type Category, type Enumerated, type Goods, getCatalogue } from './catalogue.ts'
import { brands, hugeSupplierId, suppliers } from './master.ts'

const createOption = (key: string, text: string): Enumerated => ({ key, text })

/**
 * Each line contains: top / middle / leaf category | unit | specifications | purchase price of the first specification | shelf life in days
 * | names
 */
const goodsTable = `
食品/休闲零食/饼干|盒|100g,200g,400g|4.2|270|苏打饼干,黄油曲奇,燕麦饼干,夹心威化
食品/休闲零食/坚果|袋|80g,250g|12.5|240|原味腰果,盐焗巴旦木,五香花生,奶油瓜子
食品/休闲零食/糖果|袋|60g,150g|3.8|540|薄荷硬糖,牛轧糖,水果软糖
食品/休闲零食/膨化食品|袋|45g,70g,135g|3.1|270|原味薯片,番茄薯片,虾条,米饼
食品/休闲零食/蜜饯|袋|65g,110g|5.6|360|话梅,芒果干,葡萄干
食品/粮油调味/大米|袋|5kg,10kg|26.8|365|长粒香米,东北珍珠米,糙米
食品/粮油调味/食用油|桶|1.8L,5L|31.5|540|菜籽油,玉米油,花生油
食品/粮油调味/酱油|瓶|500ml,1L|6.9|540|生抽,老抽,蒸鱼豉油
食品/饮料冲调/饮用水|瓶|550ml,1.5L,4.5L|0.9|365|纯净水,矿泉水
食品/饮料冲调/果汁|瓶|300ml,1L|3.6|270|橙汁,苹果汁,葡萄汁,山楂汁
食品/饮料冲调/茶饮|瓶|500ml|2.4|365|绿茶,茉莉花茶,乌龙茶,柠檬红茶
食品/饮料冲调/冲饮|盒|200g,400g,800g|16.5|540|速溶咖啡,红枣燕麦片,豆浆粉
食品/酒水/啤酒|听|330ml,500ml|2.9|365|清爽啤酒,小麦啤酒,黑啤酒
食品/方便速食/方便面|桶|105g,120g|3.3|180|红烧牛肉面,老坛酸菜面,鲜虾鱼板面,番茄鸡蛋面
食品/方便速食/罐头|罐|227g,425g|7.2|1095|黄桃罐头,午餐肉,豆豉鲮鱼
生鲜/水果/当季水果|kg|散称|6.8|0|红富士苹果,砂糖橘,皇冠梨,香蕉,巨峰葡萄
生鲜/蔬菜/叶菜|kg|散称|3.2|0|小青菜,菠菜,生菜,油麦菜
生鲜/蔬菜/根茎|kg|散称|2.6|0|土豆,胡萝卜,白萝卜,洋葱
生鲜/肉禽蛋/冷鲜肉|kg|散称|28|5|五花肉,猪里脊,牛腩
生鲜/乳品/酸奶|杯|100g,200g|2.3|21|原味酸奶,草莓酸奶,黄桃酸奶
生鲜/乳品/鲜奶|盒|250ml,950ml|3.9|15|全脂鲜奶,脱脂鲜奶
生鲜/熟食/面点|个|现做|1.5|2|鲜肉包,玉米馒头,葱油饼,豆沙包
日化/个人护理/洗发护发|瓶|200ml,400ml,750ml|14.6|1095|去屑洗发露,柔顺洗发露,护发素
日化/个人护理/口腔护理|支|90g,140g|5.4|1095|薄荷牙膏,美白牙膏,儿童牙膏
日化/个人护理/沐浴用品|瓶|250ml,500ml,1L|12.8|1095|樱花沐浴露,牛奶沐浴露,洗手液
日化/家居清洁/厨房清洁|瓶|500g,1kg|6.4|1095|柠檬洗洁精,油污净,洁厕液
日化/家居清洁/洗衣用品|瓶|1kg,2kg,3kg|11.9|1095|薰衣草洗衣液,除菌洗衣液,柔顺剂
日化/家居清洁/纸品|提|3包,6包,10卷|8.8|1095|抽取式面巾纸,卷筒纸,厨房纸巾
百货/厨房用品/餐具|件|标准|7.5|0|白瓷饭碗,汤勺,不锈钢筷子,玻璃水杯
百货/家居用品/收纳|个|小号,中号,大号|9.9|0|塑料收纳箱,布艺收纳盒,衣架组合
百货/文具/本册|本|A5,B5,A4|2.7|0|线圈本,软面抄,便签本
百货/文具/书写用品|支|黑色,蓝色,红色|1.1|0|中性笔,圆珠笔,荧光笔
`

/** Appends the check digit to the first twelve digits of an EAN-13 barcode. */
export function appendCheckDigit(digits: string): string {
  const sum = [...digits].reduce((total, digit, i) => total + Number(digit) * (i % 2 ? 3 : 1), 0)
  return digits + ((10 - (sum % 10)) % 10)
}

export const goodsStates = {
  normal: createOption('NORMAL', '正常'),
  fresh: createOption('NEW_PRODUCT', '新品'),
  stopBuy: createOption('STOPBUY', '停购'),
  stopSale: createOption('STOPSALE', '停售'),
  disabled: createOption('DISABLED', '淘汰'),
}
export const goodsTypes = {
  NORMAL: createOption('NORMAL', '普通商品'),
  WEIGH: createOption('WEIGH', '称重商品'),
  NUMBER: createOption('NUMBER', '计数商品'),
  COMBINATION: createOption('COMBINATION', '组合商品'),
  SPLIT: createOption('SPLIT', '拆分商品'),
  MIXED: createOption('MIXED', '混合商品'),
  CODE: createOption('CODE', '编码商品'),
}

const createPicture = (text: string, colour: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><path fill="${colour}" d="M0 0h40v40H0z"/><text x="20" y="27" font-size="20" text-anchor="middle" fill="#fff">${text}</text></svg>`,
  )}`
const pictures: Record<string, string> = {
  食品: createPicture('食', '#e0a33c'),
  生鲜: createPicture('鲜', '#52b381'),
  日化: createPicture('洁', '#486ad8'),
}

const categoriesById = new Map<string, Category>()

/** Returns the id of the last category in a path such as 食品, 休闲零食, 饼干. Creates the categories that don't exist yet. */
function ensureCategory(names: readonly string[]): string {
  let parents: string[] = []
  for (const name of names) {
    const parentId = parents.at(-1) ?? ''
    const siblings = getChildCategories(parentId)
    let category = siblings.find(one => one.name === name)
    if (!category) {
      const id = `${parentId}${siblings.length + 11}`
      const level = parents.length
      const hasChildren = level + 1 < names.length
      category = { id, no: id, name, parentId, parentIds: parents.join(','), level, hasChildren }
      categoriesById.set(id, category)
    }
    parents = [...parents, category.id]
  }
  return parents.at(-1)!
}

export const getAllCategories = (): readonly Category[] =>
  getCatalogue().categories.applyChangesTo([...categoriesById.values()])

export function findCategory(id: unknown): Category | undefined {
  const { categories } = getCatalogue()
  return categories.isDeleted(id) ? undefined : (categories.findEntry(id) ?? categoriesById.get(String(id)))
}

/** Returns a category and its parents, starting at the top level. */
export function getCategoryPath(id: unknown): Category[] {
  const category = findCategory(id)
  return category ? [...getCategoryPath(category.parentId), category] : []
}

export function getChildCategories(parentId: string): Category[] {
  const all = getAllCategories()
  const parents = getCategoryPath(parentId)
  return all
    .filter(one => one.parentId === parentId)
    .map(one => ({
      ...{ ...one, level: parents.length, parentIds: parents.map(({ id }) => id).join() },
      hasChildren: all.some(other => other.parentId === one.id),
    }))
}

/**
 * Returns the ids and the number of the n-th product. Product ids, item ids and the ids of document lines overlap on purpose, so that tests
 * notice when the app confuses them.
 */
const createIds = (n: number, id = String(1001 + n)) => ({
  id,
  goodsId: id,
  goodsItemId: String(1041 + n),
  no: String(100001 + n),
})

const createPrices = (purchasePrice: number) => ({
  price: purchasePrice,
  purchasePrice,
  newPurchasePrice: roundTo(purchasePrice * 1.02),
  cost: roundTo(purchasePrice * 0.985, 4),
  stockCost: roundTo(purchasePrice * 0.985, 4),
  activityPrice: -1,
  salePrice: roundTo(purchasePrice * 1.35, 1),
  vipPrice: roundTo(purchasePrice * 1.28, 1),
  wxPrice: roundTo(purchasePrice * 1.33, 1),
  wholesalePrice: roundTo(purchasePrice * 1.15),
  deliveryPrice: roundTo(purchasePrice * 1.05),
})

const ordinarySuppliers = suppliers.filter(one => one.state.key === 'NORMAL' && one.id !== hugeSupplierId)

const PIECES_PER_BOX = 24

interface ProductKind {
  categories: readonly string[]
  categoryId: string
  unit: string
  specs: readonly string[]
  price: number
  life: number
  names: readonly string[]
}

const productKinds = goodsTable
  .trim()
  .split('\n')
  .map((line): ProductKind => {
    const [path, unit, specs, price, life, names] = line.split('|') as [string, string, string, string, string, string]
    const categories = path.split('/')
    return {
      categories,
      categoryId: ensureCategory(categories),
      unit,
      specs: specs.split(','),
      price: Number(price),
      life: Number(life),
      names: names.split(','),
    }
  })

/** The weight units of the example products, written in different ways, as real users do. */
const weightUnits = ['kg', 'KG', '斤', '千克']

/** Creates the n-th product from a line of `goodsTable`, one of its names, and the index of one of its specifications. */
function createSingleProduct(n: number, kind: ProductKind, name: string, specIndex: number): Goods {
  const weighed = kind.unit === 'kg'
  const brand = brands[(kind.names.indexOf(name) + productKinds.indexOf(kind)) % brands.length]!
  // every active supplier has products, and the first five have most of them
  const mainSupplier = ordinarySuppliers[n % 5]!
  const secondSupplier = ordinarySuppliers[n % ordinarySuppliers.length]!
  const spec = kind.specs[specIndex]!
  return {
    ...createIds(n),
    code: weighed
      ? appendCheckDigit(`21${n + 10001}00000`)
      : n % 29 === 20
        ? ''
        : appendCheckDigit(`6901${n + 10000000}`),
    name: weighed ? name : `${brand.name}${name}`,
    categoryId: kind.categoryId,
    categoryName: kind.categories.at(-1),
    brandId: brand.id,
    brandName: brand.name,
    img: pictures[kind.categories[0]!] ?? '',
    goodsSpec: spec,
    spec,
    unit: weighed ? weightUnits[kind.names.indexOf(name) % weightUnits.length]! : kind.unit,
    ratio: 1,
    boxedNum: weighed ? 1 : PIECES_PER_BOX,
    bigType: '0',
    smallGoodsId: '',
    state: getExampleState(n),
    enableSelect: n % 97 !== 60,
    goodsType: weighed ? goodsTypes.WEIGH : kind.categories.includes('熟食') ? goodsTypes.NUMBER : goodsTypes.NORMAL,
    hasFresh: weighed,
    qualityPeriod: kind.life,
    deliveryMode: (n % 3) + 1,
    sellWay: createOption('NORMAL', '购销'),
    supplierIds: mainSupplier === secondSupplier ? [mainSupplier.id] : [mainSupplier.id, secondSupplier.id],
    supplierId: mainSupplier.id,
    supplierName: mainSupplier.name,
    inputTax: 13,
    outputTax: 13,
    noArrival: n % 40 === 17 ? 1 : 0,
    ...createPrices(roundTo(kind.price * (1 + specIndex * 0.9))),
    ...(n % 23 === 11 ? { activityPrice: roundTo(kind.price * 0.9) } : {}),
  }
}

/** Creates the n-th product: a full box of another product. */
const createBox = (n: number, single: Goods): Goods => ({
  ...single,
  ...createIds(n),
  code: appendCheckDigit(`1690${n + 10000000}`),
  name: `${single.name}（整箱）`,
  goodsSpec: `${single.goodsSpec}×${PIECES_PER_BOX}`,
  spec: `${single.goodsSpec}×${PIECES_PER_BOX}`,
  unit: '箱',
  ratio: PIECES_PER_BOX,
  boxedNum: 1,
  smallGoodsId: single.id,
  state: goodsStates.normal,
  enableSelect: true,
  noArrival: 0,
  ...createPrices(roundTo(single.purchasePrice * PIECES_PER_BOX * 0.97)),
})

function createInitialGoods(): Goods[] {
  const made: Goods[] = []
  for (const kind of productKinds) {
    for (const name of kind.names) {
      for (const size of kind.specs.keys()) {
        const single = createSingleProduct(made.length, kind, name, size)
        made.push(single)
        // every other packaged product is also sold by the box, but only with its first specification
        if (kind.unit !== 'kg' && size === 0 && made.length % 2) made.push(createBox(made.length, single))
      }
    }
  }
  return made
}

function getExampleState(n: number): Enumerated {
  if (n % 31 === 13) return goodsStates.stopBuy
  if (n % 31 === 22) return goodsStates.stopSale
  if (n % 31 === 29) return goodsStates.disabled
  return n % 11 === 7 ? goodsStates.fresh : goodsStates.normal
}

/** The products that exist at first, without those of the huge supplier. */
export const initialGoods: readonly Goods[] = createInitialGoods()
/** Returns the products with all changes by users, but without those of the huge supplier. */
export const getCurrentGoods = (): readonly Goods[] => getCatalogue().goods.applyChangesTo(initialGoods)

/** Added to the indexes of the huge supplier's products, so that their ids differ from those of other products. */
const HUGE_SUPPLIER_OFFSET = 100_000
let hugeSupplierGoods: Goods[] | undefined
/** Returns the 10,000 products of the huge supplier. Creates them on the first call. */
export function getHugeSupplierGoods(): readonly Goods[] {
  hugeSupplierGoods ??= Array.from({ length: 10_000 }, (_, n) => {
    const model = initialGoods[n % 20]!
    const spec = `第${n + 1}号`
    return {
      ...model,
      ...createIds(HUGE_SUPPLIER_OFFSET + n),
      name: `${model.name}${spec}`,
      code: appendCheckDigit(`6977${n + 10000000}`),
      goodsSpec: spec,
      spec,
      img: '',
      bigType: '0',
      ratio: 1,
      state: goodsStates.normal,
      enableSelect: true,
      noArrival: 0,
      supplierIds: [hugeSupplierId],
      supplierId: hugeSupplierId,
      supplierName: suppliers.at(-1)!.name,
    }
  })
  return hugeSupplierGoods
}

const goodsById = new Map(initialGoods.map(one => [one.goodsId, one]))
const goodsByItemId = new Map(initialGoods.map(one => [one.goodsItemId, one]))
const findHugeSupplierGoods = (id: unknown, firstId: string) =>
  Number(id) >= Number(firstId) ? getHugeSupplierGoods()[Number(id) - Number(firstId)] : undefined
/** Finds a product in its initial state, without any changes by users. */
export const findInitialGoods = (id: unknown): Goods | undefined =>
  goodsById.get(String(id)) ?? findHugeSupplierGoods(id, createIds(HUGE_SUPPLIER_OFFSET).goodsId)
/** Finds a product in its current state, even if it was deleted, because documents may still contain it. */
export const findGoods = (id: unknown): Goods | undefined => getCatalogue().goods.findEntry(id) ?? findInitialGoods(id)
export function findGoodsByItemId(id: unknown): Goods | undefined {
  const addedGoods = getCatalogue().goods.addedEntries.find(one => one.goodsItemId === String(id))
  const initialOrAddedGoods =
    addedGoods ??
    goodsByItemId.get(String(id)) ??
    findHugeSupplierGoods(id, createIds(HUGE_SUPPLIER_OFFSET).goodsItemId)
  return initialOrAddedGoods && findGoods(initialOrAddedGoods.id)
}

const isInList = (list: unknown, value: string) => String(list).split(',').includes(value)

/** Returns the ids of a category and of all categories below it. */
function getCategoryIds(id: string): ReadonlySet<string> {
  return new Set([id, ...getChildCategories(id).flatMap(one => [...getCategoryIds(one.id)])])
}

/** Whether `code` is one of the product's barcodes, which are joined by commas. */
export const hasBarcode = (goods: Goods, code: string): boolean => goods.code.split(',').includes(code)

/** Returns all products with all changes by users, including those of the huge supplier. */
export const getAllGoods = (): readonly Goods[] =>
  getCatalogue().goods.applyChangesTo([...initialGoods, ...getHugeSupplierGoods()])

/** Whether an organisation sells a product. Every store except the first one lacks one product in 25. */
const sellsGoods = (orgId: unknown, goods: Goods) =>
  !(Number(orgId) > 111 && (Number(goods.id) + Number(orgId)) % 25 === 0)

/** The condition for each search field. Only the fields that a query contains are checked. */
const searchFilters: Record<string, (goods: Goods, wanted: string) => boolean> = {
  supplierId: (one, wanted) => one.supplierIds.includes(wanted),
  noState: (one, wanted) => !isInList(wanted, one.state.key),
  state: (one, wanted) => isInList(wanted, one.state.key),
  // distribution centres don't deliver discontinued products
  hasDelivery: one => one.state.key !== goodsStates.disabled.key,
  hasManageStock: one => one.hasManageStock !== false,
  bigType: (one, wanted) => one.bigType === wanted,
  goodsType: (one, wanted) => isInList(wanted, one.goodsType.key),
  brandId: (one, wanted) => one.brandId === wanted,
  orgId: (one, wanted) => sellsGoods(wanted, one),
}

export function searchGoods(query: Row, list?: readonly Goods[]): Goods[] {
  const word = String(query.word ?? query.keyword ?? query.code ?? '').trim()
  const isHuge = [query.supplierId, query.orderSupplierId].includes(hugeSupplierId)
  const categories = query.categoryId ? getCategoryIds(String(query.categoryId)) : undefined
  const activeFilters = Object.entries(searchFilters).filter(([field]) => query[field])
  const found = (list ?? (isHuge ? getAllGoods() : getCurrentGoods())).filter(
    one =>
      activeFilters.every(([field, fits]) => fits(one, String(query[field]))) &&
      (!categories || categories.has(one.categoryId)) &&
      (!word || one.no.includes(word) || one.code.includes(word) || one.name.includes(word)),
  )
  const getMatchRank = (goods: Goods) => Number(goods.no === word || hasBarcode(goods, word))
  return word ? found.sort((a, b) => getMatchRank(b) - getMatchRank(a)) : found
}
