// Submit, the one step that commits: a draft leaves the van in an update of its own, then the handover is recorded.
import { isInked } from '../../session/index.ts'
import { client, handOver, sameTime, standing } from '../../page/index.ts'
import { CHANGED } from '../doc/clear.ts'
import { page, type Doc, type Line } from '../state.ts'
import { confirmSubmit } from './check.ts'
import { isWriteoff } from './store.ts'
import { checkVan, type VanCheck } from './van.ts'

/** Why a document was not submitted, empty when somebody went back. `moved`: it no longer stands as it was shown. */
export interface HeldBack {
  why: string
  moved?: boolean
}

const changedUnderYou: HeldBack = { why: CHANGED, moved: true }

const table = () => client.from('rn_invoices')

/** Null when the document is signed and on file. */
export async function issueDoc(doc: Doc, lines: Line[]): Promise<HeldBack | null> {
  if (!isInked(doc)) return { why: 'Capture the signature first — Submit is the last step.' }
  const { refusal: short, question = '' } = await askVan(doc, lines)
  if (short) return { why: short }
  const writeoff = await isWriteoff(doc.account_id)
  if (writeoff || question) {
    const note = await confirmSubmit(doc, lines, question, writeoff)
    if (note === null) return { why: '' }
    const unsaved = writeoff && note !== (doc.notes ?? '') && (await saveNote(doc, note))
    if (unsaved) return { why: unsaved }
  }
  return (await issue(doc)) ?? record(doc)
}

/** What is missing may be what this very document took: in another tab, or by a press whose answer was lost. */
async function askVan(doc: Doc, lines: Line[]): Promise<VanCheck> {
  const check = await checkVan(doc, lines)
  const now = check.refusal || check.question ? await standing(doc.id) : null
  return now && now.status !== 'draft' ? {} : check
}

/** Before the status moves: a note that is refused stays in the rep's hands, and nothing is committed. */
async function saveNote(doc: Doc, note: string): Promise<string | null> {
  const notes = note || null
  const { data, error } = await table().update({ notes }).eq('id', doc.id).select('id')
  if (!data?.length)
    return `The note was not saved, so nothing was submitted${error ? `: ${error.message}` : '.'} Try Submit again.`
  doc.notes = notes
  return null
}

async function issue(doc: Doc): Promise<HeldBack | null> {
  if (doc.status !== 'draft') return null
  // The time of the ink stands for the ink that was seen.
  const { data, error, status } = await table()
    .update({ status: 'issued' })
    .eq('id', doc.id)
    .eq('status', 'draft')
    .eq('signed_at', doc.signed_at!)
    .select('id')
  const refused: HeldBack = { why: `Could not submit: ${error?.message}` }
  if (error && status) return refused
  if (!data?.length) {
    // An answer was lost, or the browser sent the request twice: the first one may have gone through.
    const now = await standing(doc.id)
    if (now?.status !== 'issued' || !sameTime(now.signed_at, doc.signed_at)) {
      if (error && (!now || now.status === 'draft')) return refused
      return now?.status === 'draft'
        ? changedUnderYou
        : { why: 'This document is no longer a draft — reloading it.', moved: true }
    }
  }
  doc.status = 'issued'
  return null
}

async function record(doc: Doc): Promise<HeldBack | null> {
  const held = await handOver(doc, page.ME!.id!)
  if (!held) return null
  return held.why
    ? { why: `${doc.status === 'issued' ? 'Submitted. ' : ''}Marking it signed failed: ${held.why}`, moved: true }
    : changedUnderYou
}
