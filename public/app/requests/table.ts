// The Requests view: what reps have asked for, what was decided about it, and the buttons to decide.
import type { Row } from '../../data/index.ts'
import { tell, turnDown, withControlsOff } from '../../page/index.ts'
import { rnIsAdmin, rnRepsTerritory } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page, whenChanged } from '../state.ts'
import { decide, nameOf } from './decide.ts'
import { approveNewAccount } from './new-account.ts'
import { approveLoginRequest } from './new-login.ts'
import { isKind, loadRequests, mayDecide, mayDecideNothing, queue } from './queue.ts'
import {
  accountOf,
  dateOf,
  dayOf,
  outcome,
  REQ_KIND,
  requestInWords,
  whatIsAsked,
  type Act,
  type Kind,
  type Request,
} from './words.ts'

const personName = (id: string | null): string => (id && id === page.ME?.id ? 'you' : nameOf(id) || '—')
const territoryName = (id: string | null): string => page.TERRS.find(one => one.id === id)?.name ?? '—'

const smallLine = (text: string | false | undefined) => !!text && html`<small class="muted">${text}</small>`

/** What a button has to know of its request. `updated_at` tells later whether the request was changed since it was drawn. */
interface RequestRef {
  kind: string | null
  id: string | null
  updated_at: string | null
}

/**
 * A button for an act on a request. `asked`: the store and what was asked for. Screen readers name both with the button, because people who go from
 * button to button don't hear the row. `barred`: why the signed-in person can't press it.
 */
function actButton(
  does: Act | 'close',
  words: string,
  { kind, id, updated_at }: RequestRef,
  asked: (string | null)[],
  barred = '',
): Markup {
  const isMain = does === 'approve' || does === 'fulfil'
  const state = barred && html` disabled title="${barred}"`
  return html`<button type="button" class="btn sm${isMain && ' go'}"
    data-act="${does}" data-kind="${kind}" data-id="${id}" data-seen="${updated_at}"${state}
    aria-label="${[words, ...asked].filter(Boolean).join(' · ')}">${words}</button>`
}

/** Who asked for something, and who entered the request for them. */
const askedBy = ({ requested_by, raised_by }: { requested_by: string | null; raised_by?: string | null }) =>
  html`${personName(requested_by)}${smallLine(!!raised_by && raised_by !== requested_by && `entered by ${personName(raised_by)}`)}`

const OWN_WORDS = 'You raised this one, so somebody else has to approve it'

/**
 * Says below one's own request why Approve is off: a tablet doesn't show the button's title. An admin without a colleague of the same role may be the
 * only one who can approve. For a special order the way out is the name of the territory's rep. If there is none, the admin adds one first.
 */
function ownNote({ kind, territory_id }: Row<'rn_open_requests'>): Markup {
  const hasRep = page.PROFS.some(
    ({ id, role, territory_id: own }) => own === territory_id && id !== page.ME?.id && rnRepsTerritory(role),
  )
  const addRep = html`add a rep (role “Fieldhand”) to this territory under <a href="app.html?v=orgusers">Users</a>. Then`
  const hasColleague = page.PROFS.some(({ id, role }) => id !== page.ME?.id && role === page.ME?.role)
  const wayOut =
    kind === 'special_order' &&
    !hasColleague &&
    (hasRep || !page.FAILED.has('profiles')) &&
    rnIsAdmin(page.ME?.role) &&
    html` If nobody else can, ${!hasRep && addRep} decline this and ask again under
      <a href="stock.html?t=${territory_id}">Inventory › Special orders</a>: choose the rep under “For”.`
  return html`<small class="gold">${OWN_WORDS}.${wayOut}</small>`
}

/** Draws a waiting request. `request`: its row in the table of its kind, which also tells who entered it; undefined if that was not read. */
function waitingRow(row: Row<'rn_open_requests'>, request: Request | undefined): Markup {
  const isOwn = row.requested_by === page.ME?.id
  const asked = [row.account_name, row.summary]
  const buttons = [
    actButton('approve', 'Approve', row, asked, isOwn ? OWN_WORDS : ''),
    actButton('decline', 'Decline', row, asked),
  ]
  return html`<tr>
    <td class="kind">${isKind(row.kind) ? REQ_KIND[row.kind] : row.kind}</td>
    <td data-label="Territory">${territoryName(row.territory_id)}</td>
    <td class="account" data-v="${row.account_name}">${row.account_name || '—'}</td>
    <td class="what">${row.summary}${smallLine(!!row.since && `${row.since} when this was asked`)}${isOwn && mayDecide(row.kind) && ownNote(row)}</td>
    <td data-label="Needed by" data-v="${row.needed_by}">${dayOf(row.needed_by)}</td>
    <td data-label="Asked" data-v="${row.requested_at}">${dateOf(row.requested_at)}</td>
    <td data-label="By">${askedBy(request ?? row)}</td>
    <td class="acts">${mayDecide(row.kind) && buttons}</td>
  </tr>`
}

/** Kinds of request whose approval can't be taken back: a store or a login was created, or a special order closed. */
const IRREVOCABLE: Kind[] = ['new_account', 'login_request', 'turn_down']

/** Whether a special order has arrived, is on no paper yet, and is still wanted by its store. */
const isToDeliver = ({ id, status, refused_at, invoiced_at }: Row<'rn_special_orders'>): boolean =>
  status === 'fulfilled' &&
  !refused_at &&
  !invoiced_at &&
  !queue.byKind
    .get('turn_down')
    ?.some(one => one.kind === 'turn_down' && one.special_order_id === id && one.status === 'requested')

function decidedRow(request: Request): Markup {
  const { kind, status } = request
  const [askedWords, smallerWords] = whatIsAsked(request, personName)
  const asked = [accountOf(request), askedWords]
  const [outcomeWords, ...moreWords] = outcome(request, personName)
  const isApproved = status === 'approved'
  const mayMarkFilled = isApproved && kind === 'special_order' && mayDecide(kind)
  const mayTakeBack = isApproved && rnIsAdmin(page.ME?.role) && !IRREVOCABLE.includes(kind)
  const mayTurnDown = kind === 'special_order' && mayDecide(kind) && isToDeliver(request)
  return html`<tr>
    <td class="kind">${REQ_KIND[kind]} · ${territoryName(request.territory_id)}</td>
    <td class="account" data-v="${accountOf(request)}">${accountOf(request) || '—'}</td>
    <td class="what">${askedWords}${smallLine(smallerWords)}</td>
    <td data-label="By">${askedBy(request)}</td>
    <td class="came">${outcomeWords}${moreWords.map(smallLine)}</td>
    <td class="acts">${mayMarkFilled && actButton('fulfil', 'Mark filled', request, asked)}
      ${mayTakeBack && actButton('revoke', 'Take back', request, asked)}${mayTurnDown && actButton('close', 'Turn down…', request, asked)}</td>
  </tr>`
}

/** Fills a table. `none`: the id of the line that says that there are no rows, or why they could not be read. */
function fillTable(table: string, none: string, rows: Markup[], unread: string | false | null, empty: string): void {
  draw($(table).querySelector('tbody')!, html`${rows}`)
  $(none).hidden = !unread && !!rows.length
  $(none).className = unread ? 'msg' : 'empty'
  $(none).textContent = unread || empty
}

function drawRequests(): void {
  // `waiting`: the requests that wait for a decision. `byKind`: the latest requests of each kind. `waitingUnread`, `decidedUnread`: the errors, if
  // `waiting` or `byKind` could not be read.
  const { waiting, byKind, waitingUnread, decidedUnread } = queue
  $('reqReadOnly').hidden = !mayDecideNothing()
  const requests = [...byKind.values()].flat()
  // The requests by id.
  const known = new Map(requests.map(request => [request.id, request]))
  fillTable(
    'reqWaiting',
    'reqNone',
    waiting.map(row => waitingRow(row, known.get(row.id!))),
    waitingUnread && `Could not read what is waiting: ${waitingUnread.message}`,
    'Nothing is waiting.',
  )
  const decided = requests
    .filter(({ status }) => status !== 'requested')
    .sort((one, other) => (one.updated_at < other.updated_at ? 1 : -1))
  fillTable(
    'reqDecided',
    'reqUndecided',
    decided.map(decidedRow),
    decidedUnread && `Could not read all that was decided: ${decidedUnread.message}`,
    'Nothing has been decided yet.',
  )
  $('reqDecided').hidden = !decided.length
}

/** Turns down a special order that its store doesn't want any more. */
async function turnDownOrder(id: string): Promise<void> {
  const order = queue.byKind.get('special_order')?.find(one => one.id === id)
  if (order?.kind !== 'special_order') return
  const turndown = await turnDown({ ...order, ids: [id] }, page.ME!.id!)
  if (!turndown) return
  await loadRequests()
  const what = requestInWords(order, 'decline', nameOf)
  tell(
    'reqMsg',
    turndown.status === 'approved'
      ? `Turned down — ${what} is closed.`
      : `Turn-down asked — ${what} closes when it is approved.`,
    'ok',
  )
}

async function onPress(button: HTMLButtonElement): Promise<void> {
  // What the button does, and to which request. `seen`: the request's `updated_at` when the button was drawn.
  const { act: does, kind, id, seen } = button.dataset as { act: Act | 'close'; kind: string; id: string; seen: string }
  if (!isKind(kind)) return
  await withControlsOff([button], async () => {
    if (does === 'close') await turnDownOrder(id)
    else if (does === 'approve' && kind === 'new_account') await approveNewAccount(id, seen)
    else if (does === 'approve' && kind === 'login_request') await approveLoginRequest(id, seen)
    else await decide(does, kind, id, seen)
  })
}

export const requestTable: HomeCard = {
  wire() {
    whenChanged(['requests'], drawRequests)
    $('reqCard').addEventListener('click', event => {
      const button = (event.target as Element).closest<HTMLButtonElement>('button[data-act]')
      if (button && !button.disabled) void onPress(button)
    })
  },
}
