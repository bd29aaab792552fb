// The list of what was deleted, and of what went wrong. It is kept until the page is left.
import { $, element, html } from '../theme/index.ts'

/** Adds a line. It begins with ✓ for what was done, and with ✗ for what went wrong. */
export function log(words: string): void {
  const [sign = ''] = /^[✓✗]/.exec(words) ?? []
  const line = sign === '✓' ? html`<span class="ok">✓</span>${words.slice(1)}` : html`${words}`
  $('log').hidden = false
  $('log').append(element(html`<div class="${sign === '✗' && 'bad'}">${line}</div>`))
  $('log').scrollTop = $('log').scrollHeight
}
