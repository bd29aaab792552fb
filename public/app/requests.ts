// The one queue of everything that waits for a decision here, and what was decided lately.
import { rnFetchAll, type Row } from '../data/index.ts'
import { RN_REQ_WORDS, rnIsAdmin } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { tell } from './controls.ts'
import { approveLoginRequest, approveNewAccount } from './decide.ts'
import { orgBadges } from './grid.ts'
import {
  accountOf, dateOf, dayOf, inWords, outcome, REQ_CAP, REQ_KIND, REQ_TABLE, whatIsAsked, type Act, type Kind, type Request,
} from './request-words.ts'
import { client, page } from './state.ts'
import { refusal } from '../page/written.ts'

/** How many requests wait; null until somebody has counted them. */
export let REQ_PENDING: number | null = null
/** Whether this login holds each approval, as far as it was answered. */
const REQ_CAN = new Map<string, boolean>()
const capabilities = [...new Set(Object.values(REQ_CAP))]

type Waiting = Row<'rn_open_requests'>
interface Failed { message: string }

/** The queue as last read: what can't be read again stays. */
let WAITING: Waiting[] = []
const READ = new Map<Kind, Request[]>()
/** Some of it could not be read anew. */
let isBehind = false
/** An act was sent, and nobody could say what became of it. */
let isUnsure = false

const isKind = (kind: string | null | undefined): kind is Kind => !!kind && Object.hasOwn(REQ_KIND, kind)
const reqCan = (kind: string | null): boolean => isKind(kind) && !!REQ_CAN.get(REQ_CAP[kind])

export async function loadRequestCount(): Promise<void> {
  const { count, error } = await client.from('rn_open_requests').select('*', { count: 'exact', head: true })
  if (!error) REQ_PENDING = count ?? 0
  orgBadges()
}

/** What was not answered counts as not held, and is asked again with the next reading. */
const askCapabilities = () => Promise.all(capabilities.filter(cap => !REQ_CAN.has(cap)).map(async cap => {
  const { data, error } = await client.rpc('rn_can', { cap })
  if (!error) REQ_CAN.set(cap, data === true)
}))

/** The tables of all kinds are read and decided alike; the type of one stands for them. */
const tableOf = (kind: Kind) => client.from(REQ_TABLE[kind] as 'rn_time_off')

async function readKind(kind: Kind) {
  const { data, error } = await tableOf(kind).select('*').order('updated_at', { ascending: false }).limit(200)
  return { kind, rows: data?.map(row => ({ ...row, kind }) as unknown as Request), error }
}

let newest = Promise.resolve()
let asked = 0

/** Of two loads the later one draws, and the callers of both go on when it has. */
function readAgain(): Promise<void> {
  newest = load(++asked)
  return newest
}

export function loadRequests(): Promise<void> {
  isUnsure = false
  tell('reqMsg', '')
  return readAgain()
}

async function load(mine: number): Promise<void> {
  const [open, kinds] = await Promise.all([
    rnFetchAll(() => client.from('rn_open_requests').select('*'), ['requested_at', 'id']),
    Promise.all((Object.keys(REQ_KIND) as Kind[]).map(readKind)),
    askCapabilities(),
  ])
  if (mine !== asked) return newest
  $('reqReadOnly').hidden = REQ_CAN.size < capabilities.length || [...REQ_CAN.values()].includes(true)
  if (!open.error) {
    WAITING = open.data
    REQ_PENDING = WAITING.length
  }
  for (const { kind, rows } of kinds) if (rows) READ.set(kind, rows)
  const unread = kinds.find(({ error }) => error)?.error ?? null
  isBehind = !!open.error || !!unread
  orgBadges()
  renderRequests(open.error, unread)
}

const nameOf = (id: string | null) => page.PROFS.find(person => person.id === id)?.name ?? undefined
const person = (id: string | null): string => (id && id === page.ME?.id ? 'you' : nameOf(id) || '—')
const territory = (id: string | null): string => page.TERRS.find(one => one.id === id)?.name ?? '—'

const small = (text: string | false | undefined) => !!text && html`<small class="muted">${text}</small>`
/** `barred` says why this person can't press it. */
const act = (does: Act, words: string, { kind, id }: { kind: string | null, id: string | null }, barred = '') =>
  html`<button type="button" class="btn sm${['approve', 'fulfil'].includes(does) && ' go'}" data-act="${does}" data-kind="${kind}" data-id="${id}"${
    barred && html` disabled title="${barred}"`}>${words}</button>`

/** Who asked, and who entered it for them. */
const by = ({ requested_by, raised_by }: { requested_by: string | null, raised_by?: string | null }) =>
  html`${person(requested_by)}${small(!!raised_by && raised_by !== requested_by && `entered by ${person(raised_by)}`)}`

function waitingRow(row: Waiting, request: Request | undefined): Markup {
  const barred = row.requested_by === page.ME?.id ? 'You raised this one, so somebody else has to approve it' : ''
  return html`<tr>
    <td class="kind">${isKind(row.kind) ? REQ_KIND[row.kind] : row.kind}</td>
    <td data-label="Territory">${territory(row.territory_id)}</td>
    <td class="account" data-v="${row.account_name}">${row.account_name || '—'}</td>
    <td class="what">${row.summary}</td>
    <td data-label="Needed by" data-v="${row.needed_by}">${dayOf(row.needed_by)}</td>
    <td data-label="Asked" data-v="${row.requested_at}">${dateOf(row.requested_at)}</td>
    <td data-label="By">${by(request ?? row)}</td>
    <td class="acts">${reqCan(row.kind) && [act('approve', 'Approve', row, barred), act('decline', 'Decline', row)]}</td>
  </tr>`
}

function decidedRow(request: Request): Markup {
  const { kind, status } = request
  const [what, more] = whatIsAsked(request, person)
  const [came, ...further] = outcome(request, person)
  const approved = status === 'approved'
  return html`<tr>
    <td class="kind">${REQ_KIND[kind]} · ${territory(request.territory_id)}</td>
    <td class="account" data-v="${accountOf(request)}">${accountOf(request) || '—'}</td>
    <td class="what">${what}${small(more)}</td>
    <td data-label="By">${by(request)}</td>
    <td class="came">${came}${further.map(small)}</td>
    <td class="acts">${approved && kind === 'special_order' && reqCan(kind) && act('fulfil', 'Mark filled', request)}
      ${approved && rnIsAdmin(page.ME?.role) && kind !== 'new_account' && kind !== 'login_request' && act('revoke', 'Take back', request)}</td>
  </tr>`
}

/** A table with its rows, or the line that stands there without any. */
function list(table: string, none: string, rows: Markup[], failed: Failed | null, unread: string, empty: string): void {
  draw($(table).querySelector('tbody')!, html`${rows}`)
  $(none).hidden = !failed && !!rows.length
  $(none).className = failed ? 'msg' : 'empty'
  $(none).textContent = failed ? `${unread}: ${failed.message}` : empty
}

function renderRequests(waitingUnread: Failed | null, decidedUnread: Failed | null): void {
  const requests = [...READ.values()].flat()
  const known = new Map(requests.map(request => [request.id, request]))
  const waiting = WAITING.map(row => waitingRow(row, known.get(row.id!)))
  list('reqWaiting', 'reqNone', waiting, waitingUnread, 'Could not read what is waiting', 'Nothing is waiting.')
  const decided = requests.filter(({ status }) => status !== 'requested').sort((one, other) => (one.updated_at < other.updated_at ? 1 : -1))
  list('reqDecided', 'reqUndecided', decided.map(decidedRow), decidedUnread, 'Could not read all that was decided', 'Nothing has been decided yet.')
  $('reqDecided').hidden = !decided.length
}

/** What an act writes, and the words for it; null when the person thought better of it. */
function changeFor(does: Act): [object, string] | null {
  const now = new Date().toISOString()
  if (does === 'approve') return [{ approved_at: now }, 'Approved']
  if (does === 'fulfil') return [{ fulfilled_at: now }, 'Marked filled']
  const typed = prompt(`${does === 'decline' ? 'Declining' : 'Taking the approval back'} — say why, or leave it blank:`)
  if (typed === null) return null
  const why = typed.trim() || null
  if (does === 'decline') return [{ declined_at: now, decline_reason: why }, 'Declined']
  return [{ revoked_at: now, revoke_reason: why }, 'Took back the approval on']
}

const BECOMES: Record<Act, string> = { approve: 'approved', decline: 'declined', revoke: 'revoked', fulfil: 'fulfilled' }

/** For an act that no row came back from: it was done and only its answer was lost, or this says why it was not. */
async function lookAgain(does: Act, kind: Kind, id: string, answer: { status: number, data: unknown[] | null, error: Failed | null }) {
  const { data: found, error } = await tableOf(kind).select('*').eq('id', id).maybeSingle()
  const status = BECOMES[does]
  const isMine = found?.status === status && found[`${status}_by` as 'approved_by'] === page.ME?.id
  if (!answer.status && isMine) return found
  // Somebody else may have decided meanwhile, or the asker withdrawn it.
  if (!error) await loadRequests()
  isUnsure = !answer.status && !!error
  tell('reqMsg', !error && !found ? 'This request was withdrawn meanwhile.'
    : answer.status ? refusal(answer) ?? '' : 'No connection — nothing was changed.')
}

async function decide(does: Act, kind: Kind, id: string): Promise<void> {
  const change = changeFor(does)
  if (!change) return
  const [columns, done] = change
  const answer = await tableOf(kind).update(columns).eq('id', id).select()
  const row = answer.data?.[0] ?? await lookAgain(does, kind, id, answer)
  if (!row) return
  const request = { ...row, kind } as unknown as Request
  await loadRequests()
  tell('reqMsg', `${done} ${inWords(request, does, nameOf)} — now ${RN_REQ_WORDS[request.status] ?? request.status}.`, 'ok')
}

async function press(button: HTMLButtonElement): Promise<void> {
  const { act: does, kind, id } = button.dataset as { act: Act, kind: string, id: string }
  if (!isKind(kind)) return
  button.disabled = true
  try {
    if (does === 'approve' && kind === 'new_account') await approveNewAccount(id)
    else if (does === 'approve' && kind === 'login_request') await approveLoginRequest(id)
    else await decide(does, kind, id)
  } finally {
    button.disabled = false
  }
}

export function wireRequests(): void {
  addEventListener('rn-data-online', () => {
    if (isUnsure) void loadRequests()
    // What was said stays: it may be a password.
    else if (isBehind) void readAgain()
  })
  $('reqCard').addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLButtonElement>('button[data-act]')
    if (button && !button.disabled) void press(button)
  })
}
