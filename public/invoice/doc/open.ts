// One document on screen.
import { acting as actingIn, client, tell, type Tone } from '../../page/index.ts'
import { rnPaperPayments } from '../../paper/index.ts'
import { rnParam, rnPushView } from '../../session/index.ts'
import type { Markup } from '../../theme/index.ts'
import { load } from '../list/read.ts'
import { changed, page, show, type Doc } from '../state.ts'

let asked = 0
/** The latest of them that has its answer. */
let answered = 0

/** Shows the list as it was last drawn. A document that is still being read no longer comes up. */
export function closeDoc(): void {
  asked++
  page.SHOWING = null
  show('list')
}

export type Said = [words: Markup | string, tone?: Tone]

/** What an act came to, where the person looks by then: the document may be gone. */
export const say = (...said: Said): void => tell(page.SHOWING ? 'docMsg' : 'listSub', ...said)

/** The document on screen could not be read anew. */
let isStale = false

/** Answers whether it is drawn as it is on file. */
async function read(id: string): Promise<boolean> {
  const mine = ++asked
  const [doc, lines] = await Promise.all([
    client.from('rn_invoices').select('*').eq('id', id).maybeSingle(),
    client.from('rn_invoice_lines').select('*').eq('invoice_id', id).order('sort'),
  ])
  if (doc.data) await rnPaperPayments(client, [doc.data]).catch(() => {})
  if (mine !== asked) return false
  answered = mine
  const error = doc.error ?? lines.error
  isStale = !!error && page.SHOWING?.id === id
  if (isStale) return false
  if (error || !doc.data) {
    closeDoc()
    if (error) say(`Could not open the document: ${error.message}`)
    return false
  }
  Object.assign(page, { SHOWING: doc.data, LINES: lines.data })
  if (id === page.ARRIVED_I) page.ARRIVED_VISIT_ID ??= doc.data.visit_id
  await changed('doc')
  return mine === asked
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
