// What is done folds away under headings: by the day this week, then by the week, then by the month. Both tables of the page fold alike.
import { rnIsoOf, rnMidday, rnPayWeek, rnToday } from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'

interface Tier {
  key: string
  label: string
}
export interface Fold<T> extends Tier {
  rows: T[]
}

/** The headings that are open, in both tables. */
const OPENGRP = new Set<string>()

export const localDay = (instant: string | null | undefined): string | null => {
  const at = new Date(instant || NaN)
  return Number.isNaN(at.getTime()) ? null : rnIsoOf(at)
}

const words = (day: string, options: Intl.DateTimeFormatOptions) => rnMidday(day).toLocaleDateString('en-US', options)
const usual = { month: '2-digit', day: '2-digit', year: 'numeric' } as const
const daysSince = (day: string) => Math.round((rnMidday(rnToday()).getTime() - rnMidday(day).getTime()) / 86_400_000)

export function tierOf(day: string): Tier {
  const week = rnPayWeek(day)
  if (week === rnPayWeek()) return { key: `d:${day}`, label: words(day, { weekday: 'short', ...usual }) }
  if (daysSince(day) <= 35) return { key: `w:${week}`, label: `Week ending ${words(week, usual)}` }
  return { key: `m:${day.slice(0, 7)}`, label: words(day, { month: 'long', year: 'numeric' }) }
}

/** By the day that `dayOf` names, else by the one on the document; the newest first. */
export function grouped<T extends { doc_date: string }>(rows: T[], dayOf: (row: T) => string | null): Fold<T>[] {
  const dated = rows.map(row => ({ row, day: dayOf(row) ?? row.doc_date })).sort((a, b) => b.day.localeCompare(a.day))
  const folds = new Map<string, Fold<T>>()
  for (const { row, day } of dated) {
    const tier = tierOf(day)
    const fold = folds.get(tier.key) ?? { ...tier, rows: [] }
    folds.set(tier.key, fold)
    fold.rows.push(row)
  }
  return [...folds.values()]
}

const caret = (isOpen: boolean) => (isOpen ? '▾' : '▸')

function groupRow({ key, label, rows }: Fold<unknown>, columns: number): Markup {
  const isOpen = OPENGRP.has(key)
  return html`<tr class="group click" data-group="${key}"><td colspan="${columns}">
    <button type="button" aria-expanded="${String(isOpen)}"><span aria-hidden="true">${caret(isOpen)}</span> ${label}<span class="muted"> · ${rows.length}</span></button></td></tr>`
}

/** `draw` puts what it is given into the row's own tag: under a shut heading the row is there, and hidden. */
export const foldedRows = <T>(folds: Fold<T>[], columns: number, draw: (row: T, within: Markup) => Markup): Markup[] =>
  folds.map(fold => {
    const within = html` data-in="${fold.key}"${!OPENGRP.has(fold.key) && html` hidden`}`
    return html`${groupRow(fold, columns)}${fold.rows.map(row => draw(row, within))}`
  })

export function wireGroups(body: HTMLElement): void {
  body.addEventListener('click', ({ target }) => {
    const heading = (target as Element).closest<HTMLElement>('[data-group]')
    const key = heading?.dataset.group
    if (!key) return
    const isOpen = !OPENGRP.delete(key)
    if (isOpen) OPENGRP.add(key)
    const button = heading.querySelector('button')!
    button.ariaExpanded = String(isOpen)
    button.firstElementChild!.textContent = caret(isOpen)
    for (const row of body.querySelectorAll<HTMLElement>(`[data-in="${key}"]`)) row.hidden = !isOpen
  })
}
