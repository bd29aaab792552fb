// Imports a year's goals and weekly sales from a workbook, once the person has seen what it holds and agrees.
import { acceptFiles, boxOf, client, tell, withDialogOff } from '../../../page/index.ts'
import { closeModal, openModal, openWorkbook, rnNotASheet, withCellTexts } from '../../../session/index.ts'
import { $, counted, draw, grouped, rnLoading } from '../../../theme/index.ts'
import { page } from '../../state.ts'
import { readPlans, readStored, whyUnread } from '../read.ts'
import { loadTerritory } from '../territory.ts'
import { whyNotSaved } from '../write-outcome.ts'
import { readBook, type BookWeek } from './book.ts'
import { review, reviewHtml, type Review } from './review.ts'

/** The workbook that was read, and waits for the person's yes. */
interface Pending extends Review {
  /** The id for the year, if the workbook sets up a new one. */
  id: string
  /** Whether the new year's goals have been saved. If saving its weeks fails after that, the next press writes only the weeks. */
  isSetUp: boolean
}

let pending: Pending

async function readFile(file: File): Promise<void> {
  const whyNoSheet = rnNotASheet(file)
  if (whyNoSheet) return tell('topMsg', whyNoSheet)
  const book = readBook(await openWorkbook(file, withCellTexts))
  if (!book)
    return tell(
      'topMsg',
      `${file.name}: no sheet with Date in column A beside Weekly Sales in column H, so nothing was read.`,
    )
  const territoryId = page.TERR!.id
  const [plans, stored] = await Promise.all([
    readPlans(territoryId),
    readStored(
      book.weeks.map(({ date }) => date),
      territoryId,
    ),
  ])
  const why = whyUnread(plans) ?? whyUnread(stored)
  if (why !== null) throw new Error(why)
  pending = { ...review(book, plans.data, stored.data), id: crypto.randomUUID(), isSetUp: false }
  tell('topMsg', '')
  tell('bookMsg', '')
  draw($('bookSays'), reviewHtml(file.name, pending))
  $<HTMLButtonElement>('bookApply').disabled = !pending.write.length && !!pending.plan
  openModal('mBook')
}

async function readDropped(file: File): Promise<void> {
  rnLoading(true)
  try {
    await readFile(file)
  } catch (error) {
    tell('topMsg', `${file.name} could not be read: ${error instanceof Error ? error.message : String(error)}`)
  } finally {
    rnLoading(false)
  }
}

/** The columns that say to whom a row belongs: every row needs them. */
const owner = () => ({ distributor_id: page.ME!.distributor_id!, territory_id: page.TERR!.id })

/** Saves the year with its goals. Sent again, it writes the same row. The database fills in the bonus rates. */
const setUpYear = ({ id, year, first, book }: Pending) =>
  // oxlint-disable-next-line fieldhand/one-way -- creates the year
  client
    .from('rn_sales_plans')
    .upsert({
      id,
      ...owner(),
      fiscal_year: year,
      first_week_ending: first,
      weeks: Math.min(Math.max(book.weeks.length, 4), 53),
      quota: book.quota,
      bonus_quota: book.bonus_quota,
      oem_quota: book.oem_quota,
      ...(book.split && { q_weights: book.split }),
    })
    .select('id')

const writeWeeks = (weeks: BookWeek[]) =>
  // oxlint-disable-next-line fieldhand/one-way -- an import: weeks that somebody typed stay
  client
    .from('rn_sales_weeks')
    .upsert(
      weeks.map(({ date, sales, oem_sales }) => ({
        ...owner(),
        week_ending: date,
        ...(sales !== undefined && { sales }),
        ...(oem_sales !== undefined && { oem_sales }),
        source: 'import',
      })),
      { onConflict: 'territory_id,week_ending' },
    )
    .select('id')

/** Answers how many weeks were written, or what went wrong. */
async function write(): Promise<number | string> {
  if (!pending.plan && !pending.isSetUp) {
    const problem = whyNotSaved(await setUpYear(pending))
    if (problem !== null) return `The quotas could not be saved, so nothing else was written: ${problem}`
    pending.isSetUp = true
  }
  let writtenCount = 0
  // Weeks in which the same figures can't be read are written together. One request for all weeks would clear what is stored for such a figure.
  for (const weeks of grouped(
    pending.write,
    week => `${week.sales === undefined} ${week.oem_sales === undefined}`,
  ).values()) {
    const answer = await writeWeeks(weeks)
    // A week that somebody has typed meanwhile stays as typed, and is missing in the answer.
    const problem = whyNotSaved(answer, 0)
    if (problem !== null)
      return `${pending.isSetUp ? 'The quotas were saved. ' : ''}The weeks could not be written: ${problem}`
    writtenCount += answer.data!.length
  }
  return writtenCount
}

async function bringIn(): Promise<void> {
  const outcome = await withDialogOff('mBook', write)
  if (typeof outcome === 'string') return tell('bookMsg', outcome)
  const { plan, year, isSetUp } = pending
  closeModal('mBook')
  await loadTerritory(plan?.fiscal_year ?? year)
  const quotasToo = isSetUp ? ` and the quotas for fiscal ${year}` : ''
  tell(
    'topMsg',
    `Brought in ${counted(outcome, 'week')}${quotasToo}. Weeks from the workbook say “workbook” under the figure they count as.`,
    'ok',
  )
}

export function wireWorkbook(): void {
  acceptFiles($('bookDrop'), boxOf('bookFile'), ([file]) => readDropped(file!))
  $('bookCancel').addEventListener('click', () => closeModal('mBook'))
  $('bookApply').addEventListener('click', () => void bringIn())
}
