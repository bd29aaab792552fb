// Imports one card into its account, step by step. Only settings that can't be saved stop it: any other step may fail alone. Importing the card again
// makes nothing twice.
import { isLive, NO_SIGNAL, rnFetchAll } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { norm, unreadWords } from '../../session/index.ts'
import { contactsFromCard } from '../../workbook-reader/runsheet/card.ts'
import { applyCardContacts } from '../contacts/editor.ts'
import { fillFrequency } from '../list/frequency.ts'
import { createAccount } from '../new/create.ts'
import { importSpiffEmployees } from '../people/rows.ts'
import { importShelf } from '../runsheet/shelf.ts'
import { importVisits } from '../runsheet/visits.ts'
import { askForTerms } from '../settings/terms.ts'
import { resolveProduct } from '../shelf/lines.ts'
import { isDistributor, page, type Settings } from '../state.ts'
import { isTakenWhole, newerOf, onFileNo, type ReviewedCard } from './cards.ts'
import { frequencyNote, peopleNotes, readNotes, shelfNotes, visitNote } from './log-lines.ts'
import { asksForTerms, fieldNames, isHeldBack, newerWords, sourceWords, termsToAsk } from './line.ts'
import { applyPartDecisions } from './parts.ts'
import { cardConflicts, dropCountsCoveredByRoster, settingsFromCard, type SettingConflict } from './settings.ts'
import { bulk, isMadeHere, onFile } from './state.ts'

interface FailedStep {
  is: 'failed'
  why: string
}

const DUPLICATE_KEY = '23505'
const ownDistributor = () => ({ distributor_id: page.ME!.distributor_id! })

/** Whether the card can only become a request: without an account number, a new account needs the distributor's approval. */
export const becomesRequest = (row: ReviewedCard): boolean =>
  !isDistributor() && !row.exists && !row.card.account_no.trim()

/** Requests a new account for a card. `waiting`: there is a request for a store of that name already, so none was sent. */
export async function sendRequest(row: ReviewedCard): Promise<FailedStep | { is: 'waiting' | 'sent' }> {
  const isSame = (name: string) => norm(name) === norm(row.name)
  if (page.REQS.some(({ id, name, status }) => id !== row.id && status === 'requested' && isSame(name)))
    return { is: 'waiting' }
  const contacts = contactsFromCard(row.card).filter(({ name, email }) => name || email)
  const { error } = await client.from('rn_account_requests').insert({
    ...ownDistributor(),
    id: row.id,
    territory_id: page.TERR!.id,
    name: row.name,
    settings: settingsFromCard(row.card, row.list),
    contacts: contacts.map(({ role_label, name, email }) => ({ role_label, name: name || null, email: email || null })),
    requested_by: page.ME!.id!,
    note: `from the runsheet ${sourceWords(row)}`,
  })
  return error && error.code !== DUPLICATE_KEY ? { is: 'failed', why: error.message } : { is: 'sent' }
}

/** Answers why the account could not be made, or null. */
export async function makeAccount(row: ReviewedCard): Promise<string | null> {
  const { id, name, card } = row
  const why = await createAccount(name, id)
  // The page knows no account of that name, so the existing one is most likely one that the signed-in person may not see.
  if (why?.endsWith(' already exists.')) return 'already exists, perhaps in another territory'
  if (why !== null) return why
  row.exists = {
    ...ownDistributor(),
    id,
    name,
    territory_id: page.TERR!.id,
    archived_at: null,
    account_no: card.account_no,
  }
  bulk.MADE.push(row.exists)
  return null
}

/**
 * Which of the card's settings are written, and which stay as somebody has set them (`keptNames`). `stored`: the settings on file now. What has
 * changed there since the page showed them is never replaced, because nobody here has seen it.
 */
function settingsToWrite(
  row: ReviewedCard,
  account: string,
  stored: Settings | undefined,
): { settings: object; keptNames: string } {
  const settings = dropCountsCoveredByRoster(settingsFromCard(row.card, row.list), row.spiff)
  // The signed-in person may set the terms of a store that has no settings yet. Later changes may need an approval, and are then left out.
  if (asksForTerms() && (!isMadeHere(row.exists) || bulk.SETTLED.has(account))) delete settings.terms
  if (row.listOnFile && (!row.list || row.list === row.listOnFile)) delete settings.price_list_id
  // This import has made the account. So settings on file can only come from another workbook of the same store, and this one replaces them.
  if (isMadeHere(row.exists)) return { settings, keptNames: '' }
  const isChangedSinceReview = ({ k, was }: SettingConflict) => bulk.SEEN.get(account)?.[k] !== was
  const keptConflicts = cardConflicts(row.card, row.spiff, stored).filter(
    conflict =>
      isChangedSinceReview(conflict) ||
      (conflict.k === 'account_no' ? !row.noTyped : !row.replace || isHeldBack(conflict)),
  )
  for (const { k } of keptConflicts) delete settings[k]
  // Whether somebody has given the account another price list since the page showed which one it has.
  const isListNews = !!settings.price_list_id && !!stored?.price_list_id && stored.price_list_id !== row.listOnFile
  if (isListNews) delete settings.price_list_id
  return {
    settings,
    keptNames: [fieldNames(keptConflicts.map(({ k }) => k)), isListNews && 'price list'].filter(Boolean).join(', '),
  }
}

/** What became of a card. `problems`: the steps that failed, and why; `notes`: what was imported, and what was left as it is. */
interface CardOutcome {
  is: 'written'
  problems: string[]
  notes: string[]
}

/** Imports a card's calls, and adds to `problems` and `notes` what became of them. */
async function importCalls(
  { visits, unread }: ReviewedCard,
  account: string,
  { problems, notes }: CardOutcome,
): Promise<void> {
  if (visits.ok) {
    const imported = await importVisits(account, visits.visits)
    if (imported.error) problems.push(`visit history: ${imported.error}`)
    else {
      notes.push(visitNote(imported, visits))
      const filled = await fillFrequency([account])
      if (filled.error) problems.push(`call frequency: ${filled.error}`)
      else notes.push(...filled.set.map(frequencyNote))
    }
  } else notes.push(`no visit history — ${visits.why}`, ...readNotes(visits))
  if (unread.length) notes.push(`${unreadWords(unread)} — left out`)
}

/** Writes a card into an account: its settings, shelf, calls and people, or only its calls. `account`: the account's id. */
export async function writeCard(row: ReviewedCard, account: string): Promise<FailedStep | CardOutcome> {
  const outcome: CardOutcome = { is: 'written', problems: [], notes: [] }
  const newerCard = newerOf(row, bulk.CARDS)
  if (newerCard || !row.isWhole) {
    const why = newerCard ? newerWords(newerCard, row) : `it is from ${row.age.year}`
    outcome.notes.push(`only its calls, because ${why}`)
    await importCalls(row, account, outcome)
    return outcome
  }
  const settingsAnswer = await rnFetchAll(
    () => client.from('rn_account_settings').select('*').eq('account_id', account),
    'account_id',
  )
  if (!isLive(settingsAnswer)) return { is: 'failed', why: `settings: ${settingsAnswer.error?.message ?? NO_SIGNAL}` }
  // The account's settings on file; none if nobody has set any.
  const [stored] = settingsAnswer.data
  if (stored) page.SETTINGS.set(account, stored)
  // `keptNames`: in one text, the names of the settings that stay as somebody has set them.
  const { settings, keptNames } = settingsToWrite(row, account, stored)
  const why = refusal(
    // oxlint-disable-next-line fieldhand/one-way -- an import: the review has shown what it replaces
    await client
      .from('rn_account_settings')
      .upsert({ ...settings, ...ownDistributor(), account_id: account }, { onConflict: 'account_id' })
      .select('account_id'),
  )
  if (why !== null) return { is: 'failed', why: `settings: ${why}` }
  bulk.SETTLED.add(account)

  const { problems, notes } = outcome
  /** Notes why a step has failed. Returns whether it has worked. */
  const noteOutcome = (step: string, failure: string | null | undefined) => {
    if (failure) problems.push(`${step}: ${failure}`)
    return !failure
  }
  const termsToRequest = 'terms' in settings ? '' : termsToAsk(row, stored)
  if (termsToRequest) {
    const asked = await askForTerms(row.exists!, termsToRequest)
    if (noteOutcome('terms', asked.failed)) notes.push(asked.note!.replace(/\.$/, ''))
  }
  // `card`: what the workbook says of the store itself, its contacts among it. `spiff`: the people on its spiff tab.
  const { shelf, spiff, card } = row
  if (shelf.ok) {
    const lines = applyPartDecisions(shelf.items, bulk.UNKNOWN, resolveProduct)
    const imported = await importShelf(account, lines, shelf.isCut)
    if ('why' in imported) problems.push(`shelf: ${imported.why}`)
    else notes.push(...shelfNotes(row, imported))
  } else notes.push(`no shelf — ${shelf.why}`)
  await importCalls(row, account, outcome)
  noteOutcome('people', await applyCardContacts(account, contactsFromCard(card), row.replace))
  if (keptNames) notes.push(`kept ${keptNames} as set on the account`)
  if (spiff.ok) {
    const imported = await importSpiffEmployees(account, spiff.people, row)
    if ('why' in imported) problems.push(`spiff people: ${imported.why}`)
    else notes.push(...peopleNotes(spiff, imported, row))
    if (spiff.ignored.length) notes.push(`${spiff.ignored.length} spiff row(s) skipped as notes`)
  }
  return outcome
}

/** What the account still lacks after the import. Nothing where only the card's calls were imported. */
export function lackingWords(row: ReviewedCard): string[] {
  if (!isTakenWhole(row, bulk.CARDS)) return []
  return [
    !row.card.account_no.trim() && !onFileNo(row, onFile()) && 'no account #',
    !row.list && !row.listOnFile && 'no price list',
  ].filter(need => need !== false)
}
