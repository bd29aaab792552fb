// The warnings that the page shows about a master price workbook before it is imported.
import { unreadWords, writtenIn } from '../../session/index.ts'
import { counted, firstFew, grouped, html, withAnd, type Markup } from '../../theme/index.ts'
import type { PricePlan } from '../forecast.ts'
import type { Parsed, Product } from '../workbook/read.ts'

/** A short number that may mean several products. */
interface Ambiguous {
  short: string
  /** Whether the short number is also a product's own part number. */
  isPart: boolean
  /** The part numbers of the products that have this short number. */
  claimants: string[]
}

/** Short numbers that mean more than one product of the workbook. */
export function ambiguousShorts(products: Map<string, Product>): Ambiguous[] {
  /** The parts that have a short number, by that short number. */
  const claims = new Map<string, string[]>()
  for (const { part_no, part_short } of products.values()) {
    if (part_short && part_short !== part_no) claims.set(part_short, [...(claims.get(part_short) ?? []), part_no])
  }
  return [...claims]
    .map(([short, claimants]) => ({ short, isPart: products.has(short), claimants }))
    .filter(({ isPart, claimants }) => isPart || claimants.length > 1)
}

export function warningsOf({ products, notes, withPricing }: Parsed, plan: PricePlan | null): Markup[] {
  /**
   * The parts that would lose their price (`ended`) or an incentive (`unpaid`), the prices that take effect earlier than the import says (`early`) or that
   * another one on file follows (`followed`), and why the prices on file could not be read (`pricesUnread`).
   */
  const {
    ended,
    unpaid,
    early,
    followed,
    unread: pricesUnread,
  } = plan ?? { ended: [], unpaid: [], early: [], followed: [] }
  /**
   * What was noted while the workbook was read. `unread`: cells that nobody can read. `prices`: which column the prices of each list come from.
   * `renamed`: sentences about tables with unknown headings. `skipped`, `history`: tabs that were not read. `matrix`: tabs that are priced for one
   * group of dealers. `priceRule`: which column the prices of such a tab come from. `folded`: part numbers as written, and what they were read as.
   * `newParts`: parts that the catalogue lacks. `dupes`, `notKits`: how many part numbers were repeated, and how many products have contents that
   * name no part.
   */
  const { unread, prices, renamed, skipped, history, matrix, priceRule, folded, newParts, dupes, dates, notKits } =
    notes
  /** The part numbers that a spreadsheet has turned into dates, each with its tab. */
  const lost = dates.map(({ tab, date }) => `${writtenIn(date)} (${tab})`)
  /** The short numbers that mean more than one product. */
  const ambiguous = ambiguousShorts(products)
  const ambiguousWords = ambiguous
    .slice(0, 6)
    .map(
      ({ short, isPart, claimants }) =>
        `${short} (${isPart ? 'a part itself; ' : ''}short for ${claimants.join(', ')})`,
    )
  return [
    ...(pricesUnread === undefined
      ? []
      : [
          html`<b>The prices on file could not be read</b>, so parts may wrongly count as new, and prices that end may be
          missing here: ${pricesUnread}`,
        ]),
    ...[...grouped(early, ({ day }) => day)].map(
      ([day, some]) =>
        html`<b>${counted(some.length, 'price takes', 'prices take')} effect on ${day} already</b>. For a later start, first load the former
          prices ${some.some(({ isFirst }) => isFirst) && '(blank where there was none)'} with that date, then this workbook again`,
    ),
    ...[...grouped(followed, ({ day }) => day)].map(
      ([day, some]) =>
        html`<b>${counted(some.length, 'price counts', 'prices count')} only until ${day}</b>, when a later price on file takes effect: ${firstFew(
          some.map(({ part }) => part),
          6,
        )}`,
    ),
    unread.length && html`<b>${unreadWords(unread)}</b> — what is on file there stays as it is`,
    ended.length &&
      html`<b>${counted(ended.length, 'price ends', 'prices end')}</b>, because the price column is blank: ${ended.join(', ')}`,
    unpaid.length &&
      html`<b>${counted(unpaid.length, 'part loses', 'parts lose')} an incentive</b>, because its cell is blank: ${unpaid.join(', ')}`,
    ...[...prices].flatMap(([list, { read, others }]) =>
      others.length && !matrix.includes(list)
        ? html`<b>${list}: ${read === null ? 'no price is read' : `the price is read from “${read}”`}</b>.
          ${withAnd(others.map(other => `“${other}”`))} could be meant${read === null ? ': call it “Price”' : ', too'}`
        : [],
    ),
    notes.older.length &&
      html`<b>${counted(notes.older.length, 'older price goes on', 'older prices go on')}</b>, because the newer price column is blank: ${firstFew(notes.older, 6)}`,
    renamed.size && html`<b>Some tables have unknown headings</b>, and are left out: ${[...renamed].join('; ')}`,
    skipped.length && html`Skipped ${skipped.length} sheet(s) with no part-number column: ${skipped.join(', ')}`,
    history.length && html`Left alone as history, not loaded: ${history.join(', ')} — a tab named for an earlier year`,
    ...matrix.map(
      name =>
        html`<b>${name}</b> is a pricing matrix, read by its headers${
          withPricing &&
          html` — the price is <b>${priceRule.get(name)}</b>; "Part Price" (the dealer's retail) is not read`
        }`,
    ),
    folded.size &&
      html`${folded.size} part number(s) spelled the DMS way were folded onto the catalogue's: ${[...folded]
        .map(([written, part]) => `${written} → ${part}`)
        .join(', ')}`,
    newParts.size &&
      html`<b>${newParts.size} part(s)${matrix.length > 0 && ' on the matrix'} are NEW to the catalogue and will be created</b> — ${'check none is a spelling of a part already there'}: ${[...newParts].join(', ')}`,
    dupes && html`${dupes} duplicate part number(s) within a sheet — first occurrence wins`,
    dates.length &&
      html`<b>${dates.length} part number(s) were turned into a date by the spreadsheet and are left out</b>: ${lost.join(
        ', ',
      )} — format the column as text and type them again`,
    ambiguous.length &&
      html`${ambiguous.length} short number(s) point at more than one product, so a kit ${'referencing them is ambiguous'}: ${ambiguousWords.join('; ')}${ambiguous.length > 6 && '…'}`,
    notKits && html`${notKits} row(s) whose Contains held a description rather than parts — imported as plain products`,
  ].filter(warning => warning !== 0)
}
