// Updates many cards, one after another: each is read, written, read back and saved before the next is opened.
import { NO_SIGNAL, RN_DATA } from '../data/index.ts'
import { boxOf, client, tell, whyUnreadIn, withViewLocked } from '../page/index.ts'
import { numberIn, openWorkbook, RN_CANON, rnCanonRow, rnLoadCanon, sum } from '../session/index.ts'
import { $, assign, counted, html, type Markup } from '../theme/index.ts'
import { cardSheets, RN_WRITEBACK, type Context, type Reader } from '../writeback-engine/index.ts'
import { readTerritory } from './reads.ts'
import { isProblem, showResult, type Outcome } from './report.ts'
import { page } from './state.ts'

/** A workbook to update, from the person's folder or picked by hand. */
export interface Card {
  name: string
  read: () => Promise<Uint8Array<ArrayBuffer>>
  /** Puts the new workbook in the old one's place. If this function is missing, the new workbook is offered as a download. */
  save?: (bytes: Uint8Array<ArrayBuffer>) => Promise<void>
}

const reader: Reader = bytes =>
  openWorkbook(new Blob([bytes]), { cellFormula: true, sheetStubs: true, sheets: cardSheets })

export const problemOf = (error: unknown) => (error instanceof Error ? error.message || error.name : String(error))

/** Updates these cards with the calls of the chosen territory, and shows what became of each. */
export async function run(chosen: Card[]): Promise<void> {
  // The browser may have asked whether the page may use the folder. In the meantime, another update of cards may have begun. Then this one doesn't
  // start.
  if ($('choices').inert) return
  tell('msg', '')
  const cards = chosen.filter(({ name }) => /\.xlsx$/i.test(name) && !name.startsWith('~$'))
  const territory = boxOf('terr').value
  const from = boxOf('from').value
  /** How many days after a call on the card another one is still taken for the same call. */
  const near = Math.max(0, Math.trunc(numberIn(boxOf('near').value) ?? 0))
  const unread = whyUnreadIn('#choices')
  if (unread) return tell('msg', unread)
  if (!cards.length) return tell('msg', 'Those are not .xlsx runsheets.')
  if (!territory) return tell('msg', 'No territory to read visits for.')
  // Nothing was typed, or the year is wrong.
  if (from < '1900') return tell('msg', 'Say which date to read visits from.')
  await withViewLocked('choices', async () => {
    tell('msg', `Reading ${counted(cards.length, 'card')}…`, 'ok')
    try {
      /** The territory's stores and their calls. */
      const read = await readTerritory(territory, from)
      await rnLoadCanon(client)
      // The update needs the catalogue: without it, a part that the card spells differently would get a second column.
      if (!RN_CANON && RN_DATA.wasOffline) throw new Error(NO_SIGNAL)
      const outcomes = await writeAll(cards, {
        ...read,
        near,
        canon: RN_CANON && (part => rnCanonRow(part)?.part_no ?? ''),
      })
      showResult(outcomes, { visits: read.visits.length, from })
      const isWhole = outcomes.every(outcome => !isProblem(outcome) && !outcome.unwritten)
      tell('msg', closingWords(outcomes), isWhole ? 'ok' : 'bad')
      $('result').scrollIntoView({ block: 'nearest' })
    } catch (error) {
      tell('msg', `Could not read the visits: ${problemOf(error)}`)
    } finally {
      $('progress').hidden = true
    }
  })
}

async function writeAll(cards: Card[], context: Context): Promise<Outcome[]> {
  const progress = $<HTMLProgressElement>('progress')
  progress.max = cards.length
  progress.value = 0
  progress.hidden = cards.length < 2
  const outcomes: Outcome[] = []
  for (const card of cards) {
    outcomes.push(await writeOne(card, context))
    progress.value += 1
  }
  return outcomes
}

async function writeOne({ name, read, save }: Card, context: Context): Promise<Outcome> {
  const outcome: Outcome = {
    name,
    lines: [],
    state: 'left alone',
    adds: 0,
    filled: 0,
    held: 0,
    unwritten: 0,
    out: null,
  }
  try {
    const { lines, bytes, ok, adds, filled, held, unwritten } = await RN_WRITEBACK.writeCard(
      reader,
      await read(),
      name,
      context,
    )
    assign(outcome, { lines, held, unwritten })
    if (!bytes) return { ...outcome, state: ok ? 'no change' : 'left alone' }
    if (save) {
      const problem = await save(bytes).then(() => null, whyNotSaved)
      lines.push(problem ?? 'saved over the card in your folder')
      if (problem) return { ...outcome, state: 'not saved' }
    }
    return { ...outcome, state: 'updated', adds, filled, out: save ? null : bytes }
  } catch (error) {
    return { ...outcome, lines: [`could not update it: ${problemOf(error)}`] }
  }
}

/** What the file system answers while another program holds a file. */
const isOpenElsewhere = /lock|in use|NoModification|InvalidState/i

const whyNotSaved = (error: unknown) =>
  error instanceof Error && isOpenElsewhere.test(`${error.name} ${error.message}`)
    ? 'NOT saved — it is open in Excel (or another program). Close it and press Update my cards again.'
    : `NOT saved: ${problemOf(error)}`

function closingWords(outcomes: Outcome[]): Markup {
  const updated = outcomes.filter(({ state }) => state === 'updated').length
  const problems = outcomes.filter(isProblem).length
  const unwritten = sum(outcomes.map(outcome => outcome.unwritten))
  const held = sum(outcomes.map(outcome => outcome.held))
  const left = [
    problems > 0 && `${counted(problems, 'card')} left alone`,
    unwritten > 0 && `${counted(unwritten, 'visit')} not written`,
  ].filter(Boolean)
  const words = [
    page.OUTS.length
      ? 'Done. Download the updated cards and copy them over your originals. Open one in Excel first to check it.'
      : updated > 0 && `Done. ${counted(updated, 'card')} updated in your folder.`,
    // The list can be long, and its totals stand below it.
    left.length > 0 && `${left.join(', ')}: the list below says why.`,
  ]
  return html`${words.filter(Boolean).join(' ') || (!held && 'Done. No card needed anything added.')}${
    held > 0 &&
    html` <span class="gold">${counted(held, 'visit')} held back — already on the card? The list below says which.</span>`
  }`
}
