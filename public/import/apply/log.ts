// The log of an import, with its progress bar.
import { batches } from '../../data/index.ts'
import { $, element, html, type Markup } from '../../theme/index.ts'

type Tone = 'ok' | 'warn' | 'bad'

export function say(line: Markup | string, cls?: Tone): void {
  const log = $('log')
  log.append(element(html`<div${cls && html` class="${cls}"`}>${line}</div>`))
  log.scrollTop = log.scrollHeight
}

/** Shows how far the import is, in percent. */
export function prog(pct: number): void {
  $('progress').hidden = false
  $<HTMLProgressElement>('progress').value = pct
}

export function clearLog(): void {
  $('log').replaceChildren()
  $('log').hidden = $('progress').hidden = true
  $('notYet').hidden = false
}

export function openLog(): void {
  clearLog()
  $('notYet').hidden = true
  $('log').hidden = false
  prog(0)
  $('log').scrollIntoView({ block: 'nearest' })
}

export const bold = (value: string | number): Markup => html`<b>${value}</b>`

/** Sends rows in batches, and moves the progress bar after each batch. */
export async function inBatches<T>(
  rows: T[],
  size: number,
  [from, to]: [number, number],
  send: (batch: T[]) => Promise<void>,
): Promise<void> {
  let done = 0
  for (const batch of batches(rows, size)) {
    await send(batch)
    done += batch.length
    say(`  ${done} / ${rows.length}`)
    prog(from + ((to - from) * done) / rows.length)
  }
}
