// The acts of a walk, as a rep does them on the pages. Each finds its way from whatever page is open, so it also works when acts before it are left
// out.
import type { Page } from 'playwright-core'
import type { TestBackend } from '../backend/kit.ts'
import { aRow } from '../backend/make.ts'
import { losing } from '../pages/line.ts'
import { pause } from '../soak/dice.ts'
import { press, rest, shows, talk, type Answers, type Device } from './hands.ts'
import type { Part, World } from './store.ts'

export interface Act {
  do: keyof typeof acts
  part?: Part
  /** How many, or which of several documents. */
  n?: number
  /** The rep says no to whatever the page asks. */
  no?: boolean
  /** Parts that the van lacks are noted as lost sales. Otherwise they are invoiced all the same. */
  lost?: boolean
  /** The second way to do this: with the warehouse's button for instance, or for one document alone. */
  other?: boolean
  /** A colleague does it, on another device. */
  mate?: boolean
  /** All answers of the database are lost. */
  unheard?: boolean
}

export interface Rep extends Device {
  backend: TestBackend
  world: World
  /** All messages and questions of the pages since the last act. */
  heard: string[]
  /** Faults that the acts themselves have found. */
  wrong: string[]
  /** Everybody who has worked at the store so far. */
  people: Set<World['rep']>
}

const yes: Answers = { yes: true }
const visits = ({ world }: Rep, more = '') => `visit.html?t=${world.territory.id}${more}`
const ofStore = (rep: Rep) => visits(rep, `&a=${rep.world.store.id}`)

/** Goes to a page. After "Submit", the open page goes back by itself, which may break this off: then it is tried again. */
async function leaveFor(page: Page, address: string): Promise<void> {
  try {
    await page.goto(address)
  } catch (error) {
    if (!/interrupted by another navigation|ERR_ABORTED/.test(String(error))) throw error
    await leaveFor(page, address)
  }
}

export async function go({ page, heard }: Rep, address: string, answers = yes): Promise<void> {
  await leaveFor(page, address)
  await talk(page, answers, heard)
}

/** Shows the count sheet of the store's open call, or of a new one. Answers whether that worked. */
async function toSheet(rep: Rep): Promise<boolean> {
  const { page } = rep
  for (const [view, back] of [
    ['#v-held.on', '#heldBack'],
    ['#v-sum.on', '#sumBack'],
  ] as const)
    if (await shows(page, view)) await press(page, back)
  if (!(await shows(page, '#v-sheet.on #saveVisit'))) await go(rep, ofStore(rep))
  return shows(page, '#v-sheet.on #saveVisit')
}

async function toSummary(rep: Rep): Promise<boolean> {
  const { page, heard } = rep
  if (await shows(page, '#v-sum.on')) return true
  // The sheet of a finished call has a summary, too.
  if (!(await shows(page, '#v-sheet.on')) && !(await toSheet(rep))) return false
  await press(page, '#toSummary')
  await talk(page, yes, heard)
  return shows(page, '#v-sum.on')
}

async function order({ page, heard }: Rep, part: string, n: number): Promise<void> {
  const row = page.locator('#sheetRows tr', { has: page.locator(`.part b:text-is("${part}")`) })
  const box = row.locator('[data-box=order]').first()
  if (await box.count()) {
    if (!(await box.isEnabled())) return
    await box.fill(String(n))
    await box.blur()
  } else {
    await page.locator('#addPart').fill(part)
    await page.locator('#addQty').fill(String(n))
    await press(page, '#addBtn')
  }
  await talk(page, yes, heard)
}

const isSigned = '(signature is not null or signed_on_paper)'

/** Opens one of the store's documents for which `which` holds, in SQL. With 0 that is the one on the screen, if it is among them. */
async function toPaper(rep: Rep, which: string, n = 0): Promise<boolean> {
  const { page, backend, world, isAway } = rep
  if (isAway) return false
  const docs = await backend.sql<{ id: string }>(
    `select id from rn_invoices where account_id = $1 and status <> 'void' and ${which} order by created_at, id`,
    [world.store.id],
  )
  if (!docs.length) return false
  const shown = page.url().includes('invoice.html') && new URL(page.url()).searchParams.get('i')
  if (n || !docs.some(({ id }) => id === shown) || !(await shows(page, '#v-doc.on'))) {
    const [from, call] = [visits(rep), ofStore(rep)].map(encodeURIComponent)
    await go(rep, `invoice.html?i=${docs[n % docs.length]!.id}&t=${world.territory.id}&from=${from}&v=${call}`)
  }
  return shows(page, '#v-doc.on')
}

/** An act that opens such a document and presses these buttons there. */
const onPaper =
  (which: string, ...buttons: string[]) =>
  async (rep: Rep, { n }: Act): Promise<void> => {
    if (!(await toPaper(rep, which, n))) return
    for (const button of buttons) await press(rep.page, button)
    await talk(rep.page, yes, rep.heard)
  }

/** Makes documents from the order: with the main button of the summary, or with `other` by the warehouse's. `isCareful`: nothing is billed twice. */
export async function raise(rep: Rep, { no, lost, other }: Partial<Act>, isCareful = false): Promise<void> {
  const { page, heard, wrong, backend, world } = rep
  if (!(await toSummary(rep))) return
  const stood = (await rest(page)).said
  const over = await backend.sql(
    `select from rn_visits v join rn_visit_lines on visit_id = v.id where v.account_id = $1 and status = 'complete' and part_no = 'SPECIAL'`,
    [world.store.id],
  )
  const pressed = (other && (await press(page, '#sumDeliver'))) || (await press(page, '#sumInvoice'))
  const before = heard.length
  await talk(page, { yes: !no, short: lost ? 'lost' : 'invoice', isCareful }, heard)
  // The page may not tell the rep to press the very button that was pressed. Messages from before the press don't count: they still show behind a
  // question.
  const again = heard.slice(before).find(words => /on no document yet — press/.test(words) && !stood.includes(words))
  // Two cases are right. Special orders that have arrived since the call was finished join it only when the press has opened it again.
  const hasArrived = over.length > 0 && /(^|\. )[\d.]+ × SPECIAL is on no document yet/.test(again ?? '')
  // And the press saves the call, which brings what a colleague has ordered. The rep sees that first, and bills it with another press.
  const isTheirs = rep.people.size > 1 && stood.some(words => words.startsWith('Nothing left to raise'))
  const isLate = hasArrived || isTheirs
  if (pressed && !no && again && !isLate) wrong.push(`the button that was pressed is named as the way: ${again}`)
}

const sign =
  (submits: boolean) =>
  async (rep: Rep, { n, other }: Partial<Act>): Promise<void> => {
    const { page, heard } = rep
    if (await shows(page, '#v-held.on')) return signHeld(rep, submits)
    if (!(await toPaper(rep, `not ${isSigned} and status <> 'signed'`, n)) || !(await press(page, '#signDoc'))) return
    // For machines, the page asks for their serial numbers first.
    if ((await rest(page)).asks === 'mSerial' && (await press(page, '#serialSkip'))) await rest(page)
    if (!(await shows(page, '#signBy'))) {
      await talk(page, yes, heard)
      return
    }
    if (other)
      for (const tick of await page.locator('#signDocs input[type=checkbox]:enabled').all()) await tick.uncheck()
    await page.locator('#signBy').fill('Pat')
    if (submits) await draw(page)
    await page.locator(submits ? '#signSubmit' : '#signPaper').click()
    for (let i = 0; i < 5; i++) {
      const { said, asks } = await rest(page)
      heard.push(...said)
      if (!asks) return
      // The signature was refused, or got no answer.
      if (asks === 'mSign' && (await press(page, '#signCancel'))) continue
      await talk(page, yes, heard)
    }
  }
export const signAndSubmit = sign(true)

async function draw(page: Page): Promise<void> {
  await page.locator('#signPad').scrollIntoViewIfNeeded()
  const { x, y } = (await page.locator('#signPad').boundingBox())!
  await page.mouse.move(x + 60, y + 30)
  await page.mouse.down()
  await page.mouse.move(x + 160, y + 60, { steps: 4 })
  await page.mouse.up()
}

async function signHeld({ page, heard }: Rep, submits: boolean): Promise<void> {
  for (let i = 0; i < 3 && (await press(page, '#heldDocs [data-act=sign]')); i++) {
    // The page asks whether the store shall get something without a price.
    if ((await rest(page)).asks === 'rnConfirm') await press(page, '#rnConfYes')
    await page.locator('#hsBy').fill('Pat')
    await press(page, '#hsPaper')
    heard.push(...(await rest(page)).said)
  }
  for (let i = 0; submits && i < 3 && (await press(page, '#heldDocs [data-act=submit]')); i++)
    await talk(page, yes, heard)
}

/** How many saves and sets of documents a device holds. */
export const heldOn = (page: Page): Promise<number> => page.evaluate(() => window.rnOutbox?.count() ?? 0).catch(() => 0)

/** A document that bills something else than its call orders. */
interface News {
  visit: string
  doc: { says: { part_no: string; qty: number }[] }
}

/** What the Visits list will tell the rep of held work that was sent in the background. */
export const newsOn = (page: Page): Promise<string[]> =>
  page
    .evaluate(() =>
      (JSON.parse(localStorage.getItem('rn.fixedPaper') ?? '[]') as News[]).map(
        ({ visit, doc: { says } }) =>
          `${visit} still says ${says.map(({ part_no, qty }) => `${part_no} ${qty}`).join()}`,
      ),
    )
    .catch(() => [])

/** Waits until all that the device holds was sent, and helps with the button now and then. */
export async function send(rep: Rep): Promise<void> {
  const { page, heard, wrong } = rep
  if (!(await heldOn(page))) return
  await go(rep, visits(rep))
  for (let i = 0; i < 1000 && (await heldOn(page)); i++) {
    if (i % 20 === 5) await press(page, '#sendHeld')
    await pause(100)
  }
  heard.push(...(await rest(page)).said)
  if (await heldOn(page)) wrong.push(`held work never goes: ${await page.locator('#heldCard').innerText()}`)
}

/** What the sheet orders of each part (`now`), or what it shows beside the boxes of earlier calls (`past`). */
const ordersOn = (page: Page, which: 'now' | 'past') =>
  page.evaluate(
    its =>
      [...document.querySelectorAll('#v-sheet.on #sheetRows tr')].flatMap(row =>
        [...row.querySelectorAll<HTMLInputElement | HTMLSpanElement>(its)].flatMap(box => {
          const ordered = Number('value' in box ? box.value : box.textContent)
          return ordered ? [{ part: row.querySelector('.part b')!.textContent, ordered }] : []
        }),
      ),
    { now: '[data-box=order]', past: '.hist span' }[which],
  )

/** Somebody in the office decides on a special order, by the request that the page sends. */
async function decide(who: World['rep'], id: string, change: object, { backend }: Rep): Promise<void> {
  const [row] = await backend.sql<{ seen: string }>(
    'select updated_at::text as seen from rn_special_orders where id = $1',
    [id],
  )
  const { error } = await who.client
    .from('rn_special_orders')
    .update({ ...change, updated_at: row!.seen })
    .eq('id', id)
  if (error) throw new Error(`The office was refused: ${error.message}`)
}
/** The ids of the store's special orders with this status. */
const specialOrders = async ({ backend, world }: Rep, status: string): Promise<string[]> =>
  (
    await backend.sql<{ id: string }>(
      'select id from rn_special_orders where account_id = $1 and status = $2 order by requested_at',
      [world.store.id, status],
    )
  ).map(({ id }) => id)

/** A special order reaches the van with a load. Where a driver brings it, there is no load. */
async function load(rep: Rep, id: string): Promise<void> {
  const { backend, world } = rep
  await backend.sql('select private.send_special_order($1)', [id])
  const lines = await backend.sql(
    `select l.id, l.part_no, l.stock_doc_id as load, l.qty_requested::float as asked from rn_stock_doc_lines l
    join rn_stock_docs d on d.id = l.stock_doc_id where d.status = 'draft' and d.location_id = $1`,
    [world.van.id],
  )
  if (!lines.length) return
  const { error } = await world.rep.client.rpc('rn_load_receive', {
    p_load: lines[0]!.load,
    p_lines: lines.map(({ id: line, part_no, asked }) => ({ id: line, part_no, asked, received: asked })),
    p_seen: lines.map(({ id: line, asked }) => ({ id: line, qty_requested: asked, qty_received: null })),
  })
  if (error) throw new Error(`The load was refused: ${error.message}`)
}

/** An act that presses a button in the summary, and then these others. */
const inSummary =
  (button: string, ...more: string[]) =>
  async (rep: Rep): Promise<void> => {
    if (!(await toSummary(rep)) || !(await press(rep.page, `#sumRows ${button}`))) return
    for (const next of more) await press(rep.page, next)
    await talk(rep.page, yes, rep.heard)
  }

export const acts = {
  order: async (rep: Rep, { part = 'A', n = 1 }: Act) => {
    if (await toSheet(rep)) await order(rep, part, n)
  },
  save: async (rep: Rep, { other }: Act) => {
    if (other ? await toSummary(rep) : await toSheet(rep)) await press(rep.page, other ? '#sumSave' : '#saveVisit')
    await talk(rep.page, yes, rep.heard)
  },
  raise: async (rep: Rep, act: Act) => raise(rep, act),
  /** Makes documents from the store's latest finished call. */
  past: async (rep: Rep, act: Act) => {
    if (await toPast(rep)) await raise(rep, act)
  },
  /** Saves a new call although another one may be open. */
  another: async (rep: Rep, { part = 'A', n = 1 }: Act) => {
    await go(rep, `${ofStore(rep)}&new=1`)
    if (!(await shows(rep.page, '#v-sheet.on #saveVisit'))) return
    await order(rep, part, n)
    await press(rep.page, '#saveVisit')
    await talk(rep.page, yes, rep.heard)
  },
  merge: async (rep: Rep) => go(rep, ofStore(rep), { yes: true, choice: /^Merge/ }),
  discard: async (rep: Rep) => {
    if (!(await toSheet(rep)) || !(await press(rep.page, '#cancelVisit'))) return
    await talk(rep.page, { yes: true, choice: /^Discard|^Mark the visit complete/ }, rep.heard)
  },
  noSale: async (rep: Rep) => {
    const { page, heard } = rep
    if (!(await toSheet(rep)) || !(await press(page, '#noSaleBtn'))) return
    if (await shows(page, '#lostWhy')) {
      await page.locator('#lostWhy').selectOption('Store closed')
      await press(page, '#saveLost')
    }
    heard.push(...(await rest(page)).said)
    if (await press(page, '#mLost[open] #lostCancel')) await rest(page)
  },
  reload: async ({ page, heard, wrong, backend, world, people }: Rep) => {
    const isSheet = await shows(page, '#v-sheet.on #saveVisit')
    const open = await backend.sql(`select from rn_visits where account_id = $1 and status = 'open'`, [world.store.id])
    // Orders may rightly change if a colleague has changed them, or has finished the call.
    const isTheirs = people.size > 1 || (!open.length && (await shows(page, '#sheetSub')))
    const before = isSheet && !isTheirs ? await ordersOn(page, 'now') : []
    await page.reload()
    // If the page asks which call is meant, the answer may name another one.
    const isSame = !(await rest(page)).asks
    await talk(page, yes, heard)
    if (!isSame || !(await shows(page, '#v-sheet.on #saveVisit'))) return
    const after = await ordersOn(page, 'now')
    // If all documents were signed on this device, the call is finished here and a new one begins. Its sheet shows the finished one beside the boxes,
    // where both spellings of a part are added up.
    const past = after.length ? [] : await ordersOn(page, 'past')
    const lost = before.filter(
      ({ part, ordered }) =>
        !after.some(one => one.part === part && one.ordered === ordered) &&
        !past.some(one => one.part === part && one.ordered >= ordered),
    )
    if (lost.length) wrong.push(`lost on reload: ${JSON.stringify({ lost, before, after, past })}`)
  },

  sign: sign(false),
  signSubmit: signAndSubmit,
  submit: onPaper(`${isSigned} and status <> 'signed'`, '#issueDoc'),
  clear: onPaper(isSigned, '#docMore', '#signClear'),
  deleteDraft: onPaper(`status = 'draft'`, '#docMore', '#delDoc'),
  void: onPaper(`status <> 'draft'`, '#docMore', '#voidDoc'),
  carry: onPaper(`status = 'ordered'`, '#docMore', '#carryDoc'),
  undo: async ({ page, heard }: Rep) => {
    if (await press(page, '#rnUndo a')) await talk(page, yes, heard)
  },

  ask: inSummary('[data-ask]'),
  withdraw: inSummary('[data-change]', 'dialog[open] [name=withdraw]', 'dialog[open] [name=withdraw]'),
  turnDown: async (rep: Rep) => {
    if ((await toSheet(rep)) && (await press(rep.page, '#sheetRows [data-turndown]')))
      await talk(rep.page, yes, rep.heard)
  },
  decline: async (rep: Rep) => {
    const [id] = await specialOrders(rep, 'requested')
    const change = { declined_at: new Date().toISOString(), decline_reason: 'too dear' }
    if (id) await decide(rep.world.admin, id, change, rep)
  },
  /** All special orders are approved and arrive. With `other` they are loaded onto the van, too. */
  arrive: async (rep: Rep, { other }: Act) => {
    const now = new Date().toISOString()
    for (const id of await specialOrders(rep, 'requested')) await decide(rep.world.admin, id, { approved_at: now }, rep)
    for (const id of await specialOrders(rep, 'approved')) {
      await decide(rep.world.keeper, id, { fulfilled_at: now }, rep)
      if (other) await load(rep, id)
    }
  },

  pull: async ({ backend, world }: Rep) => {
    await backend.sql(
      `update rn_invoices set pulled_at = now(), pulled_by = $2 where account_id = $1 and status = 'ordered' and pulled_at is null`,
      [world.store.id, world.keeper.id],
    )
  },
  price: async ({ backend, world }: Rep, { part = 'A', n = 1 }: Act) => {
    await backend.sql(
      'update rn_price_list_items set price = price + $3 where price_list_id = $1 and product_id = $2',
      [world.price_list_id, world.products[part]!.id, Math.abs(n)],
    )
  },
  stock: async ({ backend, world }: Rep, { part = 'FEW', n = 1 }: Act) => {
    const { id: product_id, part_no } = world.products[part]!
    const { distributor_id, van } = world
    const move = { distributor_id, location_id: van.id, product_id, part_no, qty: n, reason: 'count' }
    await aRow(backend, 'rn_stock_moves', move)
  },

  away: async (rep: Rep) => {
    rep.isAway = true
    await rep.line.cut()
  },
  back: async (rep: Rep) => {
    if (!rep.isAway) return
    rep.isAway = false
    await rep.line.mend()
    await send(rep)
  },
}

/** Does an act. */
export async function play(rep: Rep, act: Act): Promise<void> {
  if (act.unheard) {
    const [lost, until] = [losing('rpc/rn_'), Date.now() + 30_000]
    // Answers are lost for 30 seconds at most. The page sends held work again and again, and would never come to rest on a slow machine.
    rep.line.by((call, pass) => (Date.now() < until ? lost(call, pass) : pass()))
  }
  await acts[act.do](rep, act)
  rep.line.by()
}

/** Opens a finished call: the one with this id, or the latest. Answers whether that worked. */
export async function toPast(rep: Rep, id = ''): Promise<boolean> {
  const { page, world, heard } = rep
  await go(rep, visits(rep))
  if (!(await press(page, `[data-past="${world.store.id}"]`))) return false
  await page.locator('#v-history.on').waitFor()
  await rest(page)
  if (!(await press(page, `#histRows tr[data-state=complete]${id && `[data-visit="${id}"]`}`))) return false
  await talk(page, yes, heard)
  return shows(page, '#v-sheet.on')
}

/** Opens one of the store's calls from the list. */
export async function resume(rep: Rep, id: string): Promise<void> {
  await go(rep, visits(rep))
  // The list may not show the call yet: the click waits for it.
  await rep.page.locator(`#openList [data-visit="${id}"]`).click()
  await rep.page.locator('#v-sheet.on, dialog[open]').first().waitFor()
  await talk(rep.page, yes, rep.heard)
}
