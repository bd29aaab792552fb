// The small form under a column's heading: its name and rate, or what a token is worth.
import { saveRows, sayValueNow } from '../../../data/index.ts'
import { boxOf, client, isFocusLost, onSubmit, refusal, tell, typedIn, whyUnreadIn } from '../../../page/index.ts'
import { money, numberIn, toCents } from '../../../session/index.ts'
import { $, assign, html, scrollAround } from '../../../theme/index.ts'
import { page } from '../../state.ts'
import { hasTypedHeading, headingOf } from '../headings.ts'
import { bandName } from '../propose.ts'
import { spiff, type Column, type CountedGroup } from '../state.ts'
import { addColumn, askToDeleteColumn, colRefusal, columnWith, rebuildGrid, replaceColumns } from './columns.ts'
import { requestedOrPresentValue, saveToken } from './tokens.ts'

/** The id of the column that somebody is editing, in the form below its heading. */
let editedColumnId: string | undefined
/** The edited column's name and rate when the form was opened. */
let valuesWhenOpened: Partial<Column> = {}

const isToken = ({ kind, colour }: Column) => kind === 'token' && !!colour

const popover = () => $('spiffPop')
const headingCellOf = (id: string | undefined) => $('spiffBody').querySelector<HTMLElement>(`th[data-column="${id}"]`)

/** Closes the column's form. The focus goes back to the heading, which may have been redrawn. */
function closeEditor(): void {
  const heading = headingCellOf(editedColumnId)
  popover().hidePopover()
  heading?.querySelector('button')?.focus({ preventScroll: true })
}

/** Places the form below the heading, after scrolling to make room for it. */
function placeBelow(heading: HTMLElement): void {
  scrollAround(heading, Math.max(0, heading.getBoundingClientRect().bottom + popover().offsetHeight + 14 - innerHeight))
  const { left, bottom } = heading.getBoundingClientRect()
  const top = Math.min(bottom + 6, innerHeight - popover().offsetHeight - 8)
  popover().style.left = `${Math.max(8, Math.min(left - 60, innerWidth - 226)) + scrollX}px`
  popover().style.top = `${top + scrollY}px`
}

/** The note in a token's form: the value that was requested, or what would become of a change. */
function tokenNote(column: Column) {
  const ask = spiff.TOKEN_REQ.get(column.colour ?? '')
  const paid = money(column.rate)
  if (ask)
    return html`<span class="gold">${money(ask.new_value)} is waiting for approval — ${paid} is paid until then. Type ${paid} to withdraw the ask.</span>`
  return page.TOKEN_HOLD
    ? 'A change is sent to the distributor for approval; the grid pays today’s value until then.'
    : 'Your change is in force at this account at once.'
}

function openEditor(id: string | undefined): void {
  const column = columnWith(id)
  const heading = headingCellOf(id)
  if (!column || !heading || (column.locked && !isToken(column))) return
  editedColumnId = id
  const isForToken = isToken(column)
  const rate = isForToken ? requestedOrPresentValue(column) : Number(column.rate)
  valuesWhenOpened = { label: column.label, rate }
  const name = headingOf(column)
  $('spopTitle').textContent = name || 'New column'
  $('spopNameLine').hidden = $('spopDel').hidden = isForToken
  assign(boxOf('spopName'), { value: column.label ?? '', placeholder: name, disabled: isForToken })
  $('spopRateWord').textContent = isForToken ? 'Value per token' : 'Rate'
  boxOf('spopRate').value = rate.toFixed(2)
  tell('spopMsg', isForToken ? tokenNote(column) : '', 'busy')
  heading.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  popover().showPopover()
  placeBelow(heading)
  const first = boxOf(isForToken ? 'spopRate' : 'spopName')
  first.focus({ preventScroll: true })
  first.select()
}

async function saveColumn(): Promise<void> {
  const column = columnWith(editedColumnId)
  if (!column) return closeEditor()
  const { id, account_id, staff_group, payout_type, product_id } = column
  /** Whether the form is still open for the column that is being saved. */
  const isOpen = () => spiff.FOR === account_id && editedColumnId === id
  if (isToken(column)) {
    const why = await saveToken(column, numberIn(typedIn('spopRate')), valuesWhenOpened.rate!)
    if (!isOpen()) return
    return why === null ? closeEditor() : tell('spopMsg', why)
  }
  const unread = whyUnreadIn('#spiffPop')
  if (unread) return tell('spopMsg', unread)
  const rate = toCents(numberIn(typedIn('spopRate')) ?? Number(column.rate))
  const name = typedIn('spopName') || null
  // A column for an amount got the amount as its heading when the grid was built. That heading follows the rate.
  const isAmount = !product_id && !!name && !hasTypedHeading({ ...column, label: name })
  const label = isAmount ? bandName(rate, payout_type) : name
  const row = { key: { id }, now: { label, rate }, known: valuesWhenOpened }
  const answer = await saveRows(
    client,
    'rn_account_spiff_columns',
    [row],
    (field, stands) => sayValueNow(field === 'rate' ? 'the rate' : 'the name', stands),
    'Press Done again to put yours in its place.',
  )
  const why = refusal(answer, 0)
  if (why === null && spiff.FOR === account_id) await replaceColumns(answer.data!)
  if (!isOpen()) return
  if (why === null) closeEditor()
  else tell('spopMsg', colRefusal(why, staff_group as CountedGroup, rate))
}

async function onPress({ target: at }: MouseEvent): Promise<void> {
  const pressed = (at as Element).closest<HTMLButtonElement>('[data-act]')
  switch (pressed?.dataset.act) {
    case 'column':
      return openEditor(pressed.closest<HTMLElement>('[data-column]')?.dataset.column)
    case 'rebuild':
      return rebuildGrid()
    case 'addColumn': {
      const group = pressed.closest<HTMLElement>('[data-group]')!.dataset.group as CountedGroup
      // Notes where the focus is. Some tablets leave it in the box that was typed in last, although somebody has pressed a button since.
      const before = document.activeElement
      pressed.disabled = true
      const id = await addColumn(group)
      // On a slow line somebody may be typing elsewhere by now. The new column's form would take their keys, or replace one that they have opened.
      const isFree = !editedColumnId && (isFocusLost() || document.activeElement === before)
      pressed.disabled = false
      return id && isFree ? openEditor(id) : undefined
    }
    default:
  }
}

export function wireColumns(): void {
  $('spiffBody').addEventListener('click', event => void onPress(event))
  onSubmit('spiffPop', saveColumn)
  $('spopDel').addEventListener('click', () => {
    const column = columnWith(editedColumnId)
    closeEditor()
    if (column) askToDeleteColumn(column)
  })
  addEventListener('popstate', () => popover().hidePopover())
  // A column's form stays below its heading when a tablet is turned.
  addEventListener('resize', () => {
    const heading = editedColumnId && headingCellOf(editedColumnId)
    if (heading) placeBelow(heading)
  })
  popover().addEventListener('toggle', ({ newState }) => {
    if (newState === 'closed') editedColumnId = undefined
  })
}
