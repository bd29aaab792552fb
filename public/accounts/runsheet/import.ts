// Imports a runsheet into the open account. It only fills in the page: nothing is written before the account's Save.
import { acceptFiles, boxOf } from '../../page/index.ts'
import {
  lostZeros,
  norm,
  normPart,
  openWorkbook,
  rnNotASheet,
  rnVisitDateCheck,
  withCellTexts,
} from '../../session/index.ts'
import { $, draw, html, rnConfirm, type Markup } from '../../theme/index.ts'
import { contactsFromCard, parseCard, type Card } from '../../workbook-reader/runsheet/card.ts'
import { unreadIn, type WorkBook } from '../../workbook-reader/runsheet/cells.ts'
import { peopleAndAge } from '../../workbook-reader/runsheet/people.ts'
import { applyPricing, markupFromPricing, parsePricing } from '../../workbook-reader/runsheet/pricing.ts'
import { copiedFor } from '../../workbook-reader/runsheet/identity.ts'
import { parseShelf } from '../../workbook-reader/runsheet/shelf.ts'
import { storeBooks, type StoreBook } from '../../workbook-reader/runsheet/stores.ts'
import { parseVisits } from '../../workbook-reader/runsheet/visits.ts'
import { matchList } from '../bulk/price-list.ts'
import { cardFill, dropCountsCoveredByRoster } from '../bulk/settings.ts'
import { fillContacts } from '../contacts/editor.ts'
import { readCatalogue, readMissing } from '../load.ts'
import { renderEmployees } from '../people/card.ts'
import { accountChanges, mergeSpiff, peopleGone, personOf, withPayoutAccounts } from '../people/roster.ts'
import { EMP, setPeople } from '../people/rows.ts'
import { readLacking } from '../record/open.ts'
import { saveState, savingDone } from '../record/save.ts'
import { renderCountHints } from '../settings/counts.ts'
import { boxText, FIELDS } from '../settings/fields.ts'
import { chooseOption, controlOf } from '../settings/form.ts'
import { refreshCosts, renderShelf } from '../shelf/card.ts'
import { keyOf, shelf } from '../shelf/lines.ts'
import { isWithheld, page, settingsOf, type Account } from '../state.ts'
import { keepWorkbookCalls } from './card.ts'
import { isOfEarlierYear, thisYear } from './past.ts'
import { callsOnlyReport, nameOnCard, reportOf, type CardImport, type Kept } from './report.ts'
import { mergeShelf, partsGone } from './shelf.ts'

const showMessage = (words: Markup) => draw($('cardRead'), html`<p>${words}</p>`)

/**
 * Whether a workbook belongs to the account; if it seems to be another store's, the person is asked. The account number tells. Names are compared
 * only where neither side has a number, because stores are renamed here, and their workbooks are not.
 */
async function isItsCard(account: Account, card: Card, file: string): Promise<boolean> {
  const [numberOnCard, numberHere] = [card.account_no, settingsOf(account.id)?.account_no?.trim() ?? '']
  const name = nameOnCard(card)
  const isOtherNumber = !!numberOnCard && !!numberHere && normPart(numberOnCard) !== normPart(numberHere)
  const isOtherName = !!name && norm(name) !== norm(account.name)
  // Another store that the file is named after, although the workbook in it names a different one: somebody may have copied it for that store.
  const otherStore = copiedFor(file, name, account, page.ALL)
  if (!otherStore && !isOtherNumber && (numberOnCard || numberHere || !isOtherName)) return true
  return rnConfirm(
    [
      `This card may not belong to ${account.name}.`,
      isOtherNumber && `  account #   card ${numberOnCard}   ·   this account ${numberHere}`,
      isOtherName && `  name        card ${name}   ·   this account ${account.name}`,
      otherStore && `  file        ${file}   ·   this account ${account.name}`,
      "Importing it will overwrite this account's details and merge the card's shelf into it. Carry on?",
    ]
      .filter(Boolean)
      .join('\n\n'),
    { ok: 'Continue', isCostly: true },
  )
}

/** Fills in a box of the account's form. `column`: the setting that it is for. */
function fillBox(column: string, value: string): void {
  const box = controlOf('f_', column)
  if (column === 'terms') chooseOption(box, value, `${value} (as imported)`)
  else box.value = value
  // A box for a headcount shows how many people the People card lists. Once it has a number from the workbook, it keeps that.
  if (box.dataset.counts) box.dataset.counts = 'no'
}

/** Whether two values mean the same. Leading zeros make no difference. */
const isSameValue = (column: string, one: string, other: string) =>
  column === 'account_no' ? normPart(one) === normPart(other) : one.trim() === other.trim() || lostZeros(other, one)

/**
 * Fills the blanks of the account's settings form from a workbook. Returns the workbook's values that were not taken, because the account has others.
 * `spiff`: how many people the workbook's spiff tab lists; `list`: the id of the price list.
 */
function fillForm(
  card: Card,
  spiff: Parameters<typeof dropCountsCoveredByRoster>[1],
  list: string | undefined,
): Kept[] {
  // What the workbook says, by the columns of the account's settings.
  const fill = { ...dropCountsCoveredByRoster(cardFill(card), spiff), ...(list && { price_list_id: list }) }
  const notTaken: Kept[] = []
  for (const [k, value] of Object.entries(fill)) {
    const field = FIELDS.find(({ column }) => column === k)!
    const v = boxText(field, { [k]: value })
    const { value: typed, dataset } = controlOf('f_', k)
    const isBlank = !typed.trim() || dataset.counts === 'yes'
    if (isBlank) fillBox(k, v)
    else if (!isSameValue(k, typed, v)) notTaken.push({ k, v })
  }
  return notTaken
}

/**
 * Reads a workbook's calls. If it has a tab for each of several stores, nobody can tell which tab is this store's. Importing it under "New account"
 * makes an account of each tab instead.
 */
function readVisits(book: WorkBook, file: string, onCard: CardImport['shelf']): CardImport['visits'] {
  const [{ wb }, ...others] = storeBooks(book, file, keyOf) as [StoreBook, ...StoreBook[]]
  return others.length
    ? {
        ok: false,
        why: `this workbook has a tab for each of ${others.length + 1} stores: import it under New account › Import runsheets`,
      }
    : parseVisits(wb, onCard.ok ? onCard.items : [], keyOf, rnVisitDateCheck)
}

/** The saved people or shelf lines that nobody has typed by hand. One import may take them off the page, and the next one bring them back. */
const savedRows = <R extends { source: string }>(rows: R[] = []): R[] =>
  rows.filter(({ source }) => source !== 'manual')

/** The saved rows that are no longer on the page. If the workbook lists them, they come back with what people have set on them. */
const savedButNotShown = <R extends { id: string }>(shown: { id?: string }[], saved: R[]): R[] =>
  saved.filter(({ id }) => !shown.some(row => row.id === id))

/** What `parseCard` answers for a workbook that is a runsheet. */
type ParsedCard = Extract<ReturnType<typeof parseCard>, { ok: true }>

/** Reads the shelf, the calls and the people of a workbook, and how old it is. */
function readContents(file: string, book: WorkBook): Pick<CardImport, 'file' | 'shelf' | 'visits' | 'spiff' | 'age'> {
  // The shelf as the workbook lists it.
  const onCard = parseShelf(book, keyOf)
  const visits = readVisits(book, file, onCard)
  return { file, shelf: onCard, visits, ...peopleAndAge(book, visits, file, thisYear()) }
}

/** Fills the account's page from a workbook, as if somebody had typed there. Settings that the account has already stay as they are. */
function fillPage(
  account: Account,
  book: WorkBook,
  reading: ParsedCard,
  contents: ReturnType<typeof readContents>,
): CardImport {
  // `hasSetUpSheet`, `hasInfoSheet`: whether the workbook has a "Set Up Sheet", and an "Info Sheet".
  const { card, su: hasSetUpSheet, info: hasInfoSheet } = reading
  // `spiff`: the people on the workbook's spiff tab.
  const { shelf: shelfOnCard, visits, spiff } = contents
  const priceList = matchList(card.price_list, page.LISTS)
  const pricing = parsePricing(book, keyOf)
  // Some workbooks have the markup only in the lines of their Pricing tab.
  markupFromPricing(card, pricing)
  const notTaken = fillForm(card, spiff, priceList && !isWithheld(priceList.id) ? priceList.id : undefined)
  fillContacts('f_', contactsFromCard(card))
  // The saved people whom nobody has typed by hand.
  const people = savedRows(page.EMPLOYEES.get(account.id)).map(personOf)
  const mergedPeople = spiff.ok && mergeSpiff([...EMP, ...savedButNotShown(EMP, people)], spiff.people)
  if (mergedPeople) setPeople(mergedPeople)
  renderEmployees()

  // How well the "Pricing" tab and the shelf fit together.
  const priced = applyPricing(shelfOnCard, pricing, card.markup, keyOf)
  // The saved lines of the shelf that nobody has typed by hand.
  const savedLines = savedRows(page.SHELVES.get(account.id))
  if (shelfOnCard.ok)
    shelf.SHELF = mergeShelf(
      [...savedButNotShown(shelf.SHELF, savedLines), ...shelf.SHELF],
      shelfOnCard.items,
      shelfOnCard.isCut,
    )
  renderShelf()
  void refreshCosts(account)

  return {
    ...contents,
    accountName: account.name,
    card,
    su: hasSetUpSheet,
    info: hasInfoSheet,
    list: priceList,
    pricing,
    priced,
    unread: unreadIn(reading, shelfOnCard, pricing, spiff, visits),
    notTaken,
    lines: shelf.SHELF.length,
    gone: {
      lines: shelfOnCard.ok ? partsGone(savedLines, shelf.SHELF) : [],
      people: spiff.ok ? peopleGone(people, EMP) : [],
    },
    moved: mergedPeople ? accountChanges(people, mergedPeople) : [],
  }
}

/** Reads what the page lacks of an account before a workbook is compared with it. Returns what could not be read; false or nothing if all was. */
async function readCompared(account: string): Promise<string | false | undefined> {
  // Waits for a save that is under way. Otherwise the save would also write some of what the import fills in now.
  await savingDone()
  if (!page.PRODUCTS_READ) await readCatalogue()
  await readLacking()
  return (await readMissing(account)) ?? (!page.PRODUCTS_READ && 'catalogue')
}

/** From the last import: values that were not taken, and people for whom the workbook has another payout account. */
let valuesNotTaken: Kept[] = []
let otherPayoutAccounts: CardImport['moved'] = []

/** The last workbook. If only its calls were taken, a button reads it again for its prices, shelf and people. */
let lastFile: File

/** Counts the workbooks that were dropped: a later one takes the place of one that is still being read. */
let lastReadingNumber = 0

/**
 * Imports a workbook into the open account. If it is of an earlier year, and the store is set up already, only its calls are taken, unless `isWhole`.
 */
async function readOne(file: File, isWhole = false): Promise<void> {
  const account = page.CURRENT
  const readingNumber = ++lastReadingNumber
  const isLatest = () => readingNumber === lastReadingNumber && page.CURRENT?.id === account?.id
  // Why the file can't be a workbook; blank if it may be one.
  const wrong = rnNotASheet(file)
  if (!account || wrong) return showMessage(html`<b>Not a runsheet.</b> ${wrong}`)
  showMessage(html`Reading…`)
  const book = await openWorkbook(file, withCellTexts).catch((error: Error) => error)
  if (!isLatest()) return
  if (book instanceof Error) return showMessage(html`<b>Could not read that file.</b> ${file.name}: ${book.message}.`)
  const reading = parseCard(book)
  if (!reading.ok)
    return showMessage(
      html`<b>That does not look like a runsheet.</b> No "Set Up Sheet" or "Info Sheet". Sheets found: ${reading.sheets.join(', ')}`,
    )

  // The name of what could not be read, such as the catalogue; nothing if all was.
  const missing = await readCompared(account.id)
  if (!isLatest()) return
  if (missing)
    return showMessage(
      html`<b>Nothing was imported.</b> This account's ${missing} could not be read. Try again when you are back in signal.`,
    )
  const isWanted = await isItsCard(account, reading.card, file.name)
  if (!isLatest()) return
  if (!isWanted) return showMessage(html`<b>Import cancelled.</b> Nothing was changed.`)
  const contents = readContents(file.name, book)
  // Whether the store is set up is told from the page, not from what is on file: another workbook may have filled the page already and wait for the
  // save.
  const isSetUp = shelf.SHELF.length > 0 || EMP.some(({ name }) => name)
  const isOutdated = isOfEarlierYear(contents.age) && isSetUp
  const { visits, age } = contents
  keepWorkbookCalls({ file: file.name, year: age.year, visits: visits.ok ? visits.visits : [] }, isOutdated)
  lastFile = file
  if (isOutdated && !isWhole) draw($('cardRead'), callsOnlyReport(contents))
  else {
    const taken = fillPage(account, book, reading, contents)
    valuesNotTaken = taken.notTaken
    otherPayoutAccounts = taken.moved
    draw($('cardRead'), reportOf(taken))
  }
  saveState()
}

/** Fills in the values of the last workbook that were left out at first, because the account has others. */
function useCardValues(): void {
  for (const { k, v } of valuesNotTaken) fillBox(k, v)
  valuesNotTaken = []
  renderCountHints()
  // Draws the shelf again, because its prices depend on the account's labor rate and markup.
  renderShelf()
  draw($('cardInstead'), html`Using the card's values — Save to keep them.`)
}

/** Gives people the payout accounts that the workbook has for them; or, if `isTaken` is false, those that they had before the import. */
function choosePayoutAccounts(isTaken: boolean): void {
  setPeople(withPayoutAccounts(EMP, otherPayoutAccounts, isTaken ? 'now' : 'was'))
  renderEmployees()
  saveState()
}

export function wireRunsheet(): void {
  acceptFiles($('cardDrop'), boxOf('cardFile'), ([file]) => void readOne(file!))
  $('cardRead').addEventListener('click', ({ target }) => {
    if ((target as Element).closest('#cardInstead button')) useCardValues()
    if ((target as Element).closest('#cardWhole')) void readOne(lastFile, true)
  })
  $('cardRead').addEventListener('change', ({ target }) => choosePayoutAccounts((target as HTMLInputElement).checked))
}
