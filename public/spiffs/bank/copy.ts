// Copies tables of this page for a spreadsheet. The class of a heading leaves out its column (`nocopy`), or copies it as text (`astext`). A cell may
// name other text to be copied (`data-copy-as`), and a row can be left out (`data-nopaste`). Browsers must not translate what is copied, so the
// tables say `translate="no"`.
import { withViewLocked } from '../../page/index.ts'
import { toClipboard, type ClipboardCell } from '../../session/index.ts'
import { $, rnSay } from '../../theme/index.ts'
import { askedWeek, isCurrent, load } from '../load.ts'
import { noteCopy } from './copies.ts'

/** What is copied of a cell. */
const textOf = (cell: HTMLElement) => (cell.dataset.copyAs ?? cell.textContent).replace(/\s+/g, ' ').trim()

/** The cells to copy, of the whole table or of `onlyRow`, and the number of rows that are held back because they have no card number. */
function rowsToCopy(
  table: HTMLTableElement,
  onlyRow: HTMLTableRowElement | null,
): { rows: ClipboardCell[][]; heldBack: number } {
  // By column: the classes of its heading.
  const headings = [...table.tHead!.rows[0]!.cells].map(({ classList }) => classList)
  const all = onlyRow ? [onlyRow] : [...table.tBodies[0]!.rows]
  const copyable = all.filter(row => row.dataset.nopaste === undefined)
  const rows = copyable.map(row =>
    [...row.cells].flatMap((cell, i) =>
      headings[i]!.contains('nocopy') ? [] : { text: textOf(cell), isText: headings[i]!.contains('astext') },
    ),
  )
  return { rows, heldBack: all.length - copyable.length }
}

type TableRows = ReturnType<typeof rowsToCopy>

/** What a button says when it has nothing to report. */
const usualWords = new WeakMap<HTMLElement, string>()
/** The timer after which a button says its usual words again. */
const timers = new WeakMap<HTMLElement, number>()

function showOnButton(button: HTMLElement, words: string): void {
  if (!usualWords.has(button)) usualWords.set(button, button.textContent)
  clearTimeout(timers.get(button))
  button.textContent = words
  timers.set(
    button,
    window.setTimeout(() => {
      button.textContent = usualWords.get(button)!
    }, 2600),
  )
}

/** Reads the payouts again before they are copied: amounts and card numbers may have been corrected, and the bank pays what is copied. */
async function mayCopy(): Promise<boolean> {
  const isSame = await withViewLocked('payouts', isCurrent)
  if (isSame) return true
  if (isSame === null) {
    await rnSay('Nothing was copied', 'The payouts could not be checked, and may have changed.')
    return false
  }
  await load(askedWeek)
  await rnSay(
    'Nothing was copied',
    'Somebody has changed or copied the payouts since you opened them. Check them, then copy again.',
  )
  return false
}

/** Reads the table that the button names, or only the button's own row if it is inside that table. */
async function readRows(button: HTMLElement): Promise<TableRows | null> {
  if (!(await mayCopy())) return null
  // The table's text is taken before the copy is recorded in the database, because the table may be redrawn in the meantime.
  const table = $<HTMLTableElement>(button.dataset.copy!)
  const read = rowsToCopy(table, table.contains(button) ? button.closest('tr') : null)
  const why = button.dataset.copy === 'payTable' && (await noteCopy())
  if (!why) return read
  await load(askedWeek)
  await rnSay('Nothing was copied', `Could not record what you copy: ${why}`)
  return null
}

async function copyTable(button: HTMLElement): Promise<void> {
  const reading = readRows(button)
  // How the rows were copied: as a table, or as plain text; null if the clipboard was blocked.
  const way = await toClipboard(reading.then(read => read && read.rows)).catch(() => null)
  const read = await reading
  if (!read) return
  if (!way) return rnSay('The clipboard was blocked', 'Select the table and copy it.')
  /** Adds how many rows were left out for want of a card number. */
  const withHeld = (words: string) => (read.heldBack ? `${words} — ${read.heldBack} held back` : words)
  // With another last digit, the money would go to somebody else's card. So this has to be dismissed, while the button says its words only briefly.
  if (way === 'plain' && read.rows.flat().some(({ text, isText }) => isText && text))
    await rnSay(
      withHeld('Copied as plain text'),
      'Format Account # as text before pasting. Otherwise, the last digit of card numbers becomes 0.',
    )
  else showOnButton(button, withHeld('Copied'))
}

export const wireCopies = (): void =>
  $('payouts').addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLElement>('[data-copy]')
    if (button) void copyTable(button)
  })
