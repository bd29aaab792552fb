// The button "Import" writes card after card, with a line in the log for each. What was imported stays, and what failed can be tried again.
import { NO_SIGNAL } from '../../data/index.ts'
import { tell } from '../../page/index.ts'
import { $, assign, counted, draw, element, firstFew, html, type Markup } from '../../theme/index.ts'
import { loadList } from '../load.ts'
import { page } from '../state.ts'
import { cardsToImport, findAccountAgain, isImportable, newerOf, otherWithNumber, type ReviewedCard } from './cards.ts'
import { sourceWords } from './line.ts'
import { writePartAliases } from './parts-block.ts'
import { bulk, isMadeHere, onFile } from './state.ts'
import { becomesRequest, lackingWords, makeAccount, sendRequest, writeCard } from './write-card.ts'

/** The sign before a line of the log. `note` is for what is good to know, `sent` for requests, `gold` for what was imported only in part. */
const LOG_MARKS = { ok: '✓', note: '·', sent: '→', gold: '!', bad: '✗' }

/** Adds a line to the import's log on the page. */
function log(tone: keyof typeof LOG_MARKS, line: Markup | string): void {
  $('bulkLog').append(element(html`<div class="${tone}"><b>${LOG_MARKS[tone]}</b> ${line}</div>`))
  $('bulkLog').scrollTop = $('bulkLog').scrollHeight
}

/** How many cards were tried, and what became of them. */
interface ImportTally {
  processed: number
  /** How many cards have made an account, and how many had one already. Cards that failed after that are among them. */
  created: number
  updated: number
  /** How many cards could not be imported at all. */
  failed: number
  /** How many cards became a request for a new account. */
  sent: number
  /** The names of the accounts for which some steps failed. */
  incomplete: string[]
  /** How many cards were imported without a failed step, but held something that could not be read. */
  leftOut: number
  /** Whether the signal is gone. Then the cards that are left are not imported. */
  isCutOff: boolean
}

async function importCard(row: ReviewedCard, tally: ImportTally): Promise<void> {
  findAccountAgain(row, onFile())
  // `twin`: another account with the card's name or number, or null.
  const { name, twin } = row
  const newerCard = newerOf(row, bulk.CARDS)
  if (newerCard && !row.exists)
    return log(
      'note',
      `${sourceWords(row)} — its calls are imported once ${sourceWords(newerCard)} has created the account ${name}`,
    )
  const logFailure = (why: string) => {
    tally.failed++
    tally.isCutOff = why.includes(NO_SIGNAL)
    log('bad', `${name} — ${why}`)
  }
  if (becomesRequest(row)) {
    const outcome = await sendRequest(row)
    if (outcome.is === 'failed') return logFailure(`could not send it for approval: ${outcome.why}`)
    row.done = outcome.is === 'sent' ? 'sent for approval' : 'waiting for approval'
    if (outcome.is === 'waiting') return log('note', `${name} — already waiting for approval; nothing more was sent`)
    tally.sent++
    return log(
      'sent',
      `${name} — no account number on the card, so it was sent to the distributor for approval. Re-import this card once it is approved to load its shelf and history.`,
    )
  }

  const isNew = !row.exists
  if (isNew && twin && isMadeHere(twin))
    log(
      'note',
      `${sourceWords(row)} — its number is not that of ${twin.name}, so it is another store: created as ${name}`,
    )
  // If the card makes a new account: one on file with the same customer number.
  const sameNumbered = isNew && otherWithNumber(row, [], onFile())
  if (sameNumbered)
    log(
      'note',
      `${sourceWords(row)} — ${sameNumbered.name} has its customer number, too: this is a second store under it`,
    )
  const why = isNew ? await makeAccount(row) : null
  if (why !== null) return logFailure(why)
  const { id } = row.exists!
  tally[isNew ? 'created' : 'updated']++
  if (isMadeHere(row.exists) && id !== row.id)
    log(
      'note',
      `${sourceWords(row)} — another file in this import already created ${name}, so this one updates it rather than making a second account`,
    )
  const outcome = await writeCard(row, id)
  if (outcome.is === 'failed') return logFailure(outcome.why)
  const { problems, notes } = outcome
  const noteWords = notes.join('; ')
  if (problems.length) {
    tally.incomplete.push(name)
    tally.isCutOff = problems.some(problem => problem.includes(NO_SIGNAL))
    return log(
      'gold',
      html`<b>${name} — NOT FULLY IMPORTED: ${problems.join('; ')}</b>${noteWords && ` (imported: ${noteWords})`}`,
    )
  }
  row.done = 'imported'
  // What the account still lacks, in words.
  const needs = lackingWords(row).join(', ')
  const isFullyRead = !row.unread.length && !row.visits.odd?.length
  if (!isFullyRead) tally.leftOut++
  log(isFullyRead ? 'ok' : 'gold', [name, noteWords, needs && `still needs: ${needs}`].filter(Boolean).join(' — '))
}

/** Shows below the log how the import has ended. */
function drawBanner(tally: ImportTally, cards: ReviewedCard[]): void {
  // `incomplete`: the names of the accounts for which some steps failed. The others are numbers of cards.
  const { processed, created, updated, failed, incomplete } = tally
  const skipped = bulk.CARDS.filter(row => !isImportable(row)).length
  // How many accounts still lack their number or a price list. A card that has only become a request has no account yet that could lack anything.
  const lacking = cards.filter(row => row.exists && lackingWords(row).length).length
  const title = failed
    ? 'Import finished with failures'
    : incomplete.length
      ? 'Import finished — some accounts are incomplete'
      : 'Import complete'
  const banner = $('bulkBanner')
  banner.className = `card ${failed ? 'bad' : incomplete.length ? 'gold' : 'good'}`
  draw(
    banner,
    html`<p><b>${title} — ${processed} of ${counted(cards.length, 'card')} processed.</b></p>
    <p>${counted(created, 'account')} created, ${updated} updated${
      failed > 0 && html`, <b class="bad">${failed} failed — the log above says which and why</b>`
    }${
      incomplete.length > 0 &&
      html`, <b class="gold">${incomplete.length} did not import fully — ${firstFew(incomplete, 6)}</b>`
    }${skipped > 0 && ` · ${counted(skipped, 'file')} skipped before the import`}.</p>
    ${tally.leftOut > 0 && html`<p class="gold">Something on ${counted(tally.leftOut, 'card')} could not be read and was left out: the log above says what.</p>`}
    ${
      lacking > 0 &&
      html`<p>${lacking} ${lacking === 1 ? 'account is' : 'accounts are'} still missing an account # or a price list — they work, they just
        cannot bill right until those land.</p>`
    }
    <p>The territory's accounts below are refreshed — spot-check a shelf, then Visits is where the route starts.</p>`,
  )
  banner.hidden = false
  banner.scrollIntoView({ block: 'nearest' })
}

export async function runImport(): Promise<void> {
  // The newest of a store's workbooks goes first, because it makes the account.
  const cards = cardsToImport(bulk.CARDS).sort(
    (a, b) => Number(!!newerOf(a, bulk.CARDS)) - Number(!!newerOf(b, bulk.CARDS)),
  )
  const bar = $<HTMLProgressElement>('importBar')
  tell('bulkMsg', 'Importing…', 'busy')
  $('bulkBanner').hidden = true
  $('bulkLog').replaceChildren()
  bulk.SEEN = page.SETTINGS
  // The accounts on file are read again: the page may have read them an hour ago.
  await loadList()
  if (!page.LIST_READ)
    return tell('bulkMsg', 'The accounts could not be read, so nothing was imported. Try again when you have signal.')

  $('bulkLog').hidden = bar.hidden = false
  assign(bar, { max: cards.length, value: 0 })
  const tally: ImportTally = {
    processed: 0,
    created: 0,
    updated: 0,
    failed: 0,
    sent: 0,
    incomplete: [],
    leftOut: 0,
    isCutOff: false,
  }
  const savedShortNames = await writePartAliases()
  if (savedShortNames.length)
    log('ok', `remembered ${counted(savedShortNames.length, 'short name')} — ${savedShortNames.join(', ')}`)
  for (const row of cards) {
    tell('bulkMsg', `Importing… ${tally.processed + 1} of ${cards.length}`, 'busy')
    await importCard(row, tally)
    bar.value = ++tally.processed
    if (tally.isCutOff && tally.processed < cards.length) {
      log('bad', 'No signal — the cards after this one were not tried. Press Import again when you have signal.')
      break
    }
  }

  bar.hidden = true
  const { created, updated, failed, incomplete, sent } = tally
  const resultWords = [
    `${created} created`,
    `${updated} updated`,
    sent && `${sent} sent for approval`,
    incomplete.length && `${incomplete.length} incomplete`,
    failed && `${failed} failed`,
  ]
  tell('bulkMsg', resultWords.filter(Boolean).join(', '), failed || incomplete.length ? 'bad' : 'ok')
  drawBanner(tally, cards)
  await loadList()
  for (const row of cards) if (!row.done) findAccountAgain(row, onFile())
}
