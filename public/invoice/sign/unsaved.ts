// A signature that isn't saved yet comes back with its document when the browser has dropped the page and loads it again. A rep in a dead spot looks at
// a map, for instance, while the signature waits for the signal.
import { afterPress, keepUnsaved, signatureKeptWords } from '../../page/index.ts'
import { rnParam } from '../../session/index.ts'
import { $, isCovered } from '../../theme/index.ts'
import { sayGone } from '../doc/gone.ts'
import { openDoc, say } from '../doc/open.ts'
import { page, whenChanged } from '../state.ts'
import { putSignatureBack, unsavedSignature } from './window.ts'

/** The document on screen, or the one that the address names if it can't be read. Null while the list shows. */
const documentId = () => page.SHOWING?.id ?? rnParam('i')

/** Each document has a key of its own. A signature that still waits for its document is kept while the rep signs others. */
const unsaved = keepUnsaved(() => (page.ME?.id ? `${page.ME.id} ${documentId() ?? 'list'}` : null), unsavedSignature)

function putBack(): void {
  const before = unsaved.take()
  if (before) void putSignatureBack(before)
}

/** Where a signature is kept and its document doesn't show: says that it comes back, or that the document is gone. */
export function sayKept(): void {
  const before = page.SHOWING ? null : unsaved.peek()
  if (!before) return
  if (page.DOC_UNREAD) return say(`Could not open the document: ${page.DOC_UNREAD}. ${signatureKeptWords}`)
  unsaved.take()
  void sayGone(before.signing.paper.doc, 'signed')
}

/** Opens the document of a kept signature again, if it could not be read before. */
function openAgain(): void {
  // The rep isn't led away from the search or a dialog. After the search, this runs again; else the signature comes back when its document is opened.
  if (isCovered() || $('q').matches(':focus')) return
  if (page.DOC_UNREAD && !page.SHOWING && unsaved.peek()) void openDoc(documentId()!).then(sayKept)
}

export function wireUnsaved(): void {
  whenChanged(['doc'], putBack)
  addEventListener('rn-data-again', openAgain)
  $('q').addEventListener('blur', () => afterPress($('q'), openAgain))
}
