// Finished loads and deliveries are folded away under headings, in the table of loads as in that of deliveries.
import { foldHead, wireFolds } from '../page/index.ts'
import { html, type Markup } from '../theme/index.ts'
import type { Tiered } from './tiers.ts'

/** The keys of the headings that are open, in the table of loads and in that of deliveries. */
const OPENGRP = new Set<string>()

/**
 * The rows of a table under their headings. `draw` has to put `foldAttributes` into each row's tag: that links the row to its heading, and hides it
 * while the heading is shut.
 */
export const foldedRows = <T>(
  folds: Tiered<T>[],
  columns: number,
  draw: (row: T, foldAttributes: Markup) => Markup,
): Markup[] =>
  folds.map(({ key, label, rows }) => {
    const isOpen = OPENGRP.has(key)
    const foldAttributes = html` data-in="${key}"${!isOpen && html` hidden`}`
    return html`${foldHead({ key, label, note: String(rows.length), columns }, isOpen)}${rows.map(row => draw(row, foldAttributes))}`
  })

/** Lets the headings of a table show and hide their rows. */
export const wireGroups = (body: HTMLElement): void =>
  wireFolds(body, OPENGRP, (key, isOpen) => {
    for (const row of body.querySelectorAll<HTMLElement>(`[data-in="${key}"]`)) row.hidden = !isOpen
  })
