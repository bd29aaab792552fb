// What each role may do, ticked by the distributor's admins. A grant is a row; no row denies.
import { rnIsAdmin, rnRoleLabel } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { tell } from './controls.ts'
import { client, page } from './state.ts'
import { removal } from '../page/written.ts'

interface Capability { key: string, label: string, note: string }

const CAPS: Capability[] = ([
  ['invoice', 'Generate invoices', 'Create the paper from a call. Signing follows the existing rules.'],
  ['see_all_territories', 'See every territory', 'Otherwise only their own and the ones assigned to them.'],
  ['report_all_territories', 'See every territory’s history', 'The History page across the whole distributor — the old runsheets and the revenue guide. The live Dashboard stays their own book.'],
  ['approve_special_order', 'Approve special orders', "Say yes or no to a rep's special-order request on the Requests card."],
  ['approve_time_off', 'Approve time off', 'Say yes or no to time off asked for on the calendar. A sales manager sees only the reps they oversee; a distributor admin can take an approval back.'],
  ['approve_spiff_change', 'Approve spiff and token changes', "Say yes or no to an incentive change a rep made on an account's Pricing tab, when the distributor holds those for approval, and to a change in what a cash token is worth at one account, which always waits. Approving puts the new figure in force; whoever holds this also changes either outright."],
  ['approve_new_account', 'Approve new accounts', 'Say yes or no to an account a rep asked for. Approving creates the account and records its MAS account number.'],
  ['set_quotas', 'Set sales quotas', "Enter or change a territory's sales, bonus and OEM quotas on the Sales tracker. Untick a role and its people see the tracker but cannot change the goals. What the quotas pay is set under Settings, by a distributor admin only."],
  ['build_stock_order', 'Build the stock order', "Open the stock order — every territory's load for the weeks ahead plus the special orders waiting, less the warehouse — and print or copy it for the supplier. Nothing is saved by it."],
  ['approve_term_change', 'Approve terms changes', "Say yes or no to a change of an account's terms (Net 30 / COD) a rep asked for. Approving puts it on the account."],
  ['manage_users', 'Manage logins', 'Issue and manage logins for the reps they oversee. Held in the shared user table.'],
  ['manage_groups', 'Manage account groups', 'Create auto groups, put stores in them and name a director. Held in the shared user table; the screen is on the Servatra side.'],
  ['pull_bulk', 'Pull a load', 'Take a load ticket off the shelf.'],
  ['pull_orders', 'Pull an order', 'Pick an individual order for collection.'],
  ['verify', 'Verify a pull', 'Attest that what was pulled matches.'],
  ['deliver', 'Deliver', 'Hand it over and take the signature.'],
] as const).map(([key, label, note]) => ({ key, label, note }))

/** These are held in a table of their own, which the sibling product reads too. */
const CAP_SHARED = new Set(['manage_users', 'manage_groups'])
const CAP_ROLES = ['distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver']

/** What is granted, as `role|capability`. */
let CAPMAP = new Set<string>()

const tables = ['rn_role_capabilities', 'role_capabilities'] as const
type Table = typeof tables[number]
const tableOf = (capability: string): Table => (CAP_SHARED.has(capability) ? 'role_capabilities' : 'rn_role_capabilities')

/** The tables that did not answer: what they hold is drawn as not granted, and cannot be changed. */
let unread = new Map<Table, string>()

export async function loadCaps(): Promise<void> {
  const answers = await Promise.all(tables.map(table => client.from(table).select('role, capability')))
  CAPMAP = new Set(answers.flatMap(({ data }) => data ?? []).map(({ role, capability }) => `${role}|${capability}`))
  unread = new Map(answers.flatMap(({ error }, i) => (error ? [[tables[i]!, error.message]] : [])))
}

export function renderCaps(): void {
  $('capCard').hidden = !rnIsAdmin(page.ME?.role)
  if ($('capCard').hidden) return
  draw($('capTable'), html`
    <thead><tr><th>Capability</th>${CAP_ROLES.map(role => html`<th>${rnRoleLabel(role)}</th>`)}</tr></thead>
    <tbody>${CAPS.map(({ key, label, note }) => html`<tr>
      <td><b>${label}</b><small class="muted">${note}</small></td>
      ${CAP_ROLES.map(role => html`<td>
        <input type="checkbox" data-role="${role}" data-cap="${key}" aria-label="${rnRoleLabel(role)}: ${label}"${
          CAPMAP.has(`${role}|${key}`) && html` checked`}${unread.has(tableOf(key)) && html` disabled`}>
      </td>`)}
    </tr>`)}</tbody>`)
  if (unread.size) return tell('capNote', `Could not read what is granted: ${[...unread.values()][0]}`)
  $('capNote').className = 'sub'
  draw($('capNote'), html`A tick is a row in <code>rn_role_capabilities</code> and clearing one deletes it — there is no stored “false” to read backwards. Super admins bypass all of it.`)
}

async function write(role: string, capability: string, granted: boolean): Promise<string | null> {
  const rows = () => client.from(tableOf(capability))
  const grant = { distributor_id: page.ME!.distributor_id!, role, capability }
  if (granted) {
    const { error } = await rows().upsert(grant, { onConflict: 'distributor_id,role,capability', ignoreDuplicates: true })
    return error && error.message
  }
  return removal(await rows().delete().match(grant).select('id'), 1, () => rows().select('id').match(grant))
}

async function save(box: HTMLInputElement): Promise<void> {
  const { checked } = box
  const { role, cap } = box.dataset as { role: string, cap: string }
  box.disabled = true
  const problem = await write(role, cap, checked)
  box.disabled = false
  if (problem !== null) {
    box.checked = !checked
    return tell('capNote', `Could not save: ${problem}`)
  }
  if (checked) CAPMAP.add(`${role}|${cap}`)
  else CAPMAP.delete(`${role}|${cap}`)
  const { label } = CAPS.find(({ key }) => key === cap)!
  tell('capNote', `Saved — ${rnRoleLabel(role)} may ${checked ? 'now' : 'no longer'} ${label.toLowerCase()}.`, 'ok')
}

export function wireCapabilities(): void {
  $('capTable').addEventListener('change', event => void save(event.target as HTMLInputElement))
}
