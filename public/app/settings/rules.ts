// The form for the distributor's operating rules: approvals, the warehouse, the vans, the budgets. It is saved as a whole.
import {
  client,
  fill,
  mayFill,
  newest,
  onSubmit,
  readAgainLater,
  readForm,
  readWarehouse,
  tell,
  ticksOf,
  whyUnreadIn,
} from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page, whenChanged } from '../state.ts'
import { saveSettings } from './row.ts'
import { openForm } from './unsaved.ts'
import { readRules, rulesShown, withAddress, type Columns, type Typed } from './values.ts'

/** The boxes for texts, numbers and choices on the form of the operating rules, without the ticks. */
const boxes = () => [...$('rules').querySelectorAll<HTMLInputElement>('[name]:not([type=checkbox])')]

/** The settings that the form of the operating rules shows. */
const columns = `spiff_approval, salesperson_from, special_order_turn_down, rep_po_after_close, load_posts_on_verify,
  reps_pull_own_loads, drivers_see_prices, warehouse_email, short_van_allowance, promo_budget_pct, promo_budget_show,
  quota_q_bonus_rate, quota_annual_rate, quota_additional_rate, quota_oem_q_rate, quota_q_weights, quota_oem_reward,
  fiscal_year_start` as const

function readSettings() {
  const distributor = page.ME!.distributor_id!
  return Promise.all([
    client.from('rn_distributor_settings').select(columns).eq('distributor_id', distributor).maybeSingle(),
    readWarehouse(),
  ])
}

/** Whether it was ever decided if reps collect the goods for their vans themselves. Until then, they do if there is no warehouse. */
let isPullingDecided = false

const loadRules = newest(readSettings, ([settings, warehouse]) => {
  const hasWarehouse = !!warehouse.data
  const isDecided = typeof settings.data?.reps_pull_own_loads === 'boolean'
  // The answers that the form needs. Whether there is a warehouse only matters until somebody has set if reps collect the goods for their vans.
  const readings = isDecided ? [settings] : [settings, warehouse]
  if (mayFill('rules', ...readings)) {
    fill('rules', rulesShown(settings.data, hasWarehouse))
    isPullingDecided = isDecided
    showPullRule(hasWarehouse)
  }
  offerManagers()
  tell('rulesMsg', '')
  $('rules').hidden = false
  openForm('rules', readings)
})

/** Until it is decided if reps collect the goods for their vans themselves, the form shows what holds meanwhile, and why. */
function showPullRule(hasWarehouse: boolean): void {
  if (!isPullingDecided) fill('rules', { reps_pull_own_loads: !hasWarehouse })
  const why = hasWarehouse ? 'off because a warehouse is on file' : 'on because no warehouse is on file'
  $('pullNote').textContent = isPullingDecided ? '' : `Not set yet — ${why}.`
}

/** Offers the addresses of warehouse managers: a tap adds one to the warehouse's e-mail box. */
function offerManagers(): void {
  const managers = page.PROFS.filter(({ role, email }) => role === 'warehouse_manager' && email?.includes('@'))
  if (!managers.length) return
  const links = managers.map(
    ({ name, email }, i) => html`${i > 0 && ', '}<a href="#" data-add="${email}">${name || email} · ${email}</a>`,
  )
  draw($('whManagers'), html`Your warehouse manager${managers.length > 1 && 's'}: ${links} — tap to add.`)
}

async function save(): Promise<void> {
  const unread = whyUnreadIn('#rules')
  if (unread) return tell('rulesMsg', unread)
  const names = boxes().map(({ name }) => name)
  const typed: Typed = { ...readForm('rules', names), ...ticksOf('rules') }
  const rules = readRules(typed)
  if ('why' in rules) return tell('rulesMsg', rules.why)
  // As long as nobody has decided if reps collect the goods for their vans, the stored value is null, although the form shows a tick or none.
  const storedNow = isPullingDecided ? {} : { reps_pull_own_loads: null }
  if (!(await saveSettings('rules', typed, given => readRules(given) as Columns, storedNow))) return
  isPullingDecided = true
  await loadRules()
  const spiffNote = typed.spiff_approval ? '; a rep sees incentive changes held from their next account open.' : '.'
  tell('rulesMsg', `Saved — a driver already on the screen sees it on his next refresh${spiffNote}`, 'ok')
}

/** The form for the distributor's operating rules, such as whether drivers see prices. */
export const rules: HomeCard = {
  wire() {
    whenChanged(['distributor'], () => {
      if (rnIsAdmin(page.ME?.role)) void loadRules()
    })
    whenChanged(['warehouse'], () => showPullRule(true))
    readAgainLater('rules', loadRules)
    onSubmit('rules', save)
    $('whManagers').addEventListener('click', event => {
      const link = (event.target as Element).closest<HTMLElement>('[data-add]')
      if (!link) return
      event.preventDefault()
      const box = boxes().find(({ name }) => name === 'warehouse_email')!
      box.value = withAddress(box.value, link.dataset.add!)
    })
  },
}
