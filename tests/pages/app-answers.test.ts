// Every form of Home, saved where the answer is lost and then changed back: what was typed last is on file.
import type { Page } from 'playwright-core'
import { beforeEach, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aTerritory } from '../backend/make.ts'
import { frame } from './frame.ts'
import { settles } from './kit.ts'
import { refusing, type Way } from './line.ts'

const { site, open } = frame()
let distributor_id: string
let admin: Login

beforeEach(async () => {
  distributor_id = (await aDistributor(site.backend, { name: 'Marsh Supply' })).id as string
  await aRow(site.backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'MS', city: 'Provo' })
  await aTerritory(site.backend, distributor_id, { name: '12' })
  const login = (role: string, name: string) => site.backend.login({ role, name, distributor_id })
  await login('fieldhand', 'Rae')
  await login('sales_manager', 'Sam')
  await aRow(site.backend, 'rn_shop_cards', { distributor_id, slot: 'newsletter', title: 'Wipers' })
  await aRow(site.backend, 'rn_calendar_events', {
    distributor_id,
    title: 'Stock count',
    from_date: '2099-03-02',
    to_date: '2099-03-02',
  })
  admin = await login('distributor_admin', 'Ann')
  await aRow(site.backend, 'role_capabilities', {
    distributor_id,
    role: 'distributor_admin',
    capability: 'manage_users',
  })
})

/** Writes land, and nothing is heard of them nor read. */
const deaf: Way = async (call, pass) => {
  const [, , , what = ''] = call.path.split(/[/?]/)
  if (!call.path.startsWith('/rest/') || call.method === 'OPTIONS') return pass()
  if (call.method === 'GET') return refusing(what)(call, pass)
  await pass()
  return undefined
}

const settings = (column: string) =>
  `select ${column}::text as is from rn_distributor_settings where distributor_id = $1`
const box = (name: string) => (page: Page, text: string) => page.locator(`.view.on [name=${name}]`).fill(text)
const tick = (name: string | RegExp) => (page: Page, text: string) =>
  page.getByRole('checkbox', { name }).setChecked(text === 'yes')
const manage = async (page: Page) => {
  await page.locator('#terrRows').getByRole('button', { name: 'Manage' }).click()
  await page.locator('#mEdit.on').waitFor()
}

interface Form {
  view: string
  /** What opens it. */
  begin?: (page: Page) => Promise<unknown>
  type: (page: Page, text: string) => Promise<unknown>
  was: string
  other: string
  save: string
  /** Where it says what came of a save; empty, or gone with its dialog, when it has landed. */
  says: string
  stands: string
}

const forms: Record<string, Form> = {
  'a rule': {
    view: 'orgsettings',
    type: box('short_van_allowance'),
    was: '0',
    other: '3',
    save: '#rulesSave',
    says: '#rulesMsg',
    stands: settings('coalesce(short_van_allowance, 0)'),
  },
  'a rule that is ticked': {
    view: 'orgsettings',
    type: tick('Reps pull their own loads'),
    was: 'yes',
    other: 'no',
    save: '#rulesSave',
    says: '#rulesMsg',
    stands: settings(`case when reps_pull_own_loads then 'yes' else 'no' end`),
  },
  'the letterhead': {
    view: 'orginvoice',
    type: box('city'),
    was: 'Provo',
    other: 'Orem',
    save: '#letterheadSave',
    says: '#letterheadMsg',
    stands: settings('city'),
  },
  'who signs agreements': {
    view: 'orgequip',
    type: box('signatory_name'),
    was: '',
    other: 'Eva',
    save: '#equipSave',
    says: '#equipMsg',
    stands: settings(`coalesce(signatory_name, '')`),
  },
  'a text for the stores': {
    view: 'orgshop',
    type: (page, text) => page.locator('#shop-newsletter [name=title]').fill(text),
    was: 'Wipers',
    other: 'Filters',
    save: '#shop-newsletterSave',
    says: '#shopMsg',
    stands: `select title as is from rn_shop_cards where distributor_id = $1`,
  },
  'a text for the stores that is cleared': {
    view: 'orgshop',
    type: (page, text) => page.locator('#shop-newsletter [name=title]').fill(text),
    was: 'Wipers',
    other: '',
    save: '#shop-newsletterSave',
    says: '#shopMsg',
    stands: `select title as is from rn_shop_cards where distributor_id = $1`,
  },
  'a notice': {
    view: 'orgcal',
    begin: page => page.locator('#noticeRows button').click(),
    type: (page, text) => page.locator('#rnNotice [name=title]').fill(text),
    was: 'Stock count',
    other: 'Sales meeting',
    save: '#rnNotice [name=save]',
    says: '#rnNotice .msg',
    stands: 'select title as is from rn_calendar_events where distributor_id = $1',
  },
  'the name of a territory': {
    view: 'orgterr',
    begin: manage,
    type: (page, text) => page.locator('#editName').fill(text),
    was: '12',
    other: '13',
    save: '#editSave',
    says: '#editMsg',
    stands: 'select name as is from territories where distributor_id = $1',
  },
  'a territory’s salesperson': {
    view: 'orgterr',
    begin: manage,
    type: (page, text) => page.locator('#editSalesperson').fill(text),
    was: '',
    other: 'rfenwick',
    save: '#editSave',
    says: '#editMsg',
    stands: `select coalesce(max(salesperson), '') as is from rn_territory_settings where distributor_id = $1`,
  },
  'a territory’s rep': {
    view: 'orgterr',
    begin: manage,
    type: tick(/^Rae/),
    was: 'no',
    other: 'yes',
    save: '#editSave',
    says: '#editMsg',
    stands: `select case when territory_id is null then 'no' else 'yes' end as is from profiles where distributor_id = $1 and name = 'Rae'`,
  },
  'a territory that a manager covers': {
    view: 'orgusers',
    async begin(page) {
      await page.getByRole('button', { name: 'Expand all' }).click()
      await page.locator('#userTree .node:has-text("Management") .person button').click()
    },
    type: tick('Territory 12'),
    was: 'no',
    other: 'yes',
    save: '#u_covsave',
    says: '#u_covmsg',
    stands: `select case when count(*) = 0 then 'no' else 'yes' end as is from role_assignments where distributor_id = $1`,
  },
  'a count that is called': {
    view: 'orginv',
    begin: page => page.locator('#countOpen').click(),
    type: tick('Territory 12'),
    was: 'no',
    other: 'yes',
    save: '#tcSave',
    says: '#tcMsg',
    stands: `select case when count(*) = 0 then 'no' else 'yes' end as is from rn_territory_counts where distributor_id = $1`,
  },
}

test.each(Object.entries(forms))('%s', async (_, { view, begin, type, was, other, save, says, stands }) => {
  const page = await open(`app.html?v=${view}`, { who: admin })
  await page.locator(`#v-${view}.on`).waitFor()
  const onFile = async () => (await site.backend.sql(stands, [distributor_id]))[0]?.is ?? ''
  await begin?.(page)
  // It takes nothing until it was read.
  await type(page, was)
  site.line.by(deaf)
  await type(page, other)
  await page.locator(save).click()
  await settles(onFile).toBe(other)
  await settles(() => page.locator(says).textContent()).toMatch(/No signal|No connection|Could not/)
  site.line.by()
  await type(page, was)
  await page.locator(save).click()
  await settles(onFile).toBe(was)
})
