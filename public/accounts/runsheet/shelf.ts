// Imports the shelf of a workbook into an account. The workbook decides which parts the store carries, but lines that were typed by hand stay.
import { isLive, NO_SIGNAL, rnFetchAll, saveRows } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import type { CardLine } from '../../workbook-reader/runsheet/shelf.ts'
import { alikeForAll } from '../record/lists.ts'
import { incSame, incTriplet, keyOf, resolveProduct, type Line } from '../shelf/lines.ts'
import { lineToSave } from '../shelf/save.ts'
import { page } from '../state.ts'

/** The figures of a shelf line that a workbook may bring. */
const FIGURE_COLUMNS = [
  'advisor_incentive',
  'tech_incentive',
  'alt_incentive',
  'additional_parts',
  'labor_time',
  'size_gallons',
  'qts_per_service',
  'retail_price',
] as const

/** A line on file with the workbook's figures. What the workbook leaves blank stays as it is (0 is not blank), and a markup on file always stays. */
const mergedLine = (line: Line, given: CardLine): Line => ({
  ...line,
  service_label: given.service_label || line.service_label,
  ...Object.fromEntries(FIGURE_COLUMNS.map(key => [key, given[key] ?? line[key]])),
  markup: line.markup ?? given.markup ?? null,
})

/**
 * The shelf after an import. `lines`: the shelf on file, or as somebody is editing it. Lines that were typed by hand stay as they are. Others are
 * removed if the workbook doesn't list them, unless some of its lines can't be read (`isCut`): they may be among those.
 */
export function mergeShelf(lines: Line[], listed: CardLine[], isCut = false): Line[] {
  const linesBefore = new Map(lines.map(line => [keyOf(line.part_no), line]))
  const mergedByPart = new Map<string, Line>()
  for (const given of listed) {
    const key = keyOf(given.part_no)
    const line = linesBefore.get(key)
    if (mergedByPart.has(key)) continue
    if (line) mergedByPart.set(key, line.source === 'manual' ? line : mergedLine(line, given))
    else mergedByPart.set(key, { ...given, sort: undefined })
  }
  for (const [key, line] of linesBefore)
    if ((isCut || line.source === 'manual') && !mergedByPart.has(key)) mergedByPart.set(key, line)

  // The rep walks the shelf in the order of its lines, so new ones come last.
  const all = [...mergedByPart.values()]
  // The last place on the shelf that is taken.
  let last = Math.max(-1, ...all.map(({ sort }) => sort ?? -1))
  return all
    .map(line => ({ ...line, sort: line.sort ?? ++last }))
    .sort((one, other) => one.sort - other.sort)
    .map((line, sort) => ({ ...line, sort }))
}

/** The parts that an import takes off the shelf. */
export function partsGone(before: Line[], after: Line[]): string[] {
  const kept = new Set(after.map(({ part_no }) => keyOf(part_no)))
  return before.map(({ part_no }) => part_no).filter(part => part.trim() && !kept.has(keyOf(part)))
}

export interface ShelfImport {
  /** Parts that the import has taken off the shelf. */
  gone: string[]
  /** Parts whose incentives stay as they were, because this login can't change them without approval. */
  held: string[]
}

/**
 * Imports a workbook's shelf into an account, which need not be open. `listed`: the workbook's lines; `isCut`: whether some of them can't be read.
 */
export async function importShelf(
  account: string,
  listed: CardLine[],
  isCut = false,
): Promise<ShelfImport | { why: string }> {
  const table = () => client.from('rn_account_products')
  const shelfAnswer = await rnFetchAll(() => table().select('*').eq('account_id', account), ['sort', 'id'])
  if (!isLive(shelfAnswer)) return { why: shelfAnswer.error?.message ?? NO_SIGNAL }
  const storedById = new Map(shelfAnswer.data.map(row => [row.id, row]))
  const merged = mergeShelf(shelfAnswer.data, listed, isCut)
  const lines = merged.map(line => ({ ...line, id: line.id ?? crypto.randomUUID() }))
  // What every row has: the store and its distributor.
  const owner = { account_id: account, distributor_id: page.ME!.distributor_id! }
  const rows = alikeForAll(account, lines, shelfAnswer.data, ({ part_no }) => part_no).map((line, place) => {
    const { id, place: sort, ...now } = lineToSave(line, place)
    const product_id = resolveProduct(line.part_no)?.id ?? null
    return { key: { id }, now: { ...now, sort, product_id }, known: storedById.get(id), rest: owner }
  })
  const keptIds = new Set(rows.map(({ key }) => key.id))
  const goneLines = shelfAnswer.data.filter(({ id }) => !keptIds.has(id))
  // Removed lines go first, because a new line may have the same part.
  const written = await saveRows(client, 'rn_account_products', [
    ...goneLines.map(({ id, part_no }) => ({ key: { id }, now: null, known: { part_no } })),
    ...rows,
  ])
  const why = refusal(written, 0)
  if (why !== null) return { why }
  // The incentives that were sent, by the id of the shelf line.
  const sentIncentives = new Map(rows.map(({ key, now }) => [key.id, incTriplet(now)]))
  const held = written
    .data!.filter(row => !incSame(incTriplet(row), sentIncentives.get(row.id)!))
    .map(({ part_no }) => part_no)
  return { gone: partsGone(shelfAnswer.data, merged), held }
}
