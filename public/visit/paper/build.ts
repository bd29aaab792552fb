// Makes a call's documents from its saved lines, with signal and without, so that both follow the same rules.
import type { CallLine, Insert, Row } from '../../data/index.ts'
import { manyMachinesWarning } from '../../page/index.ts'
import { keyOf } from '../catalogue.ts'
import { distributorOf, page, type Account, type Visit } from '../state.ts'

/** The settings of one store, with the name of its account type. */
export type Settings = Row<'rn_account_settings'> & { rn_account_types?: Pick<Row<'rn_account_types'>, 'name'> | null }
/** A part of the catalogue. `bill_no`: the number under which documents list it, if that is another one. */
type Product = Pick<Row<'rn_products'>, 'id' | 'description' | 'oem' | 'bill_no' | 'special_order' | 'kind'>
/** What a store pays for a unit: the price (`container_cost`), and the incentive on top of it. */
export type Price = Pick<Row<'rn_account_pricing'>, 'part_no' | 'container_cost' | 'incentive_per_container'>
/** A document without its lines, as the database takes it. */
type DocHead = Omit<Insert<'rn_invoices'>, 'id' | 'kind'>
/** A line of a document, as the database takes it. */
export type DocLine = Omit<Insert<'rn_invoice_lines'>, 'invoice_id'>

/** What the heads and lines of documents are made from, besides the order itself. */
export interface PaperInputs {
  account: Account
  /** What a unit of each part costs the store, by the part's key (`keyOf`), because a part number may be spelled in several ways. */
  priceBy: Map<string, Price>
  /** The parts as the catalogue has them, by the product's id. */
  prodBy: Map<string, Product>
  /** The store's settings; null if there are none. */
  st: Settings | null
  /**
   * Why prices, parts or settings could not be read, or null. While there is signal, no paper is made after such an error: lines could go on the
   * wrong document, or have no price.
   */
  error: string | null
}

/** The lines of one document. `product_kind`: set if a throw-away account writes off machines (`equipment`) or promotional goods (`promo`). */
interface DocGroup {
  kind: 'product' | 'oem' | 'credit'
  product_kind?: string
  lines: DocLine[]
}

/** What all documents of the call have in common. Addresses are written down as they are today: paper doesn't change with the store. */
export function docHeadOf(
  { id, visit_date, week_ending }: Pick<Visit, 'id' | 'visit_date' | 'week_ending'>,
  { account, st }: Pick<PaperInputs, 'account' | 'st'>,
): DocHead {
  const storeAddress = {
    address: st?.address ?? null,
    city: st?.city ?? null,
    state: st?.state ?? null,
    postal_code: st?.postal_code ?? null,
  }
  const isBilledElsewhere = st && (st.bill_to_address || st.bill_to_name)
  // Who gets the bill, and at which address.
  const payer = isBilledElsewhere
    ? {
        name: st.bill_to_name,
        address: st.bill_to_address,
        city: st.bill_to_city,
        state: st.bill_to_state,
        postal_code: st.bill_to_postal_code,
      }
    : { name: null, ...storeAddress }
  return {
    account_id: account.id,
    distributor_id: distributorOf(account),
    territory_id: account.territory_id,
    week_ending,
    doc_date: visit_date,
    customer_no: st?.account_no ?? null,
    salesperson: null,
    bill_to_name: payer.name || account.name,
    bill_to_address: payer.address,
    bill_to_city: payer.city,
    bill_to_state: payer.state,
    bill_to_postal_code: payer.postal_code,
    ship_to_name: account.name,
    ship_to_address: storeAddress.address,
    ship_to_city: storeAddress.city,
    ship_to_state: storeAddress.state,
    ship_to_postal_code: storeAddress.postal_code,
    visit_id: id,
    raised_by: page.ME!.id!,
  }
}

/** The store's customer number. The manufacturer may have another one for it, which goes on OEM slips. */
export const customerNo = (kind: string, st: Settings | null): string | null =>
  (kind === 'oem' && st?.oem_account_no) || st?.account_no || null

/** Makes the line of a document from a line of the call. `sort`: its place on the document. */
export function docLineOf(line: CallLine, sort: number, { account, priceBy, prodBy }: PaperInputs): DocLine {
  const product = prodBy.get(line.product_id ?? '')
  // OEM parts have no price here: the manufacturer bills them.
  const price = product?.oem ? undefined : priceBy.get(keyOf(line.part_no))
  return {
    distributor_id: distributorOf(account),
    visit_line_id: line.id,
    part_no: product?.bill_no || line.part_no,
    product_id: line.product_id,
    description: product?.description ?? null,
    oem: !!product?.oem,
    qty: Number(line.ordered),
    unit: 'EACH',
    unit_price: price?.container_cost ?? null,
    unit_incentive: price?.incentive_per_container ?? null,
    note: line.note,
    sort,
  }
}

/**
 * Names a quantity that must be a mistake: a barcode that was scanned into the box, or too many machines. Blank if there is none. On a throw-away
 * account, any number of machines can be written off.
 */
export function quantityProblem(lines: CallLine[], { st, prodBy }: Pick<PaperInputs, 'st' | 'prodBy'>): string {
  const scanned = lines.find(({ ordered }) => Math.abs(Number(ordered)) >= 1_000_000)
  if (scanned) return `${scanned.ordered} of ${scanned.part_no}? Check the quantity.`
  return manyMachinesWarning(
    lines
      .filter(({ product_id }) => !st?.internal_kind && prodBy.get(product_id ?? '')?.kind === 'equipment')
      .map(({ ordered }) => ({ qty: Number(ordered) })),
  )
}

/** The kinds of goods that are written off on an invoice of their own. */
const separateKinds = ['equipment', 'promo']

/**
 * Sorts lines into documents: invoice, OEM slip and credit memo. Written-off machines and promotional goods have an invoice each, because they are
 * booked separately.
 */
export function docGroupsOf(lines: DocLine[], { st, prodBy }: Pick<PaperInputs, 'st' | 'prodBy'>): DocGroup[] {
  const sold = lines.filter(({ oem, qty }) => !oem && qty > 0)
  // The kind of a written-off line that needs an invoice of its own; undefined for any other line.
  const separateKind = (line: DocLine) => {
    const kind = st?.internal_kind === 'writeoff' ? prodBy.get(line.product_id ?? '')?.kind : null
    return separateKinds.find(one => one === kind)
  }
  // The kinds of written-off goods among these lines that need an invoice of their own.
  const kinds = new Set(sold.flatMap(line => separateKind(line) ?? []))
  // An invoice, another one for each of `kinds`, an OEM slip and a credit memo. Those without lines are left out below.
  const groups: DocGroup[] = [
    { kind: 'product', lines: sold.filter(line => !separateKind(line)) },
    ...[...kinds].map(product_kind => ({
      kind: 'product' as const,
      product_kind,
      lines: sold.filter(line => separateKind(line) === product_kind),
    })),
    { kind: 'oem', lines: lines.filter(({ oem, qty }) => oem && qty > 0) },
    { kind: 'credit', lines: lines.filter(({ qty }) => qty < 0) },
  ]
  return groups.filter(group => group.lines.length)
}
