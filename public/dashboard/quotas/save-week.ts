// Saves a week's figure as soon as its box is left.
import type { Insert } from '../../data/index.ts'
import { client, grid, guard, tell } from '../../page/index.ts'
import { money, usDate } from '../../session/index.ts'
import { $, rnConfirm } from '../../theme/index.ts'
import { page } from '../state.ts'
import type { Kind, StoredWeek } from './figure.ts'
import { boxKey, quotas } from './state.ts'
import { drawFigures } from './territory.ts'
import { shownIn } from './weeks.ts'

/** Saves under way, by week: its two figures are one row, whose answers must come in order. */
const turns = new Map<string, Promise<void>>()

const placeOf = (box: HTMLInputElement) => ({ week: box.dataset.week!, kind: box.dataset.kind as Kind })

/** Null for a blank box, and not a number for what is none: a lone sign empties nothing. */
function figureIn({ value, validity }: HTMLInputElement): number | null {
  if (validity.badInput) return NaN
  const text = value.replace(/[$,\s]/g, '')
  return text === '' ? null : Number(text)
}

/** Only the figure that was typed is written: the other one may never have been read, or be on its way. */
function write(week: string, kind: Kind, value: number | null) {
  const row: Insert<'rn_sales_weeks'> = {
    distributor_id: page.ME!.distributor_id!,
    territory_id: page.TERR!.id,
    week_ending: week,
    [kind]: value,
    source: 'typed',
  }
  return client.from('rn_sales_weeks').upsert(row, { onConflict: 'territory_id,week_ending' }).select().single()
}

/** A week that has neither figure is none, to the database as well. */
function hold(row: StoredWeek): void {
  if (row.sales === null && row.oem_sales === null) quotas.stored.delete(row.week_ending)
  else quotas.stored.set(row.week_ending, row)
}

function savedWords(kind: Kind, week: string, value: number | null): string {
  const oem = kind === 'oem_sales' ? ' OEM' : ''
  return value === null
    ? `Week ending ${usDate(week)}:${oem} figure cleared — it follows the app again.`
    : `Saved ${money(value)}${oem} for the week ending ${usDate(week)}.`
}

const mayBeNegative = (value: number, week: string) =>
  rnConfirm(
    `${money(value)} for the week ending ${usDate(week)} is negative. Keep it? (A week of net credits can be.)`,
    { costs: true },
  )

async function save(box: HTMLInputElement, text: string): Promise<void> {
  const { week, kind } = placeOf(box)
  const key = boxKey(week, kind)
  // Typed anew meanwhile: that comes next.
  if (quotas.typed.get(key) !== text) return
  const settle = () => {
    if (quotas.typed.get(key) === text) quotas.typed.delete(key)
    if (box.value === text) box.value = shownIn(week, kind)
  }
  const value = figureIn(box)
  const isNew = !Number.isNaN(value) && value !== (quotas.stored.get(week)?.[kind] ?? null)
  if (!isNew || (value !== null && value < 0 && !(await mayBeNegative(value, week)))) return settle()
  const { data, error } = await write(week, kind, value)
  if (error) return tell('wkMsg', `Could not save the week ending ${usDate(week)}: ${error.message}`)
  hold(data)
  settle()
  drawFigures()
  tell('wkMsg', savedWords(kind, week, data[kind]), 'ok')
}

function leave(box: HTMLInputElement): void {
  const { week, kind } = placeOf(box)
  const text = box.value
  quotas.typed.set(boxKey(week, kind), text)
  const turn = (turns.get(week) ?? Promise.resolve())
    .then(() => save(box, text))
    .finally(() => {
      if (turns.get(week) === turn) turns.delete(week)
    })
  turns.set(week, turn)
}

/** Whoever goes on right after typing waits for the save, and is asked only where it failed. */
async function mayGo(): Promise<boolean> {
  await Promise.all(turns.values())
  return (
    !quotas.typed.size ||
    rnConfirm('Leave without saving what you typed?\n\nSome weeks could not be saved. They are kept nowhere else.', {
      ok: 'Leave without saving',
      cancel: 'Stay',
      danger: true,
    })
  )
}

export function wireSaving(): void {
  const rows = $('weekRows')
  grid(rows, { left: leave })
  // What could not be saved is tried again when its box is left again.
  rows.addEventListener('focusout', ({ target }) => {
    const { week, kind } = placeOf(target as HTMLInputElement)
    if (week && quotas.typed.has(boxKey(week, kind)) && !turns.has(week)) leave(target as HTMLInputElement)
  })
  guard({ isDirty: () => quotas.typed.size > 0, ask: mayGo })
}
