// The list of what was done and what went wrong, until the page is left.
import { $, element, html } from '../theme/index.ts'

export function log(words: string): void {
  const [sign = ''] = /^[✓✗]/.exec(words) ?? []
  const line = sign === '✓' ? html`<span class="ok">✓</span>${words.slice(1)}` : html`${words}`
  $('log').hidden = false
  $('log').append(element(html`<div class="${sign === '✗' && 'bad'}">${line}</div>`))
  $('log').scrollTop = $('log').scrollHeight
}
