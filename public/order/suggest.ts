// The button Suggest: computes what the loads of all territories will take from the warehouse, and lists what to buy for them.
import { client, newest, planAhead, tell, withControlsOff } from '../page/index.ts'
import { rnKeyOf, rnLoadCanon, weekDay } from '../session/index.ts'
import { $, assign, counted } from '../theme/index.ts'
import { orderLines, type Demand, type SpecialOrder } from './lines.ts'
import { page, pctNow, wirePadding, worksInWarehouse } from './state.ts'
import { render } from './table.ts'
import { weeks } from './weeks.ts'

/** The keys of parts that were taken off the order since somebody last asked for a suggestion. One that is still being computed leaves them out. */
export const takenOff = new Set<string>()
export const noteTakenOff = (key: string): void => void takenOff.add(key)

/** Reads what the warehouse holds of each part, by the part's key (`rnKeyOf`). */
async function readShelf() {
  const warehouseStock = new Map<string, number>()
  if (!page.WH) return { warehouseStock, error: null }
  const { data, error } = await client.rpc('rn_stock_order_shelf', {}, { get: true })
  if (error) return { warehouseStock, error }
  for (const { part_no, on_hand } of data as unknown as { part_no: string; on_hand: number }[])
    warehouseStock.set(rnKeyOf(part_no), (warehouseStock.get(rnKeyOf(part_no)) ?? 0) + Number(on_hand))
  return { warehouseStock, error: null }
}

/** Reads all that the order is computed from. `stop`: how generous the order is to be, as the slider says: its name and its factor (`times`). */
async function readNeeds() {
  takenOff.clear()
  tell('orderMsg', 'Asking every territory…', 'busy')
  const [stop, nextWeeks] = [pctNow(), weeks()]
  // The calls ahead are planned first: without them, nobody would seem to need anything.
  await Promise.all(page.TERRS.map(({ id }) => planAhead(id)))
  // For each territory: what it needs until the end of the first, the second and the third week.
  const suggestions = Promise.all(
    page.TERRS.map(async ({ id, name }) => {
      const answers = await Promise.all(
        nextWeeks.map(({ from, days }) =>
          client.rpc('rn_stock_order_suggest', { p_territory: id, p_from: from, p_days: days, p_pct: stop.times }),
        ),
      )
      return {
        name,
        windows: answers.map(({ data }) => (data ?? []) as unknown as Demand[]),
        error: answers.find(({ error }) => error)?.error,
        isUnread: answers.every(({ error }) => error),
      }
    }),
  )
  const [territories, specials, { warehouseStock, error }] = await Promise.all([
    suggestions,
    client.rpc('rn_stock_order_specials'),
    readShelf(),
    rnLoadCanon(client),
  ])
  return {
    stop,
    nextWeeks,
    territories,
    specials: (specials.data ?? []) as unknown as SpecialOrder[],
    specialsError: specials.error,
    warehouseStock,
    shelfError: error,
  }
}

type ReadNeeds = Awaited<ReturnType<typeof readNeeds>>

/** Says what could not be read, in words to add to the message about the new suggestion. */
function failures({ territories, specialsError, shelfError }: ReadNeeds): string {
  // Territories whose need could not be read.
  const unasked = territories.filter(({ error }) => error)
  return [
    unasked.length > 0 && ` Could not ask ${unasked.map(({ name }) => name).join(', ')}: ${unasked[0]!.error!.message}`,
    specialsError && ` Could not read the special orders: ${specialsError.message}`,
    shelfError && ` Could not read what the warehouse holds: ${shelfError.message}`,
  ]
    .filter(Boolean)
    .join('')
}

/** Says what the new suggestion covers, and which special orders it leaves out. */
function suggestionWords({ stop, nextWeeks, territories, specials }: ReadNeeds): string {
  const approved = specials.filter(({ status }) => status === 'approved').length
  const waiting = specials.filter(({ status }) => status === 'requested').length
  const words =
    `${counted(page.LINES.length, 'line')} at ${stop.name.toLowerCase()} across ${counted(territories.length, 'territory', 'territories')}, ` +
    `plus ${counted(approved, 'approved special order')}, for the calls through ${weekDay(nextWeeks[2]!.end)}.`
  if (!waiting) return words
  const [is, it, joins] = waiting === 1 ? ['request is', 'it', 'it joins'] : ['requests are', 'them', 'they join']
  // The warehouse's logins can't approve requests themselves.
  const approve = worksInWarehouse() ? `your distributor admin approves ${it}` : `approve ${it} on Home › Requests`
  return `${words} ${waiting} ${is} still waiting for approval and ${waiting === 1 ? 'is' : 'are'} not in these figures — ${approve} and ${joins} the next Suggest.`
}

/** Reads all needs, computes the order anew and draws it. */
const readAndDraw = newest(readNeeds, answer => {
  // `stop`: how generous the order is, as the slider says.
  const { stop, nextWeeks, territories, specials, warehouseStock, shelfError } = answer
  const unread = failures(answer)
  // If no territory has answered, the old lines stay: they are better than none. Those that have come back with the page are not drawn yet.
  if (unread && page.LINES.length && territories.every(({ isUnread }) => isUnread)) {
    render()
    return tell('orderMsg', unread.trim())
  }
  // What was typed while the answer was on its way counts, too.
  const typed = page.LINES.filter(({ own }) => own)
  const lines = orderLines({ territories, specials, warehouseStock, isWhole: !unread }, nextWeeks, typed)
  assign(page, {
    LINES: lines.filter(({ key }) => !takenOff.has(key)),
    SOS: specials,
    WEEKS: nextWeeks,
    STOP: stop.name,
    isWhole: !unread,
    isShelfUnread: !!shelfError,
  })
  render()
  tell('orderMsg', suggestionWords(answer) + unread, unread ? 'bad' : 'ok')
})

export const suggest = (): Promise<void> => withControlsOff([$<HTMLButtonElement>('orderSuggest')], () => readAndDraw())

export function wireSuggest(): void {
  $('orderSuggest').addEventListener('click', () => void suggest())
  // Moving the slider, which makes the suggestion leaner or more generous, builds the order again if it has lines, or is just being built. An empty
  // order waits for the button Suggest.
  wirePadding(() => {
    if (page.LINES.length || $<HTMLButtonElement>('orderSuggest').disabled) void suggest()
  })
}
