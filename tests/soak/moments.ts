// Two acts in the same moment: while a rep signs, counts or plans, the office moves the store or the rep, or a colleague turns in the week.
// Afterwards the database has to hold what the two would have left one after the other, in either order.
import { randomUUID } from 'node:crypto'
import { aShop, now, press, raise, type Press, type Shop } from '../backend/acts.ts'
import type { Login, TestBackend } from '../backend/kit.ts'
import { aGrant, aRow, aTerritory, aVan, wrongStock, type Row } from '../backend/make.ts'
import { dice, pause, tookTooLong } from './dice.ts'

/** A store with its rep and van, and the people and places around them. */
interface Route extends Shop {
  backend: TestBackend
  south: Row
  admin: Login
  shelf: Row[]
  /** The request that has made the store's call and its documents. */
  before: Press
  invoice: Row
  own: { distributor_id: string; account_id: string }
}

type Answer = { data: any; error: { code?: string; message: string } | null } // oxlint-disable-line typescript/no-explicit-any
type Act = () => PromiseLike<Answer>
/** Makes what an act needs, and answers the act: its one request. */
type Ready = (at: Route) => Act | Promise<Act>

const day = '2026-10-14'
const week = '2026-10-16'
const ink = { signature: 'data:image/png;base64,AAAA', received_by: 'Pat', paid_by: 'cash' }

async function aRoute(backend: TestBackend): Promise<Route> {
  const at = await aShop(backend, { allow_negative_stock: true })
  const { distributor_id, store, rep } = at
  const own = { distributor_id, account_id: store.id }
  const south = await aTerritory(backend, distributor_id, { name: 'South' })
  await aVan(backend, south)
  const admin = await backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  await aRow(backend, 'rn_account_settings', { ...own, state: 'CO' })
  const shelf = [
    await aRow(backend, 'rn_account_products', { ...own, part_no: '002310' }),
    await aRow(backend, 'rn_account_products', { ...own, part_no: '77A' }),
  ]
  const before = press(at, rep, { '002310': 6, '500': 12 })
  const { docs } = await raise(rep, before)
  return { ...at, backend, south, admin, shelf, before, invoice: docs[0], own }
}

// `rpc`, `add` and `put` answer a request that isn't sent yet.
const rpc =
  ({ client }: Login, name: string, args: object): Act =>
  () =>
    client.rpc(name, args)
const add =
  ({ client }: Login, table: string, values: Row): Act =>
  () =>
    client.from(table).insert(values).select('id')
const put =
  ({ client }: Login, table: string, { id }: Row, values: Row): Act =>
  () =>
    client.from(table).update(values).eq('id', id).select('id')

const weekOf = ({ distributor_id, territory }: Route) => ({ distributor_id, territory_id: territory.id })
/** The part of a request for documents that saves their call. */
const saving = ({ p_save }: Press, more: Row = {}) => ({
  p_visit: p_save!.visit,
  p_lines: p_save!.lines,
  p_seen: p_save!.seen,
  p_gone: p_save!.gone,
  ...more,
})

async function signing({ invoice }: Route, by: Login): Promise<Act> {
  const { data: paper } = await by.client.rpc('rn_paper', { p_id: invoice.id }, { get: true })
  return rpc(by, 'rn_sign', {
    p_docs: [{ id: invoice.id, mark: paper.mark }],
    p_ink: { ...ink, ink_id: randomUUID(), signed_at: now() },
    p_payment: { id: randomUUID(), method: 'cash', amount: 127.5, received_on: day, week_ending: week },
    p_submit: { delivered_at: now(), delivered_by: by.id, doc_date: day, week_ending: week, short: paper.short },
  })
}

/** Sends held documents that were made and signed without signal. The count of their call has been sent before. */
async function landing(at: Route): Promise<Act> {
  const held = press(at, at.rep, { '002310': 2 })
  await rpc(at.rep, 'rn_visit_save', saving(held))()
  const p_docs = held.p_docs.map(doc => ({
    ...doc,
    ink: { ...ink, ink_id: randomUUID(), signed_at: `${day}T18:00:00Z` },
    payment: { id: randomUUID(), method: 'cash', amount: 42.5, received_on: day, week_ending: week },
    submit: { delivered_at: `${day}T18:00:00Z`, delivered_by: at.rep.id, doc_date: day, week_ending: week },
  }))
  return rpc(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })
}

/** Lends the store a machine from the van, on an agreement. */
async function aMachine({ backend, rep, van, own }: Route): Promise<{ machine: Row; agreement: string }> {
  const { distributor_id } = own
  await aRow(backend, 'rn_equipment_terms', { distributor_id, jurisdiction: 'CO', title: 'Loan', body: 'One.' })
  const machine = { id: randomUUID(), part_no: 'M-1', cost: 100, placed_on: day }
  const agreement = randomUUID()
  const given = { p_account: own.account_id, p_machines: [machine], p_from: van.id }
  await rpc(rep, 'rn_equipment_place', { ...given, p_agreement: { id: agreement, agreement_date: day } })()
  return { machine, agreement }
}
const collecting = ({ rep, own }: Route, { id }: Row): Act =>
  rpc(rep, 'rn_equipment_collect', { p_account: own.account_id, p_machines: [{ id }], p_on: day, p_receipt: null })

/** Saves that the store pays somebody in cash. */
async function paying({ backend, rep, own }: Route): Promise<{ line: Row; save: Act }> {
  const payee = await aRow(backend, 'rn_account_employees', { ...own, name: 'Amy', kind: 'advisor' })
  const line = { id: randomUUID(), employee_id: payee.id, payee_name: 'Amy', payout_type: 'Spiff', method: 'cash' }
  const p_run = { account_id: own.account_id, week_ending: week, run_date: day }
  const p_lines = [{ ...line, earned: 8, paid: 8 }]
  return { line, save: rpc(rep, 'rn_spiff_save', { p_run, p_lines, p_seen: [[]] }) }
}

const counting = ({ rep, van }: Route): Act =>
  rpc(rep, 'rn_count_post', {
    p_id: randomUUID(),
    p_location: van.id,
    p_lines: [{ part_no: '002310', counted: 8, seen: { '002310': 10 } }],
  })

/** What a rep does. */
const acts: Record<string, Ready> = {
  sign: at => signing(at, at.rep),
  'save a call': at => rpc(at.rep, 'rn_visit_save', saving(press(at, at.rep, { '002310': 7 }, at.before))),
  'raise paper': at => rpc(at.rep, 'rn_paper_raise', press(at, at.rep, { '77A': 3 })),
  'land held paper': landing,
  issue: ({ rep, invoice }) => put(rep, 'rn_invoices', invoice, { status: 'issued' }),
  void: async ({ rep, invoice }) => {
    await put(rep, 'rn_invoices', invoice, { status: 'issued' })()
    return put(rep, 'rn_invoices', invoice, { status: 'void' })
  },
  'take a payment': ({ rep, own }) =>
    add(rep, 'rn_payments', { ...own, method: 'cash', amount: 10, received_on: day, week_ending: week }),
  'count the van': counting,
  'receive goods': ({ rep, van }) =>
    rpc(rep, 'rn_receipt_post', { p_id: randomUUID(), p_location: van.id, p_lines: [{ part_no: '77A', qty: 5 }] }),
  'receive a load': async ({ backend, distributor_id, van, rep, admin }) => {
    const pulled = { status: 'draft', created_by: rep.id, pulled_by: admin.id, pulled_at: now() }
    const load = await aRow(backend, 'rn_stock_docs', { distributor_id, location_id: van.id, kind: 'load', ...pulled })
    const asked = { part_no: '77A', qty_requested: 7 }
    const { id } = await aRow(backend, 'rn_stock_doc_lines', { distributor_id, stock_doc_id: load.id, ...asked })
    const p_lines = [{ id, part_no: '77A', asked: 7, received: 6 }]
    return rpc(rep, 'rn_load_receive', {
      p_load: load.id,
      p_lines,
      p_seen: [{ id, qty_requested: 7, qty_received: null }],
    })
  },
  'place a machine': ({ rep, van, own }) => {
    const p_machines = [{ id: randomUUID(), part_no: 'M-1', placed_on: day }]
    return rpc(rep, 'rn_equipment_place', { p_account: own.account_id, p_machines, p_from: van.id })
  },
  'collect a machine': async at => collecting(at, (await aMachine(at)).machine),
  'take back a return': async at => {
    const { machine } = await aMachine(at)
    await collecting(at, machine)()
    return rpc(at.rep, 'rn_equipment_undo', { p_account: at.own.account_id, p_machine: machine.id, p_seen: day })
  },
  'delete a machine': async at => {
    const { machine } = await aMachine(at)
    return rpc(at.rep, 'rn_equipment_delete', { p_account: at.own.account_id, p_machine: machine.id })
  },
  'sign for a machine': async at => {
    const { machine, agreement } = await aMachine(at)
    const p_ink = { signature: ink.signature, signed_name: 'Pat', signed_at: now() }
    return rpc(at.rep, 'rn_equipment_sign', { p_paper: agreement, p_seen: [{ id: machine.id }], p_ink })
  },
  'save incentives': async at => (await paying(at)).save,
  'move incentives': async at => {
    const { line, save } = await paying(at)
    const [run] = (await save()).data.runs
    const moving = { p_run: run.id, p_seen: run.updated_at, p_lines: [line.id], p_stay: [], p_week: '2026-10-09' }
    return rpc(at.rep, 'rn_spiff_move', moving)
  },
  'change a rhythm': ({ rep, own }) => {
    const p_series = { call_frequency_weeks: 1, call_anchor: '2027-01-04' }
    const call = { id: randomUUID(), planned_on: '2027-01-04', rule_date: '2027-01-04', status: 'planned' }
    const p_calls = [{ ...call, pinned: false, sort: 0 }]
    return rpc(rep, 'rn_series_change', { p_account: own.account_id, p_seen: {}, p_series, p_gone: [], p_calls })
  },
  'approve a new store': async ({ backend, rep, admin, distributor_id, territory }) => {
    await aGrant(backend, distributor_id, 'distributor_admin', 'approve_new_account')
    const asked = { distributor_id, territory_id: territory.id, name: 'New', requested_by: rep.id, raised_by: rep.id }
    const { id } = await aRow(backend, 'rn_account_requests', asked)
    const { data } = await admin.client.from('rn_account_requests').select('updated_at').eq('id', id).single()
    const given = { p_account_no: '1', p_settings: { terms: 'cod' }, p_contacts: null }
    return rpc(admin, 'rn_account_approve', { ...given, p_id: id, p_seen: data!.updated_at })
  },
  'plan a call': ({ rep, own, territory }) =>
    add(rep, 'rn_planned_calls', { ...own, territory_id: territory.id, planned_on: '2027-01-05', pinned: true }),
}

/** What others do meanwhile. Each changes where the rep's act belongs, or whether the rep may do it. */
const changes: Record<string, Ready> = {
  'the store moves': ({ admin, store, south }) => put(admin, 'accounts', store, { territory_id: south.id }),
  'the rep moves': ({ admin, rep, south }) => put(admin, 'profiles', rep, { territory_id: south.id }),
  'the login is retired': ({ backend, rep }) => retiring(backend, rep),
  'its coverage ends': async ({ backend, admin, rep, distributor_id, territory }) => {
    const coverage = { person_id: rep.id, role: 'fieldhand', scope_kind: 'territory', scope_id: territory.id }
    const { id } = await aRow(backend, 'role_assignments', { distributor_id, ...coverage })
    await backend.sql('update profiles set territory_id = null where id = $1', [rep.id])
    return () => admin.client.from('role_assignments').delete().eq('id', id).select('id')
  },
  'the week is turned in': async ({ backend, mate, distributor_id, territory }) => {
    const its = { distributor_id, territory_id: territory.id, week_ending: week }
    const sheet = await aRow(backend, 'rn_week_checkins', its)
    return put(mate, 'rn_week_checkins', sheet, { submitted_at: now(), submitted_by: mate.id })
  },
}

const retiring = (backend: TestBackend, { id }: Login): Act => {
  const retire = 'update profiles set retired_at = now() where id = $1 returning id'
  return async () => ({ data: await backend.sql(retire, [id]), error: null })
}

const deleting = ({ admin, products }: Route, part: string): Act => {
  const { id } = products.find(({ part_no }) => part_no === part)!
  return () => admin.client.from('rn_products').delete().eq('id', id).select('id')
}

/** Saves a new call and, with it, levels of the store's shelf in this order. */
const levelling = (at: Route, by: Login, lines: Row[]): Act => {
  const p_levels = lines.map(({ id }) => ({ id, par: 4, updated_at: now() }))
  return rpc(by, 'rn_visit_save', saving(press(at, by, { '002310': 1 }), { p_levels }))
}

/** The warehouse receives a part that the store has ordered specially. */
const supplying: Ready = async ({ backend, admin, rep, own, distributor_id }) => {
  const asked = { part_no: '77A', qty: 2, requested_by: rep.id, raised_by: rep.id }
  const approved = { approved_at: now(), approved_by: admin.id }
  const warehouse = await aRow(backend, 'rn_stock_locations', { distributor_id, kind: 'warehouse', name: 'Main' })
  const doc = { distributor_id, location_id: warehouse.id, kind: 'order', status: 'draft', created_by: admin.id }
  const { id: stock_doc_id } = await aRow(backend, 'rn_stock_docs', doc)
  const line = { distributor_id, stock_doc_id, part_no: '77A', qty_requested: 2 }
  const { id } = await aRow(backend, 'rn_stock_doc_lines', line)
  const special = await aRow(backend, 'rn_special_orders', { ...own, ...asked, ...approved })
  await backend.sql('update rn_special_orders set stock_order_id = $1 where id = $2', [stock_doc_id, special.id])
  return rpc(admin, 'rn_stock_order_receive', { p_doc: stock_doc_id, p_received: [{ id, qty: 2 }] })
}

/** A rep takes over what a driver should have brought. */
const takingOver: Ready = async at => {
  const { backend, rep, own, before } = at
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [own.account_id])
  await aRow(backend, 'rn_territory_settings', { ...weekOf(at), delivery_mode: 'rep_orders' })
  return rpc(rep, 'rn_call_carry', { p_visit: before.p_visit })
}

/** More pairs of acts, on the same goods, documents or shelf. */
const couples: [words: string, one: Ready, other: Ready][] = [
  ['count the van | a colleague signs', counting, at => signing(at, at.mate)],
  [
    'save shelf levels | a colleague does, too',
    at => levelling(at, at.rep, at.shelf),
    at => levelling(at, at.mate, at.shelf.toReversed()),
  ],
  [
    'save a call | a colleague picks short',
    acts['save a call']!,
    async ({ backend, mate, invoice }) => {
      const [line] = await backend.sql('select id from rn_invoice_lines where invoice_id = $1', [invoice.id])
      return put(mate, 'rn_invoice_lines', line!, { qty: 5, qty_asked: 6 })
    },
  ],
  [
    'turn in a week | the one before is reopened',
    async at => {
      const { id } = await aRow(at.backend, 'rn_week_checkins', { ...weekOf(at), week_ending: week })
      return rpc(at.rep, 'rn_sheet_turn_in', { p_sheet: id, p_total: 0, p_cash: 0 })
    },
    async at => {
      const closed = { ...weekOf(at), week_ending: '2026-10-09', submitted_at: now() }
      const { id, submitted_at } = await aRow(at.backend, 'rn_week_checkins', closed)
      return rpc(at.mate, 'rn_sheet_reopen', { p_sheet: id, p_seen: submitted_at })
    },
  ],
  [
    'land held paper | a colleague bills a special order',
    landing,
    async at => {
      const { backend, mate, admin, own, products } = at
      const part = { distributor_id: own.distributor_id, part_no: 'SO-1', special_order: true }
      const product = await aRow(backend, 'rn_products', part)
      products.push(product)
      const asked = { part_no: 'SO-1', product_id: product.id, qty: 2, requested_by: mate.id, raised_by: mate.id }
      const approved = { approved_at: now(), approved_by: admin.id }
      const { id } = await aRow(backend, 'rn_special_orders', { ...own, ...asked, ...approved })
      await backend.sql('update rn_special_orders set fulfilled_at = now() where id = $1', [id])
      return rpc(mate, 'rn_paper_raise', press(at, mate, { 'SO-1': 2 }))
    },
  ],
  [
    'approve a new store | the login is retired',
    acts['approve a new store']!,
    ({ backend, admin }) => retiring(backend, admin),
  ],
  ['receive a stock order | the store of a special order moves', supplying, changes['the store moves']!],
  ['receive a stock order | its rep takes the delivery over', supplying, takingOver],
  ['take a delivery over | the store moves', takingOver, changes['the store moves']!],
  [
    'bill a call | its special order is turned down',
    async at => {
      const call = press(at, at.rep, { '002310': 6, '77A': 2 }, at.before)
      const { data } = await rpc(at.rep, 'rn_visit_save', saving(call))()
      const again = press(at, at.rep, { '002310': 7, '77A': 2 }, call)
      Object.assign(again.p_save!, { seen: data.visit.updated_at })
      return rpc(at.rep, 'rn_paper_raise', again)
    },
    async ({ backend, mate, own, van }) => {
      const arrived = { part_no: '77A', qty: 2, requested_by: mate.id, approved_at: now(), van_id: van.id }
      const special = await aRow(backend, 'rn_special_orders', { ...own, ...arrived, fulfilled_at: now() })
      return add(mate, 'rn_special_order_turndowns', { ...own, special_order_id: special.id, requested_by: mate.id })
    },
  ],
  ['count the van | a product on it is deleted', counting, at => deleting(at, '002310')],
  [
    'send a transfer | a product on it is deleted',
    async ({ backend, rep, van, south }) => {
      const [other] = await backend.sql('select id from rn_stock_locations where territory_id = $1', [south.id])
      const p_lines = [{ part_no: '002310', counted: 1, seen: { '002310': 10 } }]
      return rpc(rep, 'rn_transfer_send', { p_id: randomUUID(), p_from: van.id, p_to: other!.id, p_day: day, p_lines })
    },
    at => deleting(at, '002310'),
  ],
]

/** Each act of a rep together with each change by others, and the couples. */
const pairs = [
  ...couples,
  ...Object.entries(acts).flatMap(([act, one]) =>
    Object.entries(changes).map(([change, other]) => [`${act} | ${change}`, one, other] as const),
  ),
]

/**
 * Sends a request, and answers whether it did what it was for. The database may refuse it with a sentence for people (`P0001`). Any other error is a
 * fault, for instance when two acts take locks in different orders and wait for each other.
 */
async function isDone(act: Act): Promise<boolean> {
  const { data, error } = await act()
  if (tookTooLong(error)) return isDone(act)
  if (error && error.code !== 'P0001') throw new Error(error.message)
  return !error && data?.length !== 0 && !data?.moved?.length && !data?.refused && !data?.others
}

/**
 * All rows of a distributor, to be compared with those of another run: moments and ids are replaced. Two tables are left out. The rows of
 * `rn_account_tallies` are right only in their sum, and `rn_shelf_years` takes the call with the higher id for the later one of a day.
 */
async function onFile({ backend, distributor_id, ...known }: Route): Promise<string[]> {
  const tables = await backend.sql<{ name: string }>(
    `select c.relname as name from pg_class c join pg_attribute a on attrelid = c.oid and attname = 'distributor_id'
     where relnamespace = 'public'::regnamespace and relkind = 'r' and relname <> all ('{rn_account_tallies,rn_shelf_years}')`,
  )
  const all = tables.map(
    ({ name }) =>
      `select '${name} ' || jsonb_strip_nulls(to_jsonb(t))::text as row from ${name} t where distributor_id = $1`,
  )
  const rows = await backend.sql<{ row: string }>(all.join(' union all '), [distributor_id])
  const names = new Map(Object.entries(known).map(([name, { id }]: [string, any]) => [id, name])) // oxlint-disable-line typescript/no-explicit-any
  return rows
    .map(({ row }) =>
      row
        .replace(/\d{4}-\d\d-\d\dT[\d:.+]+/g, 'then')
        .replace(/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}/g, id => names.get(id) ?? '…')
        .replace(/\.[\da-f]{8}-[\da-f]{4}\b/g, ''),
    )
    .sort()
}

const today = () => new Date().toLocaleDateString('en-CA', { timeZone: 'America/Denver' })

/** Plays one pair of acts in both orders, and then so many `times` in the same moment. Throws where that leaves something else than either order. */
export async function playMoments(backend: TestBackend, seed: number, times: number): Promise<number> {
  const began = today()
  const throws = dice(seed)
  const [words, one, other] = pairs[seed % pairs.length]!
  /** Plays the pair at a new store. `meet` has the two acts done. Answers whether each was, and then all rows. */
  const play = async (meet: (one: () => Promise<boolean>, other: () => Promise<boolean>) => Promise<boolean[]>) => {
    const at = await aRoute(backend)
    const [first, second] = [await one(at), await other(at)]
    const done = await meet(
      () => isDone(first),
      () => isDone(second),
    )
    return [done.join(), ...(await onFile(at))]
  }
  const after = async (ms: number, act: () => Promise<boolean>) => {
    await pause(ms)
    return act()
  }
  try {
    const orders = [
      await play(async (first, second) => [await first(), await second()]),
      await play(async (first, second) => [await second(), await first()].reverse()),
    ]
    if (orders[0]![0] !== 'true,true') throw new Error(`One is refused whatever the other does: ${orders[0]![0]}`)
    for (let n = 0; n < times; n++) {
      const [early, late] = [throws() * 30, throws() * 30]
      const stands = await play((first, second) => Promise.all([after(early, first), after(late, second)]))
      if (orders.some(order => order.join('\n') === stands.join('\n'))) continue
      const odd = orders.map(order => [
        ...stands.filter(row => !order.includes(row)).map(row => `+ ${row}`),
        ...order.filter(row => !stands.includes(row)).map(row => `- ${row}`),
      ])
      throw new Error(
        `Neither order leaves this:\n${odd.map(rows => rows.join('\n')).join('\nand from the other one:\n')}`,
      )
    }
    const wrong = await wrongStock(backend)
    if (wrong.length) throw new Error(`What is kept differs from the movements: ${JSON.stringify(wrong)}`)
  } catch (error) {
    // Rows name the day on which they were written.
    if (today() !== began) return playMoments(backend, seed, times)
    throw new Error(`Moments ${seed}: ${words}\n${(error as Error).message}`, { cause: error })
  }
  return times
}
