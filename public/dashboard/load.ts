// Reads the weeks that were chosen and has them drawn.
import { isLive, type Reading } from '../data/index.ts'
import { client, early, newest, tell } from '../page/index.ts'
import { inWeeks, readPaid, RN_SHEETS_ERROR, rnLoadPeriods, rnPayWeek, rnPeriodFor } from '../session/index.ts'
import { $, device, listed, rnLoading } from '../theme/index.ts'
import { readDocs, readOldCalls, readSheets, readVisits } from './read.ts'
import { cardsOf } from './runsheets.ts'
import { price } from './slips.ts'
import { spanWeeks } from './span.ts'
import { changed, page, type RepWeek, type Unread } from './state.ts'

const key = 'rn.dashSpan'
const spanBox = () => $<HTMLSelectElement>('span')

/** The choice is the device's, for territories and accounts alike. Whoever signs in later may come to another one of the two. */
export function followSpan(load: () => unknown): void {
  spanBox().value = device.read(key) ?? ''
  if (!spanBox().value) spanBox().value = '13'
  spanBox().onchange = () => {
    device.write(key, spanBox().value)
    void load()
  }
}

export const chosenWeeks = (): string[] => spanWeeks(spanBox().value)

/** Which weeks are turned in hangs on nobody's choice. */
export const askPeriods = early((distributor: string) => rnLoadPeriods(client, distributor))

const unique = (weeks: string[]) => [...new Set(weeks)].sort()

type Found = Partial<typeof page> & { unread: string[] }

async function readPeriod(): Promise<Found> {
  const { ME, TERR, ACCTS } = page
  const WEEKS = chosenWeeks()
  const ids = TERR && ACCTS.map(({ id }) => id)
  await askPeriods(ME!.distributor_id!)
  const week = rnPayWeek()
  const per = rnPeriodFor(week, TERR?.id)
  const weeks = TERR ? unique([...WEEKS, ...per.list, week]) : WEEKS
  const [docs, visits, sheets, spiff, paid, old] = await Promise.all([
    readDocs(client, weeks, ids),
    readVisits(client, weeks, ids),
    readSheets(client, ME!.distributor_id!),
    ids && readPaid(client, { list: [week] }, ids),
    ids && readPaid(client, per, ids),
    WEEKS.length ? readOldCalls(client, WEEKS, TERR ? { territory_id: TERR.id } : {}) : null,
  ])
  const OEM_ERR = await price(docs.data)
  const REP: RepWeek | null = spiff &&
    paid && {
      week,
      per,
      sold: inWeeks({ list: [week] }, docs.data),
      spiff: spiff.data,
      inv: inWeeks(per, docs.data),
      vis: inWeeks(per, visits.data),
      paid: paid.data,
      // Without the sheets every period looks open.
      err: (docs.error ?? visits.error ?? spiff.error ?? paid.error)?.message ?? RN_SHEETS_ERROR,
    }
  const answers: [Unread, Reading & { data: unknown[] }][] = [
    ['the documents', docs],
    ['the calls', visits],
    ['the check-in sheets', sheets],
  ]
  return {
    WEEKS,
    DATA: { inv: inWeeks({ list: WEEKS }, docs.data), vis: inWeeks({ list: WEEKS }, visits.data) },
    SHEETS: sheets.data,
    UNREAD: answers.flatMap(([what, { error, data }]) => (error && !data.length ? what : [])),
    REP,
    OEM_ERR,
    CARDS: old && !old.error ? cardsOf(old.data, WEEKS) : [],
    CARD_ERR: old?.error?.message ?? null,
    unread: answers.flatMap(([what, answer]) => (isLive(answer) ? [] : what)),
  }
}

async function read(): Promise<Found> {
  rnLoading(true)
  $('period').ariaBusy = 'true'
  try {
    return await readPeriod()
  } finally {
    rnLoading(false)
  }
}

/** Of two loads the later one draws. What could not be read is read again as soon as something answers. */
export const load = newest(read, async ({ unread, ...found }) => {
  Object.assign(page, found)
  $('period').ariaBusy = 'false'
  tell('unread', unread.length ? `Could not read ${listed(unread)}, so these figures are short.` : '')
  await changed('period')
  return !unread.length && page.OEM_ERR === null && page.CARD_ERR === null && !page.REP?.err
})
