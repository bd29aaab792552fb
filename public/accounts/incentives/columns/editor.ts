// The small form under a column's heading: its name and rate, or what a token is worth.
import { saveRows, sayValueNow } from '../../../data/index.ts'
import { boxOf, client, isFocusLost, numberIn, onSubmit, refusal, tell, typedIn } from '../../../page/index.ts'
import { money, toCents } from '../../../session/index.ts'
import { $, assign, html, scrollAround } from '../../../theme/index.ts'
import { page } from '../../state.ts'
import { headingOf } from '../headings.ts'
import { spiff, type Column, type Counted } from '../state.ts'
import { addColumn, askToDelete, colRefusal, columnWith, rebuildGrid, replaceColumns } from './columns.ts'
import { saveToken, worthOf } from './tokens.ts'

/** The column that the form is open for. */
let target: string | undefined
/** The edited column's name and rate when the form was opened. */
let opened: Partial<Column> = {}

const isToken = ({ kind, colour }: Column) => kind === 'token' && !!colour

const popover = () => $('spiffPop')
const headOf = (id: string | undefined) => $('spiffBody').querySelector<HTMLElement>(`th[data-column="${id}"]`)

/** Closes the form. The focus goes back to the heading, which may have been redrawn. */
function close(): void {
  const heading = headOf(target)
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

function remarkOn(column: Column) {
  const ask = spiff.TOKEN_REQ.get(column.colour ?? '')
  const paid = money(column.rate)
  if (ask)
    return html`<span class="gold">${money(ask.new_value)} is waiting for approval — ${paid} is paid until then. Type ${paid} to withdraw the ask.</span>`
  return page.TOKEN_HOLD
    ? 'A change is sent to the distributor for approval; the grid pays today’s value until then.'
    : 'Your change is in force at this account at once.'
}

function open(id: string | undefined): void {
  const column = columnWith(id)
  const heading = headOf(id)
  if (!column || !heading || (column.locked && !isToken(column))) return
  target = id
  const token = isToken(column)
  const rate = token ? worthOf(column) : Number(column.rate)
  opened = { label: column.label, rate }
  const name = headingOf(column)
  $('spopTitle').textContent = name || 'New column'
  $('spopNameLine').hidden = $('spopDel').hidden = token
  assign(boxOf('spopName'), { value: column.label ?? '', placeholder: name, disabled: token })
  $('spopRateWord').textContent = token ? 'Value per token' : 'Rate'
  boxOf('spopRate').value = rate.toFixed(2)
  tell('spopMsg', token ? remarkOn(column) : '', 'busy')
  heading.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  popover().showPopover()
  placeBelow(heading)
  const first = boxOf(token ? 'spopRate' : 'spopName')
  first.focus({ preventScroll: true })
  first.select()
}

async function save(): Promise<void> {
  const column = columnWith(target)
  if (!column) return close()
  const { id, account_id, staff_group } = column
  const isOpen = () => spiff.FOR === account_id && target === id
  if (isToken(column)) {
    const why = await saveToken(column, numberIn(typedIn('spopRate')), opened.rate!)
    if (!isOpen()) return
    return why === null ? close() : tell('spopMsg', why)
  }
  const rate = toCents(numberIn(typedIn('spopRate')) ?? Number(column.rate))
  const row = { key: { id }, now: { label: typedIn('spopName') || null, rate }, known: opened }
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
  if (why === null) close()
  else tell('spopMsg', colRefusal(why, staff_group as Counted, rate))
}

async function press({ target: at }: MouseEvent): Promise<void> {
  const pressed = (at as Element).closest<HTMLButtonElement>('[data-act]')
  switch (pressed?.dataset.act) {
    case 'column':
      return open(pressed.closest<HTMLElement>('[data-column]')?.dataset.column)
    case 'rebuild':
      return rebuildGrid()
    case 'addColumn': {
      const group = pressed.closest<HTMLElement>('[data-group]')!.dataset.group as Counted
      // Notes where the focus is. Some tablets leave it in the box that was typed in last, although somebody has pressed a button since.
      const before = document.activeElement
      pressed.disabled = true
      const id = await addColumn(group)
      // On a slow line somebody may be typing elsewhere by now. The form would take their keys, or replace the one that they have opened.
      const isFree = !target && (isFocusLost() || document.activeElement === before)
      pressed.disabled = false
      return id && isFree ? open(id) : undefined
    }
    default:
  }
}

export function wireColumns(): void {
  $('spiffBody').addEventListener('click', event => void press(event))
  onSubmit('spiffPop', save)
  $('spopDel').addEventListener('click', () => {
    const column = columnWith(target)
    close()
    if (column) askToDelete(column)
  })
  addEventListener('popstate', () => popover().hidePopover())
  // The form stays at its heading when a tablet is turned.
  addEventListener('resize', () => {
    const heading = target && headOf(target)
    if (heading) placeBelow(heading)
  })
  popover().addEventListener('toggle', ({ newState }) => {
    if (newState === 'closed') target = undefined
  })
}
