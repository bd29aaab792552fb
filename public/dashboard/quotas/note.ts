// The card that takes the place of the quota tracker's numbers when there are none.
import { $, draw, html, type Markup } from '../../theme/index.ts'

/** Shows a card with these words in place of the tracker's numbers. Null shows the numbers again. */
export function note(words: Markup | null): void {
  $('quotaNote').hidden = !words
  $('quotaTiles').hidden = !!words
  if (!words) return
  draw($('quotaNote'), words)
  for (const part of ['quotaTiles', 'numbers']) draw($(part), html``)
  $('weeks').hidden = true
}
