/*
 * Reads the product catalogue from its data file when the module loads, and makes from it the
 * billing lists of the practice and the product details in protocols and planned treatments.
 * Products, services, units and routes are looked up by their English text and named in the
 * language of the culture. IDs are hashed from texts, so a planned treatment and the billing lists
 * arrive at the same ID without sharing any state. In makeBilling the place of a product in the
 * list ties its standard record, its practice record, its code and its batches together.
 */
import type { Culture } from '@/data/contract/answers'
import type {
  BatchRecord,
  BillingSection,
  PracticeProductRecord,
  PracticeServiceRecord,
  ProductRecord,
  RouteWithdrawal,
  ServiceRecord,
} from '@/data/contract/libraries'
import { Chance } from './chance'
import { addDays } from './days'
import { columns, idOf, listOf, readRow, readSections, rowsOf, textOf, type Row } from './texts'

/**
 * One line of the catalogue. The withdrawal times stay text, because an empty one means that none
 * is given, which is not the same as 0.
 */
interface Product {
  id: string
  substance: Row
  strength: string
  form: Row
  route: string
  pack: number
  unit: string
  /** Days. */
  meat: string
  /** Hours. */
  milk: string
  price: number
  /** Only in a large catalogue, where a product comes from many makers. */
  maker: string
}

const file = readSections('products.txt')
/**
 * Has to stand before the catalogue, since readProduct looks up the form of each product here.
 */
const forms = file.get('Forms')!.map(readRow)
const catalogue = file.get('Products')!.map(readProduct)

/**
 * An empty text stays empty, while '0' is a text with content and gives '0'. '4' becomes '96'.
 */
function hoursIn(days: string): string {
  return days ? String(24 * Number(days)) : ''
}

/** What a section says of this product; nothing when it doesn't name it. */
function saidOf(product: Product, section: string): string[][] | null {
  // Lines of such a section begin with the English substance and the strength, and both have to
  // match exactly. Null instead of an empty list lets the callers fall back with ?? on the
  // product's own values.
  const lines = file.get(section)!.map(columns).filter(([substance, strength]) => substance === product.substance.texts[0] && strength === product.strength)
  return lines.length ? lines.map((line) => line.slice(2)) : null
}

function readProduct(line: string): Product {
  // The three skipped columns are the substance in each language, which readRow takes from the
  // same line.
  const [, , , strength, form, route, pack, unit, meat, milk, price] = columns(line) as string[]
  const row = forms.find(({ texts }) => texts[0] === form)
  // Stops the start of the program, as the catalogue is read on import: a misspelt form can't go
  // unnoticed.
  if (!row) throw new Error(`Unknown form: ${line}`)
  // The ID is hashed from the whole line, so even a new price in the data file gives the product
  // another ID, and with it another practice ID.
  return {
    id: idOf(`product ${line}`),
    substance: readRow(line),
    strength: strength!,
    form: row,
    route: route!,
    pack: Number(pack),
    unit: unit!,
    meat: meat!,
    milk: hoursIn(milk!),
    price: Number(price),
    maker: '',
  }
}

/**
 * The first column after substance and strength is the pack. A product without lines there has
 * just the pack of its own line.
 */
const packsOf = (product: Product): number[] => saidOf(product, 'Packs')?.map(([pack]) => Number(pack)) ?? [product.pack]

/** By route, what the book demands. */
const bookOf = (product: Product): Pick<Product, 'route' | 'meat' | 'milk'>[] =>
  saidOf(product, 'Book')?.flatMap(([route, meat, milk]) => (route ? { route, meat: meat!, milk: hoursIn(milk!) } : [])) ?? [product]

/**
 * The maker brings its own leading space and brackets, or is empty, so nothing is put before it.
 */
const nameOf = (product: Product, culture: Culture): string =>
  `${textOf(product.substance, culture)} ${product.strength}, ${textOf(product.form, culture)}${product.maker}`

/**
 * Searches the small catalogue only and takes the first strength or form of a substance. What it
 * finds is in the large catalogue too, under the same ID.
 */
const findProduct = (substance: string): Product | undefined => catalogue.find((product) => product.substance.texts[0] === substance)

/**
 * A substance that is not in the catalogue is its own name, in English whatever the culture.
 */
export const productName = (substance: string, culture: Culture): string => {
  const product = findProduct(substance)
  return product ? nameOf(product, culture) : substance
}

const productID = (substance: string): string | undefined => findProduct(substance)?.id

/** What a protocol says of one of its products. */
export function productStep(substance: string, culture: Culture) {
  const product = findProduct(substance)
  if (!product) return null
  // listOf keeps the order of rowsOf, so the place found by the English name fits the translated
  // list. A route that is not listed gives place -1, and reading its Name below throws.
  const route = listOf('Billing.Route', culture)[rowsOf('Billing.Route').findIndex((row) => row.texts[0] === product.route)]!
  return {
    StandardProductID: product.id,
    Name: nameOf(product, culture),
    Route: route.Name,
    RouteID: route.ID,
    WithdrawalMeat: product.meat,
    WithdrawalMilk: product.milk,
  }
}

/** What a treatment that the practice plans says of its product. */
export function plannedProduct(substance: string, culture: Culture) {
  // Unlike productStep, this expects the substance to be in the catalogue and throws otherwise.
  const product = findProduct(substance)!
  const name = nameOf(product, culture)
  return {
    TreatmentText: { value: name, data: product.id },
    StandardProductID: product.id,
    ProdProcCode: practiceID(product.id),
    ProdProcName: name,
    IsProduct: true,
    VolumeType: nameIn('Billing.Units', product.unit, culture),
    Route: nameIn('Billing.Route', product.route, culture),
    WithdrawalMeat: product.meat,
    WithdrawalMilk: product.milk,
  }
}

/**
 * Has the same fields as plannedProduct, so that a planned treatment can spread either. What a
 * service lacks is an empty text.
 */
export function plannedService(english: string, culture: Culture) {
  const name = nameIn('Services', english, culture)
  const id = serviceID(english)
  return {
    TreatmentText: { value: name, data: id },
    StandardProductID: id,
    ProdProcCode: practiceID(id),
    ProdProcName: name,
    IsProduct: false,
    VolumeType: nameIn('Billing.Units', 'procedure', culture),
    Route: '',
    WithdrawalMeat: '',
    WithdrawalMilk: '',
  }
}

/**
 * Throws when the list has no such row; a row that merely lacks the translation gives the English.
 */
const nameIn = (list: string, english: string, culture: Culture): string => textOf(rowsOf(list).find((row) => row.texts[0] === english)!, culture)

/** Of the practice's own product or service for a standard one. Some have the same. */
const practiceID = (standard: string): string => (standard === productID('Lidocaine') ? standard : idOf(`practice ${standard}`))

export const serviceID = (english: string): string => idOf(`service ${english}`)

/**
 * Repeats the catalogue until there are 20,000 products, each round standing for another maker.
 * Round 0 keeps the products as they are, so lookups by substance still fit. With 50 products,
 * index 120 would be product 20 of maker 2: three times the pack, ' (C2)' after the name and an ID
 * of its own.
 */
function makeCatalogue(large: boolean): Product[] {
  if (!large) return catalogue
  return Array.from({ length: 20_000 }, (_, index) => {
    const product = catalogue[index % catalogue.length]!
    const maker = Math.floor(index / catalogue.length)
    return maker
      ? {
        ...product,
        id: idOf(`${product.id}/${maker}`),
        pack: product.pack * (1 + (maker % 3)),
        maker: ` (${String.fromCharCode(65 + (maker % 26))}${maker})`,
      }
      : product
  })
}

/**
 * The order counts: batchesOf fills these from the first on, so the main store has a batch of each
 * product that gets any.
 */
const locations = [
  { stockLocationID: idOf('location main'), location: 'Main store', branchName: 'Fellbridge' },
  { stockLocationID: idOf('location car'), location: 'Car 1', branchName: 'Fellbridge' },
  { stockLocationID: idOf('location east'), location: 'East store', branchName: 'Ravenstye' },
]

export const mainLocation = locations[0]!

export function makeBilling(culture: Culture, large: boolean, today: Date): BillingSection {
  const products = makeCatalogue(large)
  const units = listOf('Billing.Units', culture)
  // Both lists come from the same rows in the same order, so the place links the English unit to
  // its translated record.
  const unitIndex = new Map(rowsOf('Billing.Units').map((row, index) => [row.texts[0]!, units[index]!]))
  const routes = listOf('Billing.Route', culture)
  const routeIndex = new Map(rowsOf('Billing.Route').map((row, index) => [row.texts[0]!, routes[index]!.ID]))
  const standard = products.map((product): ProductRecord => {
    const unit = unitIndex.get(product.unit)!
    const name = nameOf(product, culture)
    return {
      productId: product.id,
      itemName: name,
      description: `${name}, ${product.pack} ${unit.Name}`,
      stockOrProc: 'S',
      physicalUnit: unit.Name,
      StandardUnitId: unit.ID,
      withdrawal: '',
      withdrawalMeat: product.meat,
      withdrawalMilk: product.milk,
    }
  })
  const services = rowsOf('Services').map((row): ServiceRecord => ({ productId: serviceID(row.texts[0]!), itemName: textOf(row, culture), stockOrProc: 'P' }))
  // The small pack comes last and takes products.length as its index, the first that is free, so
  // its code and its batches meet without clashing with others. Batches, presentations and
  // withdrawals stop at the first 400 products, which keeps the large catalogue from multiplying
  // them. The place of inTwoPacks also holds in the large catalogue, whose first round is the
  // small one. Service prices run from 12 to 151: index 9 gives 12 + 153 % 140 = 25.
  return {
    StandardProducts: standard,
    StandardProductsActiveSubstances: products.map((product) => ({ StdProductID: product.id, Name: textOf(product.substance, culture) })),
    StandardServices: services,
    PracticeProducts: [
      ...standard.map((record, index) => practiceProduct(record, products[index]!, index)),
      smallPack(standard[inTwoPacks]!, products[inTwoPacks]!, products.length),
    ],
    PracticeServices: services.map((service, index): PracticeServiceRecord => ({
      ...service,
      productId: practiceID(service.productId),
      StdServiceID: service.productId,
      code: `S${1000 + index}`,
      price: 12 + ((index * 17) % 140),
    })),
    PracticeProductBatches: [...products.slice(0, 400).keys(), products.length].flatMap((index) => batchesOf(index, today)),
    StockLocations: locations.map(({ stockLocationID, location }) => ({ ID: stockLocationID, Name: location })),
    StockLocationsBranchLocations: locations,
    Units: units,
    Route: routes,
    StandardProductPresentations: products.slice(0, 400).flatMap((product) =>
      packsOf(product).map((pack, place) => ({
        StdProductID: product.id,
        PresentationID: idOf(`pack ${product.id}${place || ''}`),
        Name: `${pack} ${unitIndex.get(product.unit)!.Name}`,
        TreatmentQuantity: pack,
      }))
    ),
    ServiceUnits: listOf('Billing.ServiceUnits', culture),
    StandardProductRouteWithdrawals: products.slice(0, 400).flatMap((product) =>
      bookOf(product).map(({ route, meat, milk }): RouteWithdrawal => ({
        StdProductID: product.id,
        RouteID: routeIndex.get(route)!,
        Stage: '',
        MinDose: null,
        MaxDose: null,
        MinDuration: null,
        MaxDuration: null,
        TreatingQty: null,
        TreatingUnit: unitIndex.get(product.unit)!.Name,
        WithdrawalMeat: meat,
        WithdrawalMilk: milk,
        Comment: '',
      }))
    ),
    DeliveryNoteServices: services,
  }
}

/**
 * The record's own productId becomes StdProductID, and the practice's ID takes its place. The
 * override has to follow the spread.
 */
const practiceProduct = (record: ProductRecord, product: Product, index: number): PracticeProductRecord => ({
  ...record,
  productId: practiceID(product.id),
  StdProductID: record.productId,
  code: codeOf(index),
  physicalNumber: product.pack,
  Unit: product.pack,
  SaleUnit: record.physicalUnit,
  AllowPackSale: true,
  IsBatchless: product.unit === 'kg',
  price: product.price,
})

/** Of a protocol that every vet uses. */
const inTwoPacks = catalogue.findIndex(({ substance }) => substance.texts[0] === 'Meloxicam')

/** One that the practice sells in two packs: which one was used, only the vet knows. */
const smallPack = (record: ProductRecord, product: Product, index: number): PracticeProductRecord => {
  const pack = product.pack / 2
  // The suffix gives the small pack a practice ID of its own, while the record still carries the
  // standard ID of the full one. A pack of 100 ml gets '(50 ml)' after its name.
  return practiceProduct({ ...record, itemName: `${record.itemName} (${pack} ${record.physicalUnit})` }, { ...product, id: `${product.id}/small`, pack }, index)
}

/**
 * Shared by practice products and batches, which are matched by this code: index 0 is P10000.
 */
const codeOf = (index: number): string => `P${10_000 + index}`

/**
 * The seed is the index alone, so batch numbers and quantities don't depend on the day, while
 * expiry dates move with it. Some batches ran out up to 20 days ago, and a quantity may be 0.
 */
function batchesOf(index: number, today: Date): BatchRecord[] {
  const chance = new Chance(`batches ${index}`)
  return locations.slice(0, chance.whole(1, 3)).map(({ location, stockLocationID }) => ({
    keyId: chance.id(),
    productCode: codeOf(index),
    batchNo: `${chance.pick(['A', 'B', 'L', 'M'])}${chance.whole(10_000, 99_999)}`,
    expiryDate: addDays(today, chance.whole(-20, 700)).toLocaleDateString('en-GB'),
    quantity: chance.whole(0, 40),
    location,
    batchLocationID: stockLocationID,
  }))
}
