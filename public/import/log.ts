// The running account of an import.
import { $, element, html, type Markup } from '../theme/index.ts'

type Tone = 'ok' | 'warn' | 'bad'

export function say(line: Markup | string, cls?: Tone): void {
  const log = $('log')
  log.append(element(html`<div${cls && html` class="${cls}"`}>${line}</div>`))
  log.scrollTop = log.scrollHeight
}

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
