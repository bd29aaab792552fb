// One document on screen.
import { rnKeepSigners, rnReadPaper, type PaperView } from '../../data/index.ts'
import { acting as actingIn, client, early, tell, type Tone } from '../../page/index.ts'
import { paidWith } from '../../paper/index.ts'
import { rnParam, rnPayMethodOf, rnPushView } from '../../session/index.ts'
import { assign, type Markup, parsed, tab } from '../../theme/index.ts'
import { load } from '../list/read.ts'
import { changed, page, show, type Doc } from '../state.ts'

let asked = 0
/** The latest of them that has its answer. */
let answered = 0

/** Shows the list as it was last drawn. A document that is still being read no longer comes up. */
export function closeDoc(): void {
  asked++
  page.SHOWING = page.PAPER = null
  show('list')
}

export type Said = [words: Markup | string, tone?: Tone]

/** What an act came to, where the person looks by then: the document may be gone. */
export const say = (...said: Said): void => tell(page.SHOWING ? 'docMsg' : 'listSub', ...said)

/** The document on screen could not be read anew. */
let isStale = false

export const paperRead = early((id: string) => rnReadPaper(client, id))

async function lay(paper: PaperView): Promise<void> {
  const { doc, lines, payments, store, signers } = paper
  const SHOWING = { ...doc, ...paidWith(doc, rnPayMethodOf(store), payments) }
  assign(page, { PAPER: paper, SHOWING, LINES: lines })
  if (doc.id === page.ARRIVED_I) page.ARRIVED_VISIT_ID ??= doc.visit_id
  rnKeepSigners(doc.account_id, signers)
  await changed('doc')
}

/** Answers whether it is drawn as it is on file. */
async function read(id: string): Promise<boolean> {
  const mine = ++asked
  const { paper, error } = await paperRead(id)
  if (mine !== asked) return false
  answered = mine
  isStale = !!error && page.SHOWING?.id === id
  if (isStale) return false
  if (!paper) {
    closeDoc()
    if (error) say(`Could not open the document: ${error.message}`)
    return false
  }
  // What was handed over by the page before is drawn already, and somebody may be at it.
  const isDrawn = handed === JSON.stringify(paper) && page.SHOWING?.id === id
  handed = ''
  if (!isDrawn) await lay(paper)
  return mine === asked
}

/** The paper that the page before has handed over, as it is drawn. */
let handed = ''

/** Draws the paper that a call was just left for, without asking anybody. */
export async function drawHanded(id: string): Promise<void> {
  const left = parsed<{ at: number; paper: PaperView | null }>(tab.read('rn.paper'))
  tab.remove('rn.paper')
  if (!left?.paper || left.paper.doc.id !== id || Date.now() - left.at > 60_000) return
  handed = JSON.stringify(left.paper)
  await lay(left.paper)
  show('doc')
}

/** What an act has answered: the document as it is by now, or the list where it is gone. */
export async function showPaper(paper: PaperView | null | undefined): Promise<void> {
  answered = ++asked
  isStale = false
  const listed = load()
  if (paper) return lay(paper)
  closeDoc()
  // The list draws over what is said there.
  await listed
}

async function open(id: string): Promise<void> {
  if (!(await read(id))) return
  tell('docMsg', '')
  show('doc')
}

export const acting = <T>(work: () => Promise<T>): Promise<T> => actingIn('v-doc', work)

/**
 * Shows a document as it is on file, and comes back once it is drawn. One that is gone leaves the list on screen; the one that shows stays
 * where it cannot be read anew. The message line is empty afterwards, so an act says what it did only then.
 */
export async function openDoc(id: string, fromHistory = false): Promise<void> {
  // The address that the page came with also knows the way back.
  if (!fromHistory && rnParam('i') !== id) rnPushView({ t: page.TERR?.id, i: id })
  if (page.SHOWING?.id === id) await open(id)
  else await acting(() => open(id))
}

/** After an act: the list, and the document if it still shows, as they are by now. */
export const again = ({ id }: Pick<Doc, 'id'>) => Promise.all([load(), page.SHOWING?.id === id && openDoc(id)])

/** Whatever names a document opens it. A row or link pressed for a tab of its own is the browser's to open. */
export function wireOpen(): void {
  document.addEventListener('click', event => {
    const id = (event.target as Element).closest<HTMLElement>('[data-doc]')?.dataset.doc
    if (!id || event.ctrlKey || event.metaKey || event.shiftKey) return
    event.preventDefault()
    if (id !== page.SHOWING?.id) void openDoc(id)
  })
  addEventListener('rn-data-again', () => {
    // Another document that is on its way comes first.
    if (isStale && page.SHOWING && answered === asked) void read(page.SHOWING.id)
  })
  addEventListener('popstate', () => {
    const id = rnParam('i')
    if (id) void openDoc(id, true)
    else closeDoc()
  })
}
