// What of a week somebody has copied for the bank, and what has become of it since.
import { client } from '../../page/index.ts'
import { money, sum, toCents } from '../../session/index.ts'
import { grouped, html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import type { PayRow } from './rows.ts'

/** One payee, type and method, as it was copied. */
type Copied = Pick<PayRow, 'key' | 'payee' | 'name' | 'deal' | 'amt'>

export interface List {
  /** None: of stores that are on no territory. */
  territory_id: string | null
  rows: PayRow[]
}

/** What can't be paid is held back from the copy. */
const copiedOf = ({ rows }: List): Copied[] =>
  rows.filter(({ acct }) => acct).map(({ key, payee, name, deal, amt }) => ({ key, payee, name, deal, amt }))

const amountOf = (rows: Pick<PayRow, 'amt'>[]) => toCents(sum(rows.map(({ amt }) => amt)))

/** What is copied next. */
let shown: List[] = []
export const setLists = (lists: List[]): void => {
  shown = lists
}

/** Before it is on the clipboard: nobody could tell later what the bank has had. Answers why it could not be noted, or null. */
export async function noteCopy(): Promise<string | null> {
  const p_lists = shown.map(({ territory_id, rows }) => ({ territory_id, total: amountOf(rows) }))
  const { error } = await client.rpc('rn_payouts_copied', { p_week: page.WEEK, p_lists })
  if (!error) document.getElementById('changedSince')?.remove()
  return error && error.message
}

type Copies = typeof page.COPIES

const bankHad = (copies: Copies) =>
  new Map(copies.map(({ territory_id, payouts }) => [territory_id, payouts as Copied[]]))

/** Who gets another amount by now than the bank was told. Of a territory that nobody has copied nothing is said. */
export function changedSince(lists: List[], copies: Copies): (Copied & { was: number })[] {
  const copied = bankHad(copies.filter(one => one.copied))
  const now = lists.filter(({ territory_id }) => copied.has(territory_id)).flatMap(copiedOf)
  const before = grouped([...copied.values()].flat(), ({ key }) => key)
  const after = grouped(now, ({ key }) => key)
  return [...new Set([...before.keys(), ...after.keys()])].flatMap(key => {
    const [was, is] = [before.get(key) ?? [], after.get(key) ?? []]
    const [row] = [...is, ...was]
    return amountOf(was) === amountOf(is) ? [] : { ...row!, was: amountOf(was), amt: amountOf(is) }
  })
}

/** Whom the bank pays already, because they were on another list when that was copied. */
function paidElsewhere(lists: List[], copies: Copies): Copied[] {
  const others = bankHad(copies.filter(one => !one.copied))
  return lists.flatMap(({ territory_id }) => others.get(territory_id) ?? [])
}

const inARow = <Row extends Copied>(rows: Row[], words: (row: Row) => Markup) =>
  rows
    .sort((a, b) => a.deal.localeCompare(b.deal) || a.name.localeCompare(b.name))
    .map((row, i) => html`${i > 0 && ', '}${words(row)}`)

export function changedNote(lists: List[]): Markup {
  const [changed, paid] = [changedSince(lists, page.COPIES), paidElsewhere(lists, page.COPIES)]
  return html`${
    changed.length > 0 &&
    html`<p class="gold" id="changedSince">Changed since this list was copied: ${inARow(
      changed,
      ({ name, deal, was, amt }) => html`<b>${name}</b> at ${deal} from ${money(was)} to ${money(amt)}`,
    )}. The bank may have had it as it was: see to the difference before you copy it again.</p>`
  }${
    paid.length > 0 &&
    html`<p class="gold">Copied already with another list, of the week or the territory where they were then: ${inARow(
      paid,
      ({ name, deal, amt }) => html`<b>${name}</b> at ${deal}, ${money(amt)}`,
    )}. The bank may have had it: take it off what you paste.</p>`
  }`
}
