// How the distributor works: approvals, the warehouse, the vans, the budgets. One form, saved as a whole.
import { $, draw, html } from '../theme/index.ts'
import { tell } from './controls.ts'
import { onSubmit } from '../page/forms.ts'
import { allowSave, mayFill, saveSettings, whenBack } from './settings-row.ts'
import { readRules, rulesShown, withAddress } from './settings-values.ts'
import { client, page } from './state.ts'

const boxes = () => [...$<HTMLFormElement>('rules').elements].filter(box => (box as HTMLInputElement).name) as HTMLInputElement[]

const boxOf = (name: string) => boxes().find(box => box.name === name)!

let asked = 0

export async function loadWhSettings(): Promise<void> {
  const mine = ++asked
  const distributor = page.ME!.distributor_id!
  const [settings, warehouse] = await Promise.all([
    client.from('rn_distributor_settings').select(`spiff_approval, salesperson_from, special_order_turn_down, rep_po_after_close, load_posts_on_verify,
      reps_pull_own_loads, drivers_see_prices, warehouse_email, short_van_allowance, promo_budget_pct, promo_budget_show, quota_q_bonus_rate,
      quota_annual_rate, quota_additional_rate, quota_oem_q_rate, quota_q_weights, quota_oem_reward, fiscal_year_start`)
      .eq('distributor_id', distributor).maybeSingle(),
    client.from('rn_stock_locations').select('id').eq('distributor_id', distributor).eq('kind', 'warehouse').eq('active', true).limit(1),
  ])
  if (mine !== asked) return
  const { data } = settings
  const hasWarehouse = !!warehouse.data?.length
  const said = typeof data?.reps_pull_own_loads === 'boolean'
  const readings = said ? [settings] : [settings, warehouse]
  if (mayFill('rules', ...readings)) {
    const shown = rulesShown(data, hasWarehouse)
    for (const box of boxes()) {
      const value = shown[box.name]!
      if (typeof value === 'boolean') box.checked = value
      else box.value = value
    }
    isPullingSaid = said
    showPulling(hasWarehouse)
  }
  offerManagers()
  tell('rulesMsg', '')
  $('rules').hidden = false
  allowSave('rules', ...readings)
}

/** Somebody has decided whether reps pull their own loads. Until then it follows from the warehouse. */
let isPullingSaid = false

export function showPulling(hasWarehouse: boolean): void {
  if (!isPullingSaid) boxOf('reps_pull_own_loads').checked = !hasWarehouse
  $('pullNote').textContent = isPullingSaid ? ''
    : hasWarehouse ? 'Not set yet — off because a warehouse is on file.' : 'Not set yet — on because no warehouse is on file.'
}

function offerManagers(): void {
  const managers = page.PROFS.filter(({ role, email }) => role === 'warehouse_manager' && email?.includes('@'))
  if (!managers.length) return
  draw($('whManagers'), html`Your warehouse manager${managers.length > 1 && 's'}: ${managers.map(({ name, email }, i) =>
    html`${i > 0 && ', '}<a href="#" data-add="${email}">${name || email} · ${email}</a>`)} — tap to add.`)
}

async function save(): Promise<void> {
  const [ticks, rest] = [boxes().filter(({ type }) => type === 'checkbox'), boxes().filter(({ type }) => type !== 'checkbox')]
  const columns = readRules(Object.fromEntries(rest.map(({ name, value }) => [name, value])))
  if ('why' in columns) return tell('rulesMsg', columns.why)
  const held = ticks.some(({ name, checked }) => name === 'spiff_approval' && checked)
  if (!await saveSettings('rules', { ...columns, ...Object.fromEntries(ticks.map(({ name, checked }) => [name, checked])) })) return
  const spiffs = held ? '; a rep sees incentive changes held from their next account open.' : '.'
  tell('rulesMsg', `Saved — a driver already on the screen sees it on his next refresh${spiffs}`, 'ok')
  isPullingSaid = true
  $('pullNote').textContent = ''
}

export function wireRules(): void {
  onSubmit('rules', save)
  whenBack('rules', loadWhSettings)
  $('whManagers').addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLElement>('[data-add]')
    if (!link) return
    event.preventDefault()
    const box = boxOf('warehouse_email')
    box.value = withAddress(box.value, link.dataset.add!)
  })
}
