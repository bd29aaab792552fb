// What the status bar says, and in which tone.
import type { OfflineDetail, OutboxSummary, SentDetail } from '../data/index.ts'

/** What the status bar says. `tone` gives it its color. */
export interface Remark {
  tone: 'good' | 'warn' | 'bad'
  text: string
}

/** How old something is, in words: “3 hours old”. */
export function rnAgeWords(ms: number): string {
  const minutes = Math.max(0, Math.round(ms / 60_000))
  if (minutes < 2) return 'just now'
  if (minutes < 60) return `${minutes} minutes old`
  const hours = Math.round(minutes / 60)
  if (hours < 24) return hours === 1 ? 'an hour old' : `${hours} hours old`
  const days = Math.round(hours / 24)
  return days === 1 ? 'a day old' : `${days} days old`
}

/** What happens next with held work, or what somebody has to do. */
function whatNext({ held, failed, asks, unsigned, open, isSignedOut }: OutboxSummary, isOffline: boolean): string {
  if (failed) return `${failed} would not send — open Visits to look.`
  if (asks) return `The date of ${asks === 1 ? 'a call' : `${asks} calls`} may be wrong — open Visits to correct it.`
  if (unsigned === held) return 'They wait here to be signed.'
  if (isSignedOut) return 'Sign in to send it.'
  if (open === held && !isOffline) return 'It sends by itself once you leave this call.'
  return 'It sends by itself when the signal returns.'
}

/** What is held, with its verb: "2 visits are". */
function heldWords({ held, docs }: OutboxSummary): string {
  if (docs) return docs === held ? 'Documents are' : 'Visits and documents are'
  return held === 1 ? '1 visit is' : `${held} visits are`
}

export function heldRemark(summary: OutboxSummary, isOffline: boolean): Remark {
  const { oldest, now, failed } = summary
  return {
    tone: failed ? 'bad' : 'warn',
    text: `${heldWords(summary)} saved on this device and not sent — oldest ${rnAgeWords(now - (oldest ?? now))}. ${whatNext(summary, isOffline)}`,
  }
}

export function offlineRemark({ served, at }: OfflineDetail, now = new Date()): Remark {
  if (!served) return { tone: 'bad', text: 'Offline — some of this screen could not load.' }
  const since = new Date(at ?? now)
  const day =
    since.toDateString() === now.toDateString()
      ? ''
      : `on ${since.toLocaleDateString('en-US', { weekday: 'long', month: '2-digit', day: '2-digit' })} `
  const when =
    at === null ? 'earlier' : `${day}at ${since.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })}`
  return { tone: 'warn', text: `Offline — showing what was loaded ${when}.` }
}

export const staleRemark: Remark = {
  tone: 'warn',
  text: 'The Fieldhand server is not answering — running from cached files.',
}

/** What became of held work that was being sent; null when nothing was sent or refused. */
export function sentRemark(sent: SentDetail, inWords: (sent: SentDetail) => string): Remark | null {
  if (sent.refused)
    return {
      tone: 'bad',
      text: `${sent.refused} held visit${sent.refused === 1 ? '' : 's'} would not send — open Visits to look.`,
    }
  return sent.sent ? { tone: 'good', text: `Signal is back — sent ${inWords(sent)}.` } : null
}
