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

const bankHad = (copies: Copies) => copies.flatMap(({ payouts }) => payouts as Copied[])

/** Who gets another amount by now than the bank was told. Of a territory that nobody has copied nothing is said. */
function changedSince(lists: List[], copies: Copies): (Copied & { was: number })[] {
  const copied = new Set(copies.flatMap(one => (one.copied ? one.territory_id : [])))
  const ofThese = <One extends Pick<List, 'territory_id'>>(all: One[]) =>
    all.filter(one => copied.has(one.territory_id))
  // What went with another list is no news to the bank.
  const known = ofThese(copies).sort((a, b) => Number(a.copied) - Number(b.copied))
  const before = new Map(bankHad(known).map(had => [had.key, had]))
  const after = grouped(ofThese(lists).flatMap(copiedOf), ({ key }) => key)
  return [...new Set([...before.keys(), ...after.keys()])].flatMap(key => {
    const [had, now] = [before.get(key), after.get(key) ?? []]
    const [was, amt] = [had?.amt ?? 0, amountOf(now)]
    return was === amt ? [] : { ...(now[0] ?? had)!, was, amt }
  })
}

const inARow = <Row extends Copied>(rows: Row[], words: (row: Row) => Markup) =>
  rows
    .sort((a, b) => a.deal.localeCompare(b.deal) || a.name.localeCompare(b.name))
    .map((row, i) => html`${i > 0 && ', '}${words(row)}`)

export function changedNote(lists: List[]): Markup {
  const changed = changedSince(lists, page.COPIES)
  const paid = bankHad(page.COPIES.filter(({ copied }) => !copied))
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
