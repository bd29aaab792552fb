// Shows one document, and reads it again after it has changed.
import { rnKeepSigners, rnReadPaper, type PaperView } from '../../data/index.ts'
import { client, early, tell, withViewLocked as actingIn, type Tone } from '../../page/index.ts'
import { paidWith } from '../../paper/index.ts'
import { rnParam, rnPayMethodOf, rnPushView, rnVoid } from '../../session/index.ts'
import { $, assign, type Markup, parsed, tab } from '../../theme/index.ts'
import { load } from '../list/read.ts'
import { changed, page, show, type Doc } from '../state.ts'

/** How often a document was asked for. Only the answer to the latest request is shown. */
let requestCount = 0
/** The number of the latest request for a document that was answered. `requestCount` counts these requests. */
let lastAnswered = 0

/** Shows the list as it was last drawn. A document that is still being read no longer comes up. */
export function closeDoc(): void {
  requestCount++
  page.SHOWING = page.PAPER = null
  show('list')
}

export type SayArguments = [words: Markup | string, tone?: Tone]

/** Says what a press on a button has done, where the rep is looking: at the document, or at the list if the document is gone. */
export const say = (...said: SayArguments): void => tell(page.SHOWING ? 'docMsg' : 'listSub', ...said)

/** Reads a document with all that the page shows beside it, such as the other documents of its call. */
export const paperRead = early((id: string) => rnReadPaper(client, id))

async function drawDoc(paper: PaperView): Promise<void> {
  const { doc, lines, payments, store, signers } = paper
  const SHOWING = { ...doc, ...paidWith(doc, rnPayMethodOf(store), payments) }
  assign(page, { PAPER: paper, SHOWING, LINES: lines })
  if (doc.id === page.ARRIVED_I) page.ARRIVED_VISIT_ID ??= doc.visit_id
  rnKeepSigners(doc.account_id, signers)
  // The message that the rep arrived with is about that call's documents, and untrue once they are void: it may say that the order was sent to the
  // warehouse.
  if (rnVoid(doc) || doc.visit_id !== page.ARRIVED_VISIT_ID) tell('arrive', '')
  await changed('doc')
}

/** Reads a document and draws it. Answers false if that failed, or if the rep has asked for something else since. */
async function readDoc(id: string): Promise<boolean> {
  /** The number of this request. `requestCount` is higher if the rep has asked for something else since. */
  const request = ++requestCount
  const { paper, error } = await paperRead(id)
  if (request !== requestCount) return false
  lastAnswered = request
  page.DOC_UNREAD = error?.message ?? ''
  // The document on screen stays if it can't be read again, although it may be out of date.
  if (error && page.SHOWING?.id === id) return false
  if (!paper) {
    closeDoc()
    if (error) say(`Could not open the document: ${error.message}`)
    return false
  }
  // The document may be drawn already, as the Visits page has handed it over. It isn't drawn again, because the rep may be using it.
  const isDrawn = handedPaper === JSON.stringify(paper) && page.SHOWING?.id === id
  handedPaper = ''
  if (!isDrawn) await drawDoc(paper)
  return request === requestCount
}

/** The document that the Visits page has handed over, as text. If the server's answer is the same, the document isn't drawn again. */
let handedPaper = ''

/** Draws the document that the Visits page has handed over, without waiting for an answer. */
export async function drawHanded(id: string): Promise<void> {
  /** What the Visits page has left for this page, and when: the document, with all that is shown beside it. */
  const left = parsed<{ at: number; paper: PaperView | null }>(tab.read('rn.paper'))
  tab.remove('rn.paper')
  if (!left?.paper || left.paper.doc.id !== id || Date.now() - left.at > 60_000) return
  handedPaper = JSON.stringify(left.paper)
  await drawDoc(left.paper)
  show('doc')
}

/** Shows the document that came with the answer to a change, such as a signature; or the list, if the document is gone. */
export async function showPaper(paper: PaperView | null | undefined): Promise<void> {
  lastAnswered = ++requestCount
  page.DOC_UNREAD = ''
  const listLoad = load()
  if (paper) return drawDoc(paper)
  closeDoc()
  // The caller's message has to come after this, because drawing the list clears it.
  await listLoad
}

async function readAndShow(id: string): Promise<void> {
  if (!(await readDoc(id))) return
  tell('docMsg', '')
  show('doc')
}

/** Locks the document on screen as long as `work` runs. */
export const withDocLocked = <T>(work: () => Promise<T>): Promise<T> => actingIn('v-doc', work)

/**
 * Whether the rep has left this document: for the list, or for another document, which may still be on its way. A question that names no document
 * would then seem to be about that one.
 */
export const isLeft = ({ id }: Pick<Doc, 'id'>): boolean => page.SHOWING?.id !== id || $('v-doc').inert

/**
 * Reads a document and shows it. Resolves once it is drawn. If the document is gone, the list shows. If the one on screen can't be read again, it
 * stays. The message line is cleared, so `say` has to be called afterwards.
 */
export async function openDoc(id: string, fromHistory = false): Promise<void> {
  // An address that names this document already isn't replaced, because it also says where the rep came from.
  if (!fromHistory && rnParam('i') !== id) rnPushView({ t: page.TERR?.id, i: id })
  if (page.SHOWING?.id === id) await readAndShow(id)
  else await withDocLocked(() => readAndShow(id))
}

/** Reads the list again after something has changed, and the document if it still shows. */
export const readAgain = ({ id }: Pick<Doc, 'id'>) => Promise.all([load(), page.SHOWING?.id === id && openDoc(id)])

/** A press on anything with `data-doc` opens that document. With Ctrl, Cmd or Shift, the browser opens it in a tab of its own. */
export function wireOpen(): void {
  document.addEventListener('click', event => {
    const id = (event.target as Element).closest<HTMLElement>('[data-doc]')?.dataset.doc
    if (!id || event.ctrlKey || event.metaKey || event.shiftKey) return
    event.preventDefault()
    if (id !== page.SHOWING?.id) void openDoc(id)
  })
  addEventListener('rn-data-again', () => {
    // A document that may be out of date isn't read again while another one is being opened.
    if (page.DOC_UNREAD && page.SHOWING && lastAnswered === requestCount) void readDoc(page.SHOWING.id)
  })
  addEventListener('popstate', () => {
    const id = rnParam('i')
    if (id) void openDoc(id, true)
    else closeDoc()
  })
}
