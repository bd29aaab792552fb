// A card's row in the list that the page shows before an import: what the card becomes, what it lacks, and which of its values are not taken because
// the account has others.
import { isSameCustomer, unreadWords } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import { accountChanges, accountChangeWords, mergeSpiff, peopleGone, personOf } from '../people/roster.ts'
import { mergeShelf, partsGone } from '../runsheet/shelf.ts'
import { resolveProduct } from '../shelf/lines.ts'
import { isDistributor, isWithheld, page, type Account, type Settings } from '../state.ts'
import {
  conflictsOf,
  isImportable,
  isTakenWhole,
  newerOf,
  onFileNo,
  otherWithNumber,
  type ReviewedCard,
  type ReviewRow,
} from './cards.ts'
import { oddNotes, readNotes } from './log-lines.ts'
import { applyPartDecisions } from './parts.ts'
import { matchList } from './price-list.ts'
import { CARD_FIELD_LABEL, cardFill, hasLostZeros, type CardField, type SettingConflict } from './settings.ts'
import { bulk, isMadeHere, onFile } from './state.ts'

export const fieldNames = (fields: CardField[]): string => fields.map(field => CARD_FIELD_LABEL[field]).join(', ')

/** Whether the signed-in person can't change a store's payment terms, but only request other ones. */
export const asksForTerms = (): boolean => !isDistributor() || page.TERM_HOLD

/**
 * Whether the account keeps its value of a setting even if the card's settings are to replace those on file: terms that need approval, and a value
 * that the card has only without its leading zeros.
 */
export const isHeldBack = (conflict: SettingConflict): boolean =>
  (conflict.k === 'terms' && asksForTerms()) || hasLostZeros(conflict)

/**
 * The payment terms to request for a card's account; blank for no request. They are requested if the signed-in person may not set them, and the
 * account has none or the card's settings are to replace those on file.
 */
export function termsToAsk({ card, exists, replace }: ReviewedCard, stored: Partial<Settings> | undefined): string {
  // The first terms of a new store need no approval.
  if (!stored && isMadeHere(exists)) return ''
  const [asked, inForce] = [String(cardFill(card).terms ?? ''), stored?.terms?.trim() ?? '']
  return exists && asksForTerms() && asked !== inForce && (replace || !inForce) ? asked : ''
}

/** A note on something that the person should check. `quietNote` is for what is only good to know. */
const goldNote = (words: Markup | string): Markup => html`<small class="gold">${words}</small>`
const quietNote = (words: Markup | string): Markup => html`<small class="muted">${words}</small>`
/** A button within a note. `name`: its `data-act`, which says what a press does. */
const actButton = (name: string, words: string): Markup =>
  html`<button type="button" class="link" data-act="${name}">${words}</button>`

/** Names the settings in which card and account differ: which ones the card replaces, and which stay. */
function conflictsNote(row: ReviewedCard): Markup | false {
  const conflicts = conflictsOf(row, onFile()).filter(({ k }) => k !== 'account_no')
  if (!conflicts.length) return false
  const title = conflicts.map(({ k, was, now }) => `${CARD_FIELD_LABEL[k]}: ${was} → ${now}`).join('\n')
  const namesOf = (some: SettingConflict[]) => fieldNames(some.map(({ k }) => k))
  const replaceable = conflicts.filter(conflict => !isHeldBack(conflict))
  const kept = row.replace ? conflicts.filter(isHeldBack) : conflicts
  return html`<span title="${title}">
    ${row.replace && replaceable.length > 0 && goldNote(html`replaces ${namesOf(replaceable)} with the card's ${actButton('replace', "keep the account's")}`)}
    ${
      kept.length > 0 &&
      quietNote(
        html`keeps ${namesOf(kept)} as set on the account ${!row.replace && replaceable.length > 0 && actButton('replace', "use the card's")}`,
      )
    }</span>`
}

function termsNote(row: ReviewedCard): Markup | false {
  const asked = termsToAsk(row, page.SETTINGS.get(row.exists?.id ?? ''))
  return !!asked && goldNote(`asks for approval of its terms: ${asked}`)
}

/** Whether an account is in the open territory, or in none. */
const isInTerritory = (account: Account | undefined): boolean =>
  !!account && (!account.territory_id || account.territory_id === page.TERR?.id)

/** Says that another account has this card's name or number, and offers to change whether the card updates it or makes a second store. */
function twinNote(row: ReviewedCard): Markup | false {
  // `twin`: another account with the card's name or number. `existingAccount`: the account that the card updates.
  const { twin, exists: existingAccount, card, name } = row
  if (!twin) return false
  const numberOnFile = page.SETTINGS.get(twin.id)?.account_no
  const isSameNumber = isSameCustomer(card.account_no, numberOnFile)
  if (isSameNumber && !existingAccount) return false
  if (isSameNumber)
    return goldNote(
      html`${twin.name} has the same customer number, but another name ${actButton('twin', 'make it a second store')}`,
    )
  if (existingAccount)
    return goldNote(html`this card says ${card.account_no} and ${twin.name} on file is ${numberOnFile} — updating that account anyway
      ${actButton('twin', 'make it a second store')}`)
  return goldNote(html`${twin.name} is already here as ${numberOnFile} and this card says ${card.account_no}, so it is another store: created as
    <b>${name}</b> ${isInTerritory(twin) && actButton('twin', `update ${numberOnFile}'s account instead`)}`)
}

/** Warns that another account or card has the same customer number: most of the time, both are one store. */
function sameNumberNote(row: ReviewedCard): Markup | false {
  const other = otherWithNumber(row, bulk.CARDS, onFile())
  return (
    !!other &&
    goldNote(html`${other.name} has this customer number, too: this makes a second store under it
      ${isInTerritory(other.account) && actButton('same', 'update that one instead')}`)
  )
}

/** Names the shelf lines that the import removes: the card doesn't list them, and nobody has typed them by hand. */
function goneLinesNote({ exists, shelf }: ReviewedCard): Markup | false {
  // The shelf on file.
  const before = (exists && page.SHELVES.get(exists.id)) ?? []
  if (!shelf.ok) return false
  const lines = applyPartDecisions(shelf.items, bulk.UNKNOWN, resolveProduct)
  const gone = partsGone(before, mergeShelf(before, lines, shelf.isCut))
  return (
    gone.length > 0 &&
    goldNote(`takes ${counted(gone.length, 'line')} off the shelf that the card does not list: ${gone.join(', ')}`)
  )
}

/** Asks before people are removed, or payout accounts changed: with a wrong account number, the bank would pay somebody else. */
function peopleNote({ exists, spiff, removesLeavers, replacesPayoutAccounts }: ReviewedCard): Markup | false {
  const peopleOnFile = (page.EMPLOYEES.get(exists?.id ?? '') ?? []).map(personOf)
  if (!spiff.ok) return false
  const mergedPeople = mergeSpiff(peopleOnFile, spiff.people)
  const [leavingNames, payoutChanges] = [
    peopleGone(peopleOnFile, mergedPeople),
    accountChanges(peopleOnFile, mergedPeople),
  ]
  return html`
    ${
      leavingNames.length > 0 &&
      html`<label class="tick"><input type="checkbox" data-leavers${removesLeavers && html` checked`}>
        <span>${goldNote(`take off ${counted(leavingNames.length, 'person', 'people')} the spiff tab does not list: ${leavingNames.join(', ')}`)}</span></label>`
    }
    ${
      payoutChanges.length > 0 &&
      html`<label class="tick"><input type="checkbox" data-payouts${replacesPayoutAccounts && html` checked`}>
        <span>${goldNote(`change ${accountChangeWords(payoutChanges)}`)}</span></label>`
    }`
}

/** The tick box that imports all of an old workbook, and not only its calls. */
const wholeTick = ({ age, isWhole }: ReviewedCard): Markup =>
  html`<label class="tick"><input type="checkbox" data-whole${isWhole && html` checked`}>
    <span>${goldNote(`take its prices, shelf and people, too, though it is from ${age.year}`)}</span></label>`

/**
 * Says what the import takes from a card, and what it removes from the account. If another card of the same store is newer, that is only the calls.
 */
export function effectsOf(row: ReviewedCard): Markup | false {
  const newer = newerOf(row, bulk.CARDS)
  if (newer) return quietNote(`imports only its calls: ${newerWords(newer, row)}`)
  if (row.done) return false
  return html`${row.isOutdated && wholeTick(row)}
    ${row.isWhole && html`${conflictsNote(row)}${termsNote(row)}${goneLinesNote(row)}${peopleNote(row)}`}`
}

/** The cell “What happens”. */
export const becomesCell = (row: ReviewedCard): Markup =>
  row.done
    ? html`<span class="pill good">${row.done}</span>`
    : html`
  ${row.exists ? html`<span class="pill">updates existing</span>` : html`<span class="pill good">creates it</span>`}
  ${row.exists?.archived_at && goldNote('the account is retired: a distributor admin can restore it')}
  ${twinNote(row)}${sameNumberNote(row)}
  ${!row.su && html`<span class="pill gold">no Set Up Sheet</span>`}
  ${!row.info && html`<span class="pill gold">no Info Sheet</span>`}
  ${row.unread.length > 0 && goldNote(unreadWords(row.unread))}
  ${oddNotes(row.visits).map(goldNote)}${readNotes(row.visits).map(quietNote)}
  <span class="effects"></span>`

/** The note below the box for the account number, which changes while somebody types. */
export function numberNote(row: ReviewedCard): Markup {
  const [numberInBox, storedNumber] = [row.card.account_no.trim(), onFileNo(row, onFile())]
  if (storedNumber && storedNumber !== numberInBox) {
    return row.noTyped && numberInBox
      ? goldNote(`replaces ${storedNumber} on file with what you typed`)
      : quietNote(`${storedNumber} on file is kept · type here to replace it`)
  }
  if (numberInBox) return html``
  return goldNote(
    isDistributor() || row.exists
      ? 'request it — or leave blank'
      : 'no number: it goes to the distributor for approval unless you type one',
  )
}

/** Whether neither the card nor its account has a customer number. */
export const lacksNumber = (row: ReviewedCard): boolean => !row.card.account_no.trim() && !onFileNo(row, onFile())

/** The note below a card's price list: why none was found, or why the account keeps the one that it has. */
export function listNote({ card, list, listOnFile }: ReviewedCard): Markup {
  const words = card.price_list
  // The price list that the card names.
  const said = matchList(words, page.LISTS)
  if (!list && said && isWithheld(said.id))
    return goldNote(`the card has “${words}” there, which this territory does not carry`)
  if (!list)
    return goldNote(words ? `the card has “${words}” there, which is not a price list` : 'the card names no price list')
  if (list !== listOnFile) return html``
  return quietNote(
    said && said.id !== list ? `kept as set on the account; the card says “${words}”` : 'as set on the account',
  )
}

/** The distributor's price lists as options. `chosen`: the id of the one that is selected. */
export const listOptions = (chosen?: string | null): Markup =>
  html`${page.LISTS.map(
    ({ id, name }) =>
      html`<option value="${id}"${id === chosen && html` selected`}${isWithheld(id) && html` disabled`}>${name}</option>`,
  )}`

function managersCell({ card }: ReviewedCard): Markup {
  const managers = [
    ['Svc', card.service_manager],
    ['Parts', card.parts_manager],
    ['Acctg', card.accounting_contact],
  ].filter(([, name]) => name)
  // Whether the card says how many people the store has.
  const isCounted = card.advisor_count !== null || card.technician_count !== null
  return html`
    ${managers.length ? managers.map(([label, name]) => html`<div><small class="muted">${label}</small> ${name}</div>`) : goldNote('none on the card')}
    ${isCounted && quietNote(`${card.advisor_count ?? '?'} adv · ${card.technician_count ?? '?'} tech`)}`
}

const peopleCell = ({ spiff }: ReviewedCard): Markup =>
  spiff.ok
    ? html`${spiff.advisors} adv · ${spiff.technicians} tech
      ${spiff.ignored.length > 0 && goldNote(`${counted(spiff.ignored.length, 'row')} skipped as notes`)}`
    : html`<span class="muted">none</span>`

/** The file that a card came from, followed by the store if it is the workbook of a chain. */
export const sourceWords = ({ file, store }: Pick<ReviewedCard, 'file' | 'store'>): string =>
  store === null ? file : `${file} › ${store}`

/** Says which other workbook is newer. Its file may have the same name, in the folder of another year. */
export function newerWords(newer: ReviewedCard, { age, ...row }: ReviewedCard): string {
  const other = `${sourceWords(newer) === sourceWords(row) ? 'another ' : ''}${sourceWords(newer)}`
  return age.year ? `${other} is newer` : `it doesn't say its year, and ${other} is from ${newer.age.year}`
}

/** Whether the card's boxes can be filled in. Where only its calls are imported, they would have no effect. */
export const isFillable = (row: ReviewedCard): boolean => !row.done && isTakenWhole(row, bulk.CARDS)

function reviewedCells(row: ReviewedCard): Markup {
  const disabledIfDone = !!row.done && html` disabled`
  // Whether the card's boxes can be filled in; and whether more than its calls is imported.
  const [isOpen, isWhole] = [isFillable(row), isTakenWhole(row, bulk.CARDS)]
  const disabledIfLocked = !isOpen && html` disabled`
  return html`
    <td class="pick"><input type="checkbox" data-use${row.use && html` checked`}${disabledIfDone} aria-label="Import ${row.name}"></td>
    <td class="account"><b>${row.name}</b><small class="muted">${sourceWords(row)}</small></td>
    <td class="becomes">${becomesCell(row)}</td>
    <td class="number" data-label="Account #"><input data-no${disabledIfLocked} class="${isOpen && lacksNumber(row) && 'wanted'}" value="${row.card.account_no}" placeholder="not on the card"
      autocomplete="off" aria-label="Account number of ${row.name}"><span class="note">${isOpen && numberNote(row)}</span></td>
    <td class="list" data-label="Price list"><select data-list${disabledIfLocked} class="${isWhole && !row.list && 'wanted'}" aria-label="Price list of ${row.name}">
      <option value="">— none —</option>${listOptions(row.list)}</select><span class="note">${isWhole && listNote(row)}</span></td>
    <td class="managers" data-label="Managers">${managersCell(row)}</td>
    <td class="people" data-label="Spiff tab">${peopleCell(row)}</td>`
}

const skippedCells = ({ name, file, skip }: { name?: string; file: string; skip: string }): Markup => html`
  <td class="pick"></td>
  <td class="account"><b>${name ?? file}</b>${name !== undefined && html`<small class="muted">${file}</small>`}</td>
  <td class="becomes" colspan="5"><span class="pill bad">skipped</span> ${skip}</td>`

export const cells = (row: ReviewRow): Markup => (isImportable(row) ? reviewedCells(row) : skippedCells(row))
