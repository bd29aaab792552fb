// Saves a week's figure as soon as its box is left.
import { saveRows, sayValueNow, TYPE_AGAIN, whyNot } from '../../data/index.ts'
import { client, guardUnsavedWork, isUnread, tell, whyNoNumber, wireGridKeys } from '../../page/index.ts'
import { money, numberIn, usDate } from '../../session/index.ts'
import { $, html, rnConfirm, rnLoading, type Markup } from '../../theme/index.ts'
import { warning } from '../figures.ts'
import { page } from '../state.ts'
import type { Kind, StoredWeek } from './figure.ts'
import { boxKey, keepStored, quotas } from './state.ts'
import { drawFigures } from './territory.ts'
import { shownIn, storedOf } from './weeks.ts'

/** The last save that is under way, by week. A week's two figures, sales and OEM sales, are in one row, so their saves run one after the other. */
const lastSaves = new Map<string, Promise<void>>()

/** The week and the figure that a box is for. */
const weekAndKind = (box: HTMLInputElement) => ({ week: box.dataset.week!, kind: box.dataset.kind as Kind })

/** Writes only the figure that was typed, sales or OEM sales. The week's other figure may never have been read, and has a save of its own. */
function write(week: string, kind: Kind, value: number | null) {
  const row = {
    // A stored week keeps its date, even if weeks end on another day now.
    key: { territory_id: page.TERR!.id, week_ending: quotas.stored.get(week)?.week_ending ?? week },
    now: { [kind]: value },
    known: { [kind]: storedOf(week, kind) },
    along: { source: 'typed' },
    rest: { distributor_id: page.ME!.distributor_id! },
  }
  return saveRows(client, 'rn_sales_weeks', [row], (_, stands) => sayValueNow('the figure', stands), TYPE_AGAIN)
}

function savedWords(kind: Kind, week: string, value: number | null): Markup {
  const oemWord = kind === 'oem_sales' ? ' OEM' : ''
  const words =
    value === null
      ? `Week ending ${usDate(week)}:${oemWord} figure cleared — it follows the app again.`
      : `Saved ${money(value)}${oemWord} for the week ending ${usDate(week)}.`
  // This message replaces the one about an earlier failure, so the weeks that are still not saved are named again.
  const failed = [...new Set([...quotas.typed.keys()].map(key => key.split(' ')[0]!))].filter(
    one => !lastSaves.has(one),
  )
  return html`${words}${failed.length > 0 && html` ${warning(`Not saved yet: ${failed.sort().map(usDate).join(', ')}.`)}`}`
}

const askKeepNegative = (value: number, week: string) =>
  rnConfirm(
    `${money(value)} for the week ending ${usDate(week)} is negative. Keep it? (A week of net credits can be.)`,
    { isCostly: true },
  )

/** Puts the stored figure back into the box, and selects it if the cursor is in the box. */
function restore(box: HTMLInputElement): void {
  const { week, kind } = weekAndKind(box)
  box.value = shownIn(week, kind)
  if (box === document.activeElement) box.select()
}

/** Saves a figure. `text` is what the box held when it was left. */
async function save(box: HTMLInputElement, text: string): Promise<void> {
  const { week, kind } = weekAndKind(box)
  const value = numberIn(text)
  const key = boxKey(week, kind)
  const isNewest = () => quotas.typed.get(key) === text
  // Somebody has typed in the box again since: the save of the new text comes next.
  if (!isNewest()) return
  const unread = whyNoNumber(`The figure for the week ending ${usDate(week)}`, text)
  if (unread) return tell('wkMsg', unread)
  const forgetTyped = () => {
    if (isNewest()) quotas.typed.delete(key)
  }
  /** Whether the new figure is below 0: somebody is asked about that first. */
  const isNegative = value !== null && value < 0 && value !== storedOf(week, kind)
  const isNotSent = isNegative && !(await askKeepNegative(value, week))
  /** `others`: the figure as somebody else has changed it in the meantime; then nothing was written. */
  const { data, error, others } = isNotSent ? { data: [], error: null } : await write(week, kind, value)
  if (others) {
    // Somebody else has changed the figure since it was read: the box now shows theirs.
    const stored = quotas.stored.get(week) ?? { week_ending: week, sales: null, oem_sales: null }
    keepStored({ ...stored, [kind]: others[0]!.stands ?? null } as StoredWeek)
    forgetTyped()
    if (box.value === text) restore(box)
    drawFigures()
  }
  if (error) {
    const name = `the week ending ${usDate(week)}`
    const next = `Press Enter in the box for ${name} again when you are back in signal.`
    return tell('wkMsg', whyNot(`Could not save ${name}`, error.message, next))
  }
  forgetTyped()
  /** The week's row as it is stored now; undefined if nothing was written. */
  const [saved] = data!
  if (!saved) {
    if (box.value === text) restore(box)
    return
  }
  quotas.saved.push(saved)
  keepStored(saved)
  drawFigures()
  tell('wkMsg', savedWords(kind, week, saved[kind]), 'ok')
}

/** Saves the figure in a box, after earlier saves of the same week. */
function onBoxLeft(box: HTMLInputElement): void {
  const { week, kind } = weekAndKind(box)
  const text = box.value
  quotas.typed.set(boxKey(week, kind), text)
  const thisSave = (lastSaves.get(week) ?? Promise.resolve())
    .then(() => save(box, text))
    .finally(() => {
      if (lastSaves.get(week) === thisSave) lastSaves.delete(week)
    })
  lastSaves.set(week, thisSave)
}

/** Whether the box in use holds a figure that is not saved. */
function isTyping(): boolean {
  const box = document.activeElement
  if (!(box instanceof HTMLInputElement) || !$('weekRows').contains(box)) return false
  const { week, kind } = weekAndKind(box)
  return isUnread(box) || numberIn(box.value) !== storedOf(week, kind)
}

/** Somebody who leaves right after typing waits for the save, and is asked only if it failed. */
async function mayGo(): Promise<boolean> {
  rnLoading(true)
  await Promise.all(lastSaves.values()).finally(() => rnLoading(false))
  return (
    !quotas.typed.size ||
    rnConfirm('Leave without saving what you typed?\n\nSome weeks could not be saved, and will be lost.', {
      ok: 'Leave without saving',
      cancel: 'Keep working',
      danger: true,
    })
  )
}

export function wireSaving(): void {
  const rows = $('weekRows')
  wireGridKeys(rows, { onBoxDone: onBoxLeft })
  // What could not be saved is tried again when its box is left again.
  rows.addEventListener('focusout', ({ target }) => {
    const { week, kind } = weekAndKind(target as HTMLInputElement)
    if (week && quotas.typed.has(boxKey(week, kind)) && !lastSaves.has(week)) onBoxLeft(target as HTMLInputElement)
  })
  guardUnsavedWork({ isDirty: () => quotas.typed.size > 0 || isTyping(), ask: mayGo })
}
