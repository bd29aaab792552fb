// Marks on the boxes of a shelf line: the store's own manager has changed the figure, a change of the incentive waits for approval, or the
// territory's other accounts pay another incentive.
import { usDayAt } from '../../session/index.ts'
import { page } from '../state.ts'
import { INC_KEYS, incMoney, shelf, type Line } from './lines.ts'

/** How a box is marked: by its CSS class, and by a tooltip that says why. */
interface Mark {
  cls: 'pending' | 'shopedit' | 'odd'
  title: string
}

/** Who at the store has changed a figure, when, and what it was before. */
interface ShopEdit {
  name?: string | null
  at?: string | null
  from?: number | string | null
}

/** What the store's own manager has changed on the line, by column. */
const editsOf = (line: Line) => (line.shop_edits ?? null) as Record<string, ShopEdit> | null

function pendingMark(line: Line, key: string): Mark | null {
  const request = shelf.SPIFF_PENDING?.get(line.id ?? '')
  const shareIndex = INC_KEYS.indexOf(key as (typeof INC_KEYS)[number])
  if (!request || shareIndex < 0 || request.old[shareIndex] === request.new[shareIndex]) return null
  const inForce = (shelf.SHELF_LIVE.get(line.id ?? '') ?? request.old)[shareIndex]
  const title = page.SPIFF_HOLD
    ? `Waiting for approval — invoicing still uses ${incMoney(inForce)} until it is approved`
    : `A change to ${incMoney(request.new[shareIndex])} is waiting for approval on the Requests card`
  return { cls: 'pending', title }
}

/** The mark of a line's box, or null. `key`: the column that the box is for. */
export function markOf(line: Line, key: string): Mark | null {
  const edit = editsOf(line)?.[key]
  if (edit) {
    const title = `Changed by ${edit.name || 'the account'} on ${usDayAt(edit.at)} — was ${edit.from ?? 'blank'}. Typing here takes it back.`
    return { cls: 'shopedit', title }
  }
  const oddWords =
    (key === 'advisor_incentive' || key === 'tech_incentive') && shelf.OUTLIERS.get(line.part_no.trim().toUpperCase())
  return pendingMark(line, key) ?? (oddWords ? { cls: 'odd', title: oddWords } : null)
}

/** Removes the mark of the store's manager from a figure that the rep has typed over. Returns whether there was one. */
export function removeShopMark(line: Line, key: string): boolean {
  const edits = editsOf(line)
  if (!edits?.[key]) return false
  const { [key]: removedMark, ...left } = edits
  line.shop_edits = Object.keys(left).length ? (left as Line['shop_edits']) : null
  return !!removedMark
}
