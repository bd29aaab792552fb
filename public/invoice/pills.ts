// Draws a document's status as a colored label: gold for drafts and deliveries, green for what is submitted or signed, red for what is void.
import { signedMark } from '../page/index.ts'
import { html, type Markup } from '../theme/index.ts'

/** The color and the tooltip of a document's label, by the document's status. */
const pills: Record<string, [tone: string, title?: string]> = {
  draft: ['gold', 'Being built — Submit commits it'],
  ordered: ['gold', 'Committed to the warehouse to be pulled — the van never moves'],
  issued: ['good', 'Submitted — committed and handed over; sign it to settle it'],
  signed: ['good'],
  void: ['bad'],
}

export function docStatusPill(doc: Parameters<typeof signedMark>[0]): Markup {
  const word = Object.hasOwn(pills, doc.status) ? doc.status : 'draft'
  const [tone, title] = pills[word]!
  return html`<span class="pill ${tone}"${title && html` title="${title}"`}>${word}</span>${signedMark(doc)}`
}
