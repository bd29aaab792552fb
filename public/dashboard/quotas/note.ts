// The one card that stands where there are no numbers.
import { $, draw, html, type Markup } from '../../theme/index.ts'

/** Without words the numbers have their place back. */
export function note(words: Markup | null): void {
  $('quotaNote').hidden = !words
  $('quotaTiles').hidden = !!words
  if (!words) return
  draw($('quotaNote'), words)
  for (const part of ['quotaTiles', 'numbers']) draw($(part), html``)
  $('weeks').hidden = true
}
