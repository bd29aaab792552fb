// What each role may do, ticked by the distributor's admins. A tick is a row in the database; without a row the role may not.
import { isLive, saveRows, SEE_LATER, whyNot } from '../../data/index.ts'
import { client, newest, refusal, tell, withControlsOff } from '../../page/index.ts'
import { rnIsAdmin, rnRoleLabel } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page, whenChanged } from '../state.ts'
import { ifShown } from '../views.ts'

interface Capability {
  key: string
  label: string
  /** A sentence below the label, which explains it. */
  note: string
}

/** What a role may be allowed to do. The table in which admins tick it has a row for each of these, and a column for each role. */
const CAPS: Capability[] = [
  {
    key: 'invoice',
    label: 'Generate invoices',
    note: 'Create the paper from a call. Signing follows the existing rules.',
  },
  {
    key: 'see_all_territories',
    label: 'See every territory',
    note: 'Reps and sales managers then work there as in their own. Otherwise only their own and the ones assigned to them.',
  },
  {
    key: 'report_all_territories',
    label: 'See every territory’s history',
    note:
      'The History page across the whole distributor — the old runsheets and the revenue guide. The live ' +
      'Dashboard stays their own book.',
  },
  {
    key: 'approve_special_order',
    label: 'Approve special orders',
    note: "Say yes or no to a rep's special-order request on the Requests card.",
  },
  {
    key: 'approve_time_off',
    label: 'Approve time off',
    note:
      'Say yes or no to time off asked for on the calendar. A sales manager sees only the reps they oversee; a ' +
      'distributor admin can take an approval back.',
  },
  {
    key: 'approve_spiff_change',
    label: 'Approve spiff and token changes',
    note:
      "Say yes or no to an incentive change a rep made on an account's Pricing tab, when the distributor holds " +
      'those for approval, and to a change in what a cash token is worth at one account, which always waits. ' +
      'Approving puts the new figure in force; whoever holds this also changes either outright.',
  },
  {
    key: 'approve_new_account',
    label: 'Approve new accounts',
    note:
      'Say yes or no to an account a rep asked for. Approving creates the account and records its MAS account ' +
      'number.',
  },
  {
    key: 'set_quotas',
    label: 'Set sales quotas',
    note:
      "Enter or change a territory's sales, bonus and OEM quotas on the Sales tracker. Untick a role and its " +
      'people see the tracker but cannot change the goals. What the quotas pay is set under Settings, by a ' +
      'distributor admin only.',
  },
  {
    key: 'build_stock_order',
    label: 'Build the stock order',
    note:
      "Open the stock order — every territory's load for the weeks ahead plus the special orders waiting, less " +
      'the warehouse — place it, and print or copy it for the supplier.',
  },
  {
    key: 'approve_term_change',
    label: 'Approve terms changes',
    note:
      "Say yes or no to a change of an account's terms (Net 30 / COD) a rep asked for. Approving puts it on the " +
      'account.',
  },
  {
    key: 'manage_users',
    label: 'Manage logins',
    note: 'Issue and manage logins for the reps they oversee. Held in the shared user table.',
  },
  {
    key: 'manage_groups',
    label: 'Manage account groups',
    note:
      'Create auto groups, put stores in them and name a director. Held in the shared user table; the screen is ' +
      'on the Servatra side.',
  },
  {
    key: 'pull_bulk',
    label: 'Pull a load',
    note: 'Take a load ticket off the shelf.',
  },
  {
    key: 'pull_orders',
    label: 'Pull an order',
    note: 'Pick an individual order for collection.',
  },
  {
    key: 'verify',
    label: 'Verify a pull',
    note: 'Attest that what was pulled matches.',
  },
  {
    key: 'deliver',
    label: 'Deliver',
    note: 'Hand it over and take the signature.',
  },
]

/** The capabilities that are kept in `role_capabilities`, a table that another application, Servatra, uses as well. */
const CAP_SHARED = new Set(['manage_users', 'manage_groups'])
/** What every admin may do, also without a tick. */
const ADMINS_MAY = new Set(['see_all_territories', 'pull_orders', 'deliver'])
/** The roles that can be allowed something. Each has a column in the table in which admins tick what it may do. */
const CAP_ROLES = ['distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver']

/** The two database tables that say what each role may do. */
const tables = ['rn_role_capabilities', 'role_capabilities'] as const
type Table = (typeof tables)[number]
const tableOf = (capability: string): Table =>
  CAP_SHARED.has(capability) ? 'role_capabilities' : 'rn_role_capabilities'

/** What each table grants, as it was last read: a role and what it may do, such as `driver|deliver`. */
const granted = new Map<Table, Set<string>>()
/** The database tables that could not be read, each with the error. Ticks that are rows of these tables can't be changed. */
let unread = new Map<Table, string>()

const readGrants = () => Promise.all(tables.map(table => client.from(table).select('role, capability')))

const loadCaps = newest(readGrants, answers => {
  for (const [i, { data }] of answers.entries())
    if (data) granted.set(tables[i]!, new Set(data.map(({ role, capability }) => `${role}|${capability}`)))
  unread = new Map(answers.flatMap(({ error }, i) => (error ? [[tables[i]!, error.message]] : [])))
  drawCaps()
  return answers.every(isLive)
})

function tickCell(role: string, { key, label }: Capability): Markup {
  const isFixed = rnIsAdmin(role) && ADMINS_MAY.has(key)
  const isGranted = isFixed || granted.get(tableOf(key))?.has(`${role}|${key}`)
  const state = html`${isGranted && html` checked`}${(isFixed || unread.has(tableOf(key))) && html` disabled`}`
  const name = `${rnRoleLabel(role)}: ${label}`
  return html`<td><input type="checkbox" data-role="${role}" data-cap="${key}" aria-label="${name}"${state}></td>`
}

function drawCaps(): void {
  $('capCard').hidden = !rnIsAdmin(page.ME?.role)
  if ($('capCard').hidden) return
  draw(
    $('capTable'),
    html`
    <thead><tr><th>Capability</th>${CAP_ROLES.map(role => html`<th>${rnRoleLabel(role)}</th>`)}</tr></thead>
    <tbody>${CAPS.map(
      capability => html`<tr>
      <td><b>${capability.label}</b><small class="muted">${capability.note}</small></td>
      ${CAP_ROLES.map(role => tickCell(role, capability))}
    </tr>`,
    )}</tbody>`,
  )
  // As long as the database table that has a right was never read, the box for this right shows neither yes nor no.
  for (const box of $('capTable').querySelectorAll('input')) box.indeterminate = !granted.has(tableOf(box.dataset.cap!))
  if (unread.size) return tell('capNote', `Could not read what is granted: ${[...unread.values()][0]}`)
  $('capNote').className = 'sub'
  const rows = html`A tick is a row in <code>rn_role_capabilities</code> and clearing one deletes it`
  draw($('capNote'), html`${rows} — there is no stored “false” to read backwards. Super admins bypass all of it.`)
}

async function writeGrant(role: string, capability: string, isGranted: boolean): Promise<string | null> {
  const key = { distributor_id: page.ME!.distributor_id!, role, capability }
  const row = { key, now: isGranted ? {} : null, known: isGranted ? null : {}, rest: {} }
  return refusal(await saveRows(client, tableOf(capability), [row]), 0)
}

async function save(box: HTMLInputElement): Promise<void> {
  const { checked } = box
  const { role, cap } = box.dataset as { role: string; cap: string }
  const grantsNow = () => granted.get(tableOf(cap))!
  const problem = await withControlsOff([box], () => writeGrant(role, cap, checked))
  if (problem === null) {
    grantsNow()[checked ? 'add' : 'delete'](`${role}|${cap}`)
    loadCaps.outdate()
  } else {
    // The change may have been saved although the answer was an error or lost. So the grants are read again, and the boxes show them.
    await loadCaps()
    if (unread.has(tableOf(cap)) || grantsNow().has(`${role}|${cap}`) !== checked)
      return tell('capNote', whyNot('Could not save', problem, SEE_LATER))
  }
  const { label } = CAPS.find(({ key }) => key === cap)!
  tell('capNote', `Saved — ${rnRoleLabel(role)} may ${checked ? 'now' : 'no longer'} ${label.toLowerCase()}.`, 'ok')
}

/** The table in which admins tick what each role may do. */
export const capabilities: HomeCard = {
  wire() {
    whenChanged(['distributor'], () => ifShown('orgusers', loadCaps()))
    $('capTable').addEventListener('change', event => void save(event.target as HTMLInputElement))
  },
}
