// Two vans and a warehouse at random, by the requests that pages send: answers get lost, paper lands late, and people count in between. The shelves
// are played along, and the books have to hold what lies there wherever no paper is under way.
import { randomUUID } from 'node:crypto'
import type { Login, TestBackend } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, wrongStock, type Row } from '../backend/make.ts'
import { dice } from './dice.ts'
import { deliveryOf, inWords, layDown, settingsBy } from './settings.ts'

/** Two of them differ by zeros alone, one is written in two ways, one is billed by its maker, and one rides only where somebody has asked for it. */
const parts = ['A', '12', '0012', '0470', 'Q', 'S']
const spellings: Record<string, string[]> = { '0470': ['0470', '470'] }

interface Place {
  id: string
  name: string
  /** Who counts, sends and receives here. */
  by: Login
  shelf: Map<string, number>
  /** What went without paper: the books hear of it when it is counted. */
  missed: Set<string>
}

interface Van extends Place {
  territory_id: string
}

interface Store {
  id: string
  /** Whose rep works it. */
  van: Van
  /** Marked as one that drivers serve; `isDriven`: where there are any. */
  isMarked: boolean
  isDriven: boolean
}

type Goods = Record<string, number>

/** Paper that somebody has begun: which stock it leaves open until it is finished, in one of these ways. */
interface Paper {
  id: string
  goods: Goods
  places: Place[]
  next: [words: string, act: () => Promise<Paper | void>][]
}

const now = () => new Date().toISOString()

/** Answers how many acts there were; throws with all of them where the books say otherwise than the shelf. */
export async function playGoods(backend: TestBackend, seed: number, steps: number): Promise<number> {
  const throws = dice(seed)
  const below = (n: number) => Math.floor(throws() * n)
  const oneOf = <T>(list: readonly T[]): T => list[below(list.length)]!
  const settings = settingsBy(dice(seed + 1))
  const log = [inWords(settings)]

  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD', ...settings.rules })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order')
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  const [keeper, checker, admin, driver] = [
    await login('warehouse_manager'),
    await login('warehouse_manager'),
    await login('distributor_admin'),
    await login('driver'),
  ]
  const aPlace = ({ id }: Row, name: string, by: Login): Place => ({
    id,
    name,
    by,
    shelf: new Map(),
    missed: new Set(),
  })
  const onBooks = await layDown(backend, distributor_id, settings)
  const warehouse = aPlace(onBooks ?? { id: randomUUID() }, 'the warehouse', keeper)
  // Where nobody counts it there is always enough.
  if (!onBooks) for (const part of parts) warehouse.shelf.set(part, 1e6)
  const vans: Van[] = []
  const stores: Store[] = []
  for (const name of ['North', 'South']) {
    const territory = await aTerritory(backend, distributor_id, { name })
    const rep = await login('fieldhand', { territory_id: territory.id })
    const van = { ...aPlace(await aVan(backend, territory), name, rep), territory_id: territory.id }
    vans.push(van)
    await aRow(backend, 'rn_territory_settings', deliveryOf(distributor_id, territory.id, settings))
    for (const isMarked of name === 'North' ? [false, true] : [false]) {
      const { id } = await aStore(backend, territory)
      await aRow(backend, 'rn_account_settings', { distributor_id, account_id: id, is_delivery: isMarked })
      stores.push({ id, van, isMarked, isDriven: isMarked && settings.hasDrivers })
    }
  }
  const places = onBooks ? [warehouse, ...vans] : vans
  /** What stores have asked for, and may wait for. */
  let wanted = 0
  const products: Record<string, string> = {}
  for (const part_no of parts)
    products[part_no] = (
      await aRow(backend, 'rn_products', {
        distributor_id,
        part_no,
        part_short: part_no === '0470' ? '470' : null,
        oem: part_no === 'Q' ? 'Northfield' : null,
        special_order: part_no === 'S',
      })
    ).id

  let open: Paper[] = []

  const has = ({ shelf }: Place, part: string) => shelf.get(part) ?? 0
  const put = (place: Place, goods: Goods, by = 1) => {
    for (const [part, qty] of Object.entries(goods)) place.shelf.set(part, has(place, part) + by * qty)
  }
  const some = (most: (part: string) => number): Goods =>
    Object.fromEntries(
      parts.filter(part => throws() < 0.5 && most(part) >= 1).map(part => [part, 1 + below(most(part))]),
    )
  const written = (goods: Goods) =>
    Object.entries(goods)
      .map(([part, qty]) => `${part} ${qty}`)
      .join(', ')
  const lines = (goods: Goods, of: Row) =>
    Object.entries(goods).map(([part, qty], sort) => ({
      id: randomUUID(),
      distributor_id,
      part_no: part,
      product_id: products[part],
      sort,
      qty_requested: qty,
      ...of,
    }))

  /** An answer that is lost makes people press again. */
  async function sent<T>(press: () => PromiseLike<{ data: T; error: { message: string } | null }>): Promise<T> {
    if (throws() < 0.15) await press()
    const { data, error } = await press()
    if (error) throw new Error(error.message)
    return data
  }
  const change = async (by: Login, id: string, values: Row) => {
    const { data, error } = await by.client.from('rn_stock_docs').update(values).eq('id', id).select('id')
    if (!data?.length) throw new Error(error?.message ?? 'no row')
  }

  async function inBooks({ id }: Place): Promise<Goods> {
    const rows = await backend.sql(
      'select part_no, sum(qty)::float as qty from rn_stock_moves where location_id = $1 group by 1',
      [id],
    )
    const books: Goods = {}
    for (const { part_no, qty } of rows) {
      const part = part_no === '470' ? '0470' : part_no
      books[part] = (books[part] ?? 0) + qty
    }
    return books
  }

  async function count(place: Place): Promise<string> {
    const counted = parts.filter(() => throws() < 0.6)
    const p_id = randomUUID()
    const { data } = await place.by.client
      .from('rn_stock_on_hand')
      .select('part_no, on_hand')
      .eq('location_id', place.id)
    const p_lines = counted.map(part_no => {
      const its = data!.filter(row => (spellings[part_no] ?? [part_no]).includes(row.part_no))
      return {
        part_no,
        counted: has(place, part_no),
        seen: Object.fromEntries(its.map(row => [row.part_no, row.on_hand])),
      }
    })
    const { moved } = (await sent(() =>
      place.by.client.rpc('rn_count_post', { p_id, p_location: place.id, p_lines }),
    )) as Row
    if (moved) throw new Error(`A count says that stock has moved: ${JSON.stringify(moved)}`)
    const books = await inBooks(place)
    for (const part of counted) {
      place.missed.delete(part)
      if (books[part] !== has(place, part))
        throw new Error(`${part} was counted as ${has(place, part)}, and ${books[part]} are on file.`)
    }
    return `${counted.map(part => `${part} ${has(place, part)}`).join(', ')} at ${place.name}`
  }

  /** A van's ticket, whoever has begun it: special orders that come in join one, or begin their own. */
  function ticketOf(id: string, van: Place): Paper {
    const ticket: Paper = { id, goods: {}, places: [warehouse, van], next: [] }
    const on = () => keeper.client.from('rn_stock_doc_lines')
    const read = async () => (await on().select().eq('stock_doc_id', id).throwOnError()).data as Row[]
    const fetch = (part: string, qty: number) => {
      put(warehouse, { [part]: qty }, -1)
      ticket.goods[part] = (ticket.goods[part] ?? 0) + qty
    }
    const add = async () => {
      const part = oneOf(parts)
      if (has(warehouse, part) < 2) return ticket
      const line = { stock_doc_id: id, qty_received: 2, added_at: now(), pulled_at: now(), pulled_by: keeper.id }
      await on()
        .insert(lines({ [part]: 2 }, line))
        .throwOnError()
      fetch(part, 2)
      return ticket
    }
    const arrive = async () => {
      await change(checker, id, { verified_by: checker.id })
      if (!settings.rules.load_posts_on_verify) {
        const p_seen = await read()
        const p_lines = p_seen.map(line => ({ ...line, asked: line.qty_requested, received: line.qty_received ?? 0 }))
        await sent(() => van.by.client.rpc('rn_load_receive', { p_load: id, p_lines, p_seen }))
      }
      put(van, ticket.goods)
    }
    const discard = async () => {
      await change(van.by, id, { discard_requested_by: van.by.id })
      const { data } = await keeper.client.from('rn_stock_docs').delete().eq('id', id).select('id')
      if (data?.length !== 1) throw new Error('A load that nobody wants stays.')
      put(warehouse, ticket.goods)
    }
    const pull = async () => {
      const asked = await read()
      // Its store has turned down all that was on it.
      if (!asked.length) return
      for (const { id: line, part_no, qty_requested } of asked) {
        const qty = Math.min(throws() < 0.2 ? 1 : qty_requested, has(warehouse, part_no))
        await on().update({ qty_received: qty }).eq('id', line).throwOnError()
        fetch(part_no, qty)
      }
      await change(keeper, id, { pulled_by: keeper.id })
      ticket.next = [
        ['verified', arrive],
        ['verified', arrive],
        ['discarded', discard],
        ['added to', add],
      ]
      return ticket
    }
    ticket.next = [['pulled', pull]]
    return ticket
  }

  async function load(van: Place, goods: Goods): Promise<string> {
    const id = randomUUID()
    const at = { id, distributor_id, location_id: van.id, kind: 'load', status: 'draft' }
    await van.by.client.from('rn_stock_docs').insert(at).throwOnError()
    const asked = lines(goods, { stock_doc_id: id })
    if (asked.length) await van.by.client.from('rn_stock_doc_lines').insert(asked).throwOnError()
    return `${written(goods)} for ${van.name}`
  }

  async function findTickets(): Promise<void> {
    const tickets = await backend.sql(
      `select id, location_id from rn_stock_docs where distributor_id = $1 and kind = 'load' and status = 'draft' order by created_at, id`,
      [distributor_id],
    )
    for (const { id, location_id } of tickets)
      if (!open.some(paper => paper.id === id))
        open.push(
          ticketOf(
            id,
            vans.find(van => van.id === location_id)!,
          ),
        )
  }

  /** A store asks for a part: once approved it comes off the shelf where there is enough of it, else by the next stock order. */
  async function special(): Promise<Paper> {
    const [{ id: account_id, van }, part, qty] = [oneOf(stores), oneOf(parts), 1 + below(5)]
    const id = randomUUID()
    const part_no = oneOf(spellings[part] ?? [part])
    const asked = { id, distributor_id, account_id, requested_by: van.by.id, qty, part_no }
    await van.by.client.from('rn_special_orders').insert(asked).throwOnError()
    wanted += qty
    return decided(id, 'rn_special_orders', { [part]: qty })
  }

  /** What has arrived for a store, and it doesn't want any more. */
  async function turnDown(): Promise<Paper | undefined> {
    const arrived = await backend.sql(
      `select id, account_id, part_no, qty::float from rn_special_orders o
       where distributor_id = $1 and status = 'fulfilled' and invoice_id is null and refused_at is null
         and not exists (select from rn_special_order_turndowns where special_order_id = o.id and status = 'requested')
       order by requested_at, qty`,
      [distributor_id],
    )
    if (!arrived.length) return
    const { id: special_order_id, account_id, part_no, qty } = oneOf(arrived)
    const { by } = stores.find(store => store.id === account_id)!.van
    const asked = { id: randomUUID(), distributor_id, account_id, special_order_id, requested_by: by.id }
    const { data } = await by.client.from('rn_special_order_turndowns').insert(asked).select('status').throwOnError()
    if (data[0]!.status === 'approved') return
    return decided(asked.id, 'rn_special_order_turndowns', { [part_no]: qty })
  }

  function decided(id: string, table: string, goods: Goods): Paper {
    const say = async (values: Row) => {
      await admin.client.from(table).update(values).eq('id', id).throwOnError()
    }
    return {
      id,
      goods,
      places: [],
      next: [
        ['approved', () => say({ approved_at: now() })],
        ['approved', () => say({ approved_at: now() })],
        ['declined', () => say({ declined_at: now() })],
      ],
    }
  }

  /** Another rep works the store from now on, or a driver brings its goods, or no longer. */
  async function handOver(): Promise<string> {
    const store = oneOf(stores)
    if (throws() < 0.5) {
      store.isMarked = !store.isMarked
      store.isDriven = store.isMarked && settings.hasDrivers
      const to = { is_delivery: store.isMarked }
      await admin.client.from('rn_account_settings').update(to).eq('account_id', store.id).throwOnError()
    } else {
      store.van = vans.find(van => van !== store.van)!
      const to = { territory_id: store.van.territory_id }
      await admin.client.from('accounts').update(to).eq('id', store.id).throwOnError()
    }
    return `${stores.indexOf(store)} ${store.isDriven ? 'by drivers' : 'by its rep'} of ${store.van.name}`
  }

  /** Without a warehouse nothing is received: what has been asked for comes to the rep. What its maker bills counts where a van has it on its books. */
  async function fill(): Promise<string> {
    const approved = await backend.sql(
      `select o.id, v.id as van_id, p.part_no, o.qty::float, p.oem is null or private.stock_of(v.id, p.id::text, $1) is not null as counts
       from rn_special_orders o join accounts a on a.id = account_id
       join rn_stock_locations v on v.territory_id = a.territory_id
       join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
       where o.distributor_id = $1 and o.status = 'approved' order by requested_at, o.qty`,
      [distributor_id],
    )
    for (const { id, van_id, part_no, qty, counts } of approved) {
      await admin.client.from('rn_special_orders').update({ fulfilled_at: now() }).eq('id', id).throwOnError()
      const van = vans.find(one => one.id === van_id)!
      put(van, { [part_no]: qty })
      if (!counts) van.missed.add(part_no)
    }
    return approved.map(({ part_no, qty }) => `${part_no} ${qty}`).join(', ')
  }

  async function supply(): Promise<string> {
    if (!onBooks) return fill()
    const specials = ((await keeper.client.rpc('rn_stock_order_specials').throwOnError()).data as Row[]).filter(
      ({ status }) => status === 'approved',
    )
    const goods = some(() => 10)
    for (const { part_no, qty } of specials) {
      const part = part_no === '470' ? '0470' : part_no
      goods[part] = (goods[part] ?? 0) + qty
    }
    if (!Object.keys(goods).length) return 'nothing'
    const p_lines = Object.entries(goods).map(([part_no, qty]) => ({ part_no, product_id: products[part_no], qty }))
    const order = { p_id: randomUUID(), p_notes: '', p_lines, p_specials: specials.map(({ id }) => id) }
    const p_doc = await sent(() => keeper.client.rpc('rn_stock_order_place', order))
    const { data } = await keeper.client.from('rn_stock_doc_lines').select().eq('stock_doc_id', p_doc).throwOnError()
    const p_received = data.map(({ id, part_no, qty_requested }) => {
      if (throws() < 0.2) goods[part_no] = below(qty_requested)
      return { id, qty: goods[part_no] }
    })
    await sent(() => keeper.client.rpc('rn_stock_order_receive', { p_doc, p_received }))
    put(warehouse, goods)
    return written(goods)
  }

  /** What has arrived for a store reaches it, whatever became of the tickets and the paper that it was on, and nothing of it is lost on the way. */
  async function findStranded(): Promise<void> {
    for (const part of parts) {
      const lacks = Math.max(0, 90 - has(warehouse, part))
      if (lacks) await receive({ [part]: lacks })
    }
    for (const van of vans) await load(van, Object.fromEntries(parts.map(part => [part, 20])))
    await findTickets()
    await finish()
    const waiting = (store: Store) =>
      backend.sql(
        `select p.part_no, van_id, sum(qty)::float as qty
         from rn_special_orders o join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
         where account_id = $1 and fulfilled_at is not null and refused_at is null and invoice_id is null group by 1, 2`,
        [store.id],
      )
    for (const store of stores)
      for (let left = await waiting(store), tries = 0; left.length; left = await waiting(store)) {
        if (++tries > 30) throw new Error(`Nobody brings ${JSON.stringify(left)}.`)
        const [{ part_no, qty, van_id }] = left as [Row]
        const goods: Goods = { [part_no]: qty }
        const lies = vans.find(({ id }) => id === van_id)
        // What no van carries is brought by whoever has it; of other parts a driver takes what lies in the building. Without one he brings what its rep has.
        if (store.isDriven && !(lies && part_no === 'S' && (onBooks || lies !== store.van)))
          await begin('at last a delivery', await delivery(store, goods))
        else if (lies === store.van) await begin('at last a sale', await sale(false, store, goods))
        // Its load came short.
        else if (lies && has(lies, part_no) < qty) await load(lies, { [part_no]: 20 })
        else if (lies) {
          const sent = await transfer(lies, store.van, goods)
          if (sent) await begin('at last a transfer', sent)
          else await count(lies)
        } else await load(store.van, {})
        await findTickets()
        await finish()
      }
    const [{ qty }] = (await backend.sql(
      'select coalesce(sum(qty), 0)::float as qty from rn_special_orders where distributor_id = $1',
      [distributor_id],
    )) as [Row]
    if (qty !== wanted) throw new Error(`Stores have asked for ${wanted}, and ${qty} are on file.`)
  }

  async function transfer(
    from = oneOf(vans),
    to = vans.find(van => van !== from)!,
    goods = some(part => Math.min(4, has(from, part))),
  ): Promise<Paper | undefined> {
    if (!Object.keys(goods).length) return
    const id = randomUUID()
    const p_lines = Object.entries(goods).map(([part_no, counted]) => ({ part_no, counted }))
    const sheet = { p_id: id, p_from: from.id, p_to: to.id, p_day: now().slice(0, 10), p_lines }
    const out = (await sent(() => from.by.client.rpc('rn_transfer_send', sheet))) as Row
    // The books may hold less than the van does, until it is counted.
    if (!out.doc) return
    put(from, goods, -1)
    const act = async (by: Login, name: 'sign' | 'decline', status: string) => {
      const { doc } = (await sent(() => by.client.rpc(`rn_transfer_${name}`, { p_id: id }))) as Row
      if (doc.status !== status) throw new Error(`A transfer is ${doc.status}, not ${status}.`)
    }
    const sign = async () => {
      await act(to.by, 'sign', 'posted')
      put(to, goods)
    }
    const decline = async () => {
      await act(oneOf([from, to]).by, 'decline', 'void')
      put(from, goods)
    }
    return {
      id,
      goods,
      places: [from, to],
      next: [
        ['signed for', sign],
        ['signed for', sign],
        ['declined', decline],
      ],
    }
  }

  /** What the maker bills goes on a slip of its own, and what somebody has to ask for on no paper by chance. */
  const onOnePaper = (goods: Goods): Goods => {
    const isSlip = 'Q' in goods && throws() < 0.5
    return Object.fromEntries(Object.entries(goods).filter(([part]) => part !== 'S' && (part === 'Q') === isSlip))
  }

  /** A call at a store, or more on one `before`, and the document of what it orders now. */
  function paperFor({ id: account_id, van }: Store, goods: Goods, before?: { visit: Row; rows: Row[] }) {
    const [id, visit_id, day] = [randomUUID(), String(before?.visit.id ?? randomUUID()), now().slice(0, 10)]
    const at = { distributor_id, account_id, territory_id: van.territory_id }
    const visit = {
      id: visit_id,
      ...at,
      visit_date: day,
      week_ending: day,
      source: 'app',
      status: 'open',
      visited_by: van.by.id,
      updated_at: now(),
    }
    const rows = structuredClone(before?.rows ?? [])
    const lines = Object.entries(goods).map(([part, qty], sort) => {
      const product_id = products[part]
      let row = rows.find(one => one.product_id === product_id)
      if (!row) {
        const part_no = oneOf(spellings[part] ?? [part])
        rows.push(
          (row = { id: randomUUID(), visit_id, distributor_id, product_id, ordered: 0, sort: rows.length, part_no }),
        )
      }
      row.ordered += qty
      return {
        id: randomUUID(),
        distributor_id,
        invoice_id: id,
        visit_line_id: row.id,
        part_no: row.part_no,
        product_id,
        sort,
        qty,
      }
    })
    const paper = {
      head: {
        id,
        kind: 'Q' in goods ? 'oem' : 'product',
        ...at,
        visit_id,
        week_ending: day,
        doc_date: day,
        raised_by: van.by.id,
      },
      lines,
      ink: null,
      payment: null,
      submit: null,
    }
    return { id, visit_id, day, visit, rows, paper }
  }
  type Call = ReturnType<typeof paperFor>

  /** Out of the building: pulled there, and signed for at the store's door. */
  async function delivery(
    store = oneOf(stores),
    goods = onOnePaper(some(part => Math.min(5, has(warehouse, part)))),
    before?: Call,
  ): Promise<Paper | undefined> {
    if (!store.isDriven || !Object.keys(goods).length) return
    let call = paperFor(store, goods, before)
    const { id, visit_id, visit, rows, paper } = call
    const head = { ...paper.head, status: 'ordered', ordered_at: now() }
    const p_save = { visit, lines: rows, seen: before?.visit.updated_at ?? '-infinity', gone: [] }
    const said = (await sent(() =>
      store.van.by.client.rpc('rn_paper_raise', { p_visit: visit_id, p_docs: [{ ...paper, head }], p_save }),
    )) as Row
    if (said.refused || !said.docs?.[0].made) throw new Error(`A delivery is refused: ${JSON.stringify(said)}`)
    const of = (by: Login, values: Row) => by.client.from('rn_invoices').update(values).eq('id', id).throwOnError()
    // Its store may be handed to somebody else on the way.
    const itsRep = () => (settings.repsDeliver ? [store.van.by] : [])
    const first = oneOf([keeper, ...itsRep()])
    const puller = () => (first === store.van.by ? first : keeper)
    const delivered: Paper = { id, goods, places: [warehouse], next: [] }
    let hasSecond = false
    /** What is pulled stays as it is, so this takes a document of its own. */
    const orderMore = async () => {
      hasSecond = true
      await begin('a second delivery', await delivery(store, undefined, call))
    }
    /** Until then the document follows its call. */
    const change = async () => {
      const extra = some(part => ((part === 'Q') === 'Q' in goods && part !== 'S' ? 3 : 0))
      call = paperFor(store, extra, call)
      await sent(() => store.van.by.client.rpc('rn_visit_save', { p_visit: call.visit, p_lines: call.rows }))
      for (const [part, qty] of Object.entries(extra)) goods[part] = (goods[part] ?? 0) + qty
      return delivered
    }
    const asked: Goods = {}
    /** Some of a part isn't there, or has turned up again. */
    const pickShort = async () => {
      const part = oneOf(Object.keys(goods))
      const qty_asked = (asked[part] ??= goods[part]!)
      goods[part] = below(qty_asked + 1)
      await keeper.client
        .from('rn_invoice_lines')
        .update({ qty: goods[part], qty_asked })
        .eq('invoice_id', id)
        .eq('product_id', products[part])
        .throwOnError()
      delivered.next = [
        ['pulled', pull],
        ['picked short', pickShort],
      ]
      return delivered
    }
    let pulled: Goods = {}
    const pull = async () => {
      pulled = { ...goods }
      if (Object.entries(pulled).some(([part, qty]) => has(warehouse, part) < qty)) {
        await of(store.van.by, { status: 'void' })
        return
      }
      await of(puller(), { pulled_by: puller().id })
      put(warehouse, pulled, -1)
      const more = async () => {
        await orderMore()
        delivered.next = [['signed for', sign]]
        return delivered
      }
      delivered.next = [
        ['signed for', sign],
        ['signed for', sign],
        ['refused in part', refuse],
        ['taken over', takeOver],
        ['put back', putBack],
        // What its rep has pulled himself goes on following its call.
        ...(puller() === keeper ? [['followed by more', more] as Paper['next'][number]] : []),
      ]
      return delivered
    }
    /** They don't take all of it at the door. */
    let back: Goods = {}
    const refuse = async () => {
      const part = oneOf(Object.keys(goods))
      const [was, qty_asked] = [goods[part]!, (asked[part] ??= goods[part]!)]
      goods[part] = below(was + 1)
      back[part] = (back[part] ?? 0) + was - goods[part]
      await puller()
        .client.from('rn_invoice_lines')
        .update({ qty: goods[part], qty_asked, qty_back: back[part] })
        .eq('invoice_id', id)
        .eq('product_id', products[part])
        .throwOnError()
      return delivered
    }
    const putBack = async () => {
      await of(puller(), { pulled_by: null })
      put(warehouse, pulled)
      back = {}
      delivered.next = [['pulled', pull]]
      return delivered
    }
    const takeBack = async () => {
      await of(store.van.by, { status: 'void' })
      put(warehouse, pulled)
      passVans(1)
    }
    /** Without a warehouse its special orders have been with the rep. */
    let offVans: Row[] = []
    const passVans = (by: number) => {
      for (const { van_id, part_no, qty, was_short } of offVans) {
        const van = vans.find(one => one.id === van_id)!
        put(van, { [part_no]: qty }, by)
        // Whether a count has missed these or others the next one tells.
        if (was_short) van.missed.add(part_no)
      }
    }
    const leaveVans = async () => {
      offVans = await backend.sql(
        `select van_id, p.part_no, o.qty::float, exists (
           select from rn_stock_moves c
           where c.location_id = van_id and c.product_id = p.id and c.reason = 'count' and c.qty < 0 and c.occurred_at > fulfilled_at) as was_short
         from rn_special_orders o
         join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id) where invoice_id = $1`,
        [id],
      )
      passVans(-1)
    }
    /** The rep brings it himself, while what waits for the store is still on its way to his van. */
    const takeOver = async () => {
      await of(store.van.by, { status: 'void' })
      put(warehouse, pulled)
      await sent(() => store.van.by.client.rpc('rn_call_carry', { p_visit: visit_id }))
      await begin('taken over', await sale(false, store, undefined, call, true))
    }
    const sign = async () => {
      await signFor(oneOf([driver, ...itsRep()]), id)
      if (!onBooks) await leaveVans()
      put(warehouse, back)
      for (const [part, qty] of Object.entries(back)) pulled[part]! -= qty
      if (hasSecond) return
      if (throws() < 0.3) return orderMore()
      if (throws() < 0.3) return takeBack()
      if (throws() > 0.3) return
      await of(store.van.by, { signed_on_paper: false })
      delivered.next = [
        ['signed for again', () => signFor(driver, id)],
        ['taken back without its ink', takeBack],
      ]
      return delivered
    }
    delivered.next = [
      ['pulled', pull],
      ['changed', change],
      ['picked short', pickShort],
      ['taken over', takeOver],
    ]
    return delivered
  }

  async function signFor(by: Login, id: string): Promise<void> {
    const { mark } = (await by.client.rpc('rn_paper', { p_id: id }).throwOnError()).data as Row
    const day = now().slice(0, 10)
    const p_ink = { ink_id: randomUUID(), signed_on_paper: true, signed_at: now(), received_by: 'Joe' }
    const p_submit = { delivered_at: now(), delivered_by: by.id, doc_date: day, week_ending: day }
    await sent(() => by.client.rpc('rn_sign', { p_docs: [{ id, mark }], p_ink, p_payment: null, p_submit }))
  }

  /** Signed on the device, and sent at once or when the signal is back, by whoever works the store then. A test's goods stay where they are. */
  async function sale(
    isTest: boolean,
    store = oneOf(stores),
    goods = onOnePaper(some(part => Math.min(5, has(store.van, part)))),
    before?: Call,
    isCarried = false,
  ): Promise<Paper | undefined> {
    if ((store.isDriven && !isCarried && !goods.S) || !Object.keys(goods).length) return
    const { van } = store
    const call = paperFor(store, goods, before)
    const { id, visit_id, day, visit, rows, paper: drawn } = call
    const paper = {
      ...drawn,
      ink: { ink_id: randomUUID(), signature: 'data:image/png;base64,', signed_at: now(), received_by: 'Joe' },
      submit: { delivered_at: now(), delivered_by: van.by.id, doc_date: day, week_ending: day },
    }
    const { data: sealed } = await van.by.client
      .from('rn_van_seals')
      .select()
      .eq('territory_id', van.territory_id)
      .single()
    if (!isTest) put(van, goods, -1)

    const change = (values: Row) => store.van.by.client.from('rn_invoices').update(values).eq('id', id).throwOnError()
    const giveBack = async () => {
      await change({ status: 'void' })
      put(van, goods)
    }
    const clear = async () => {
      await sent(() => admin.client.rpc('rn_purge_documents', { p_ids: [id] }))
    }
    const sold: Paper = { id, goods, places: [van], next: [] }
    const land = async () => {
      const { client } = store.van.by
      await sent(() => client.rpc('rn_visit_save', { p_visit: visit, p_lines: rows }))
      const landed = { p_visit: visit_id, p_docs: [paper], p_seal: sealed?.seal }
      const said = (await sent(() => client.rpc('rn_paper_land', landed))) as Row
      if (said.refused) throw new Error(`Paper is refused: ${JSON.stringify(said.refused)}`)
      if (isTest) return { ...sold, next: [['cleared', clear]] } satisfies Paper
      if (throws() < 0.2) return giveBack()
      if (throws() < 0.2) {
        await change({ signature: null })
        sold.next = [
          ['signed for again', () => signFor(store.van.by, id)],
          ['given back without its ink', giveBack],
        ]
        return sold
      }
      if (throws() < 0.3) await begin('a second sale', await sale(false, store, undefined, call))
    }
    sold.next = [['sent', land]]
    return sold
  }

  async function receive(goods: Goods): Promise<string> {
    if (!onBooks) return 'nothing'
    const p_lines = Object.entries(goods).map(([part_no, qty]) => ({ part_no, qty }))
    const p_id = randomUUID()
    await sent(() => keeper.client.rpc('rn_receipt_post', { p_id, p_location: warehouse.id, p_lines }))
    put(warehouse, goods)
    return written(goods)
  }

  async function goOn(paper: Paper, [words, act] = oneOf(paper.next)): Promise<void> {
    log.push(`${written(paper.goods)} at ${paper.places.map(({ name }) => name).join(' and ')}: ${words}`)
    open = open.filter(other => other !== paper)
    const next = await act()
    if (next) open.push(next)
  }

  const finish = async () => {
    while (open.length) await goOn(open[0]!, open[0]!.next[0])
  }

  async function compare(): Promise<void> {
    for (const place of places) {
      const books = await inBooks(place)
      const isOpen = (part: string) =>
        place.missed.has(part) || open.some(({ goods, places: its }) => its.includes(place) && part in goods)
      for (const part of parts)
        if (!isOpen(part) && (books[part] ?? 0) !== has(place, part))
          throw new Error(`${place.name} has ${has(place, part)} of ${part}, and ${books[part] ?? 0} are on file.`)
    }
    if (!onBooks) return
    // What has arrived for stores lies there for nobody else, but for what was fetched of it.
    const free = await backend.sql(
      `with special as (
         select o.*, private.part_of(product_id, part_no, distributor_id) as part from rn_special_orders o
         where distributor_id = $1 and fulfilled_at is not null and refused_at is null
       ), fetched as (
         -- The oldest go first, wherever they lie.
         select s.*, (select coalesce(sum(l.qty), 0) from rn_invoice_lines l
                      where l.invoice_id = i.id and private.part_of(l.product_id, l.part_no, $1) = part)
           - sum(s.qty) over (partition by i.id, part order by fulfilled_at, s.id) + s.qty as goes
         from special s join rn_invoices i on i.id = invoice_id and pulled_at is not null
       ), waits as (
         select part, qty from special where van_id is null
         union all
         select part, -greatest(0, least(qty, goes)) from fetched where van_id is null
         union all
         select part, -least(s.qty, coalesce(qty_received, qty_requested))
         from special s join rn_stock_doc_lines l on l.special_order_id = s.id join rn_stock_docs d on d.id = l.stock_doc_id
         where s.van_id is null and d.status = 'draft' and private.left_at(d, l) is not null
       )
       select p.part_no, private.free_stock($2, p.id::text, $1)::float as qty,
         (select coalesce(sum(qty), 0)::float from waits where part = p.id::text) as waits
       from rn_products p where distributor_id = $1`,
      [distributor_id, warehouse.id],
    )
    for (const { part_no, qty, waits } of free) {
      const lie = has(warehouse, part_no)
      if (!warehouse.missed.has(part_no) && qty !== lie - waits)
        throw new Error(`${lie} of ${part_no} lie in the warehouse, ${waits} for stores, and ${qty} are free.`)
    }
  }

  const begin = async (words: string, paper: Paper | undefined) => {
    if (!paper) return
    log.push(`${words}: ${written(paper.goods)} at ${paper.places.map(({ name }) => name).join(' and ')}`)
    open.push(paper)
  }
  const acts: (() => Promise<unknown>)[] = [
    async () => log.push(`counted: ${await count(oneOf(places))}`),
    async () => log.push(`counted: ${await count(oneOf(places))}`),
    async () => log.push(`received: ${await receive(some(() => 20))}`),
    async () => log.push(`ordered and received: ${await supply()}`),
    async () => begin('a special order', await special()),
    async () => begin('turned down', await turnDown()),
    async () => log.push(`handed over: ${await handOver()}`),
    async () =>
      log.push(
        `a load: ${await load(
          oneOf(vans),
          some(part => Math.min(9, has(warehouse, part))),
        )}`,
      ),
    async () => begin('a transfer', await transfer()),
    async () => begin('a sale', await sale(false)),
    async () => begin('a test', await sale(true)),
    async () => begin('a delivery', await delivery()),
    async () => {
      const [place, part] = [oneOf(places), oneOf(parts)]
      if (!has(place, part)) return
      put(place, { [part]: 1 }, -1)
      place.missed.add(part)
      log.push(`broken: ${part} at ${place.name}`)
    },
  ]
  try {
    await receive(some(() => 20))
    for (let i = 0; i < steps; i++) {
      await (open.length && throws() < 0.45 ? goOn(oneOf(open)) : oneOf(acts)())
      await findTickets()
      await compare()
    }
    while (open.length) await goOn(open[0]!)
    await findStranded()
    await compare()
    const wrong = await wrongStock(backend)
    if (wrong.length) throw new Error(`What is kept differs from the movements: ${JSON.stringify(wrong)}`)
  } catch (error) {
    throw new Error([`Goods ${seed}:`, ...log, String(error)].join('\n  '), { cause: error })
  }
  return log.length
}
