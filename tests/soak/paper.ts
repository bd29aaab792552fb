// Calls of one store and their paper at random, by the requests that pages send. Several people save orders, make documents of them, and sign, pull
// and void these. Some requests were held without signal and are sent late, and any may be sent again. What a call orders has to be billed once,
// signed documents have to stay as they are, and a request that is sent again may change nothing.
import { randomUUID } from 'node:crypto'
import { aShop, now, press, type Press } from '../backend/acts.ts'
import type { Login, TestBackend } from '../backend/kit.ts'
import { aRow, said, wrongStock, type Row } from '../backend/make.ts'
import { inkOf } from '../ink.ts'
import { dice, luckBy, tookTooLong } from './dice.ts'
import { deliveryOf, inWords, layDown, settingsBy } from './settings.ts'

/** 500 is billed by its maker, and NEW is not in the catalogue. In some plays, no van carries `special`. */
const parts = ['002310', '77A', '500', 'NEW']
const special = '77A'
const [day, week] = ['2026-10-14', '2026-10-16']
/** Tables in which a repeated request may change nothing, without their prefix `rn_`. */
const books = ['visits', 'visit_lines', 'invoices', 'invoice_lines', 'invoice_totals', 'payments', 'stock_moves']

/** Answers how many acts there were; throws with all of them where a rule is broken. */
export async function playPaper(backend: TestBackend, seed: number, steps: number): Promise<number> {
  const throws = dice(seed)
  const { below, oneOf } = luckBy(throws)
  const settings = settingsBy(dice(seed + 1))
  const log = [inWords(settings)]
  let signatures = 0

  const at = await aShop(backend, settings.rules)
  const { distributor_id, territory, store, van, rep, mate, products } = at
  const own = { distributor_id, account_id: store.id }
  await layDown(backend, distributor_id, settings)
  await aRow(backend, 'rn_territory_settings', deliveryOf(distributor_id, territory.id, settings))
  await aRow(backend, 'rn_account_settings', { ...own, is_delivery: throws() < 0.6 })
  const isSpecial = throws() < 0.6
  await backend.sql('update rn_products set special_order = $2 where distributor_id = $1 and part_no = $3', [
    distributor_id,
    isSpecial,
    special,
  ])
  const keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
  const sql = (text: string) => backend.sql(text, [distributor_id])

  /** When a call was saved last. Each save is a second later than the one before. */
  let clock = Date.parse(`${day}T15:00:00Z`)
  /** Calls with their documents that were made without signal, and wait for it. */
  const held: { by: Login; asked: Press }[] = []
  /** All requests that were answered. */
  let sent: { by: Login; name: string; asked: Row }[] = []
  /** The lines that each signature was given for, by its id. */
  const signed = new Map<string, string>()

  // Two columns are left out: they say who is to be told of goods that are billed twice. After a signature was cleared, these people may be told
  // again.
  const rows = books.map(
    name =>
      `select '${name} ' || (to_jsonb(t) - '{billed_twice,unread_by}'::text[])::text as row from rn_${name} t where distributor_id = $1`,
  )
  const onFile = async () => (await sql(rows.join(' union all '))).map(({ row }) => row as string)

  /** Sends a request once more. `isLate`: other requests came between. */
  async function again({ by, name, asked }: (typeof sent)[0], isLate = false): Promise<void> {
    const before = await onFile()
    const { data, error } = await by.client.rpc(name, asked)
    if (tookTooLong(error)) return again({ by, name, asked }, isLate)
    if (error) throw new Error(`${name}, sent again: ${error.message}`)
    // Documents that were signed at first may be open by now. They follow their call again, and the answer says so.
    const { docs = [], gone = [] } = data.followed ?? {}
    if (isLate && (gone.length || docs.some((doc: Row) => doc.changes?.length))) return
    const after = await onFile()
    const changed = [...before.filter(row => !after.includes(row)), ...after.filter(row => !before.includes(row))]
    if (changed.length) throw new Error(`${name}, sent again, changes something:\n${changed.join('\n')}`)
  }

  async function send(by: Login, name: string, asked: Row): Promise<Row> {
    const { data, error } = await by.client.rpc(name, asked)
    if (tookTooLong(error)) return send(by, name, asked)
    const why = error?.message ?? data.refused?.why ?? data.followed?.refused
    if (why) throw new Error(`${name}: ${why}`)
    sent.push({ by, name, asked })
    if (data.followed) await compare(data.followed)
    if (throws() < 0.2) await again(sent.at(-1)!)
    return data
  }

  /**
   * How many of `special` the store has ordered, but for those on the documents of other calls: they lie on the van (`here`) or in the warehouse
   * (`there`), or haven't arrived (`coming`). `off`: how many it has turned down since the call was saved.
   */
  async function arrivedFor(
    documents: string[],
  ): Promise<{ here: number; there: number; coming: number; off: number }> {
    const [sums] = await backend.sql(
      `select coalesce(sum(qty) filter (where status = 'fulfilled' and van_id = $2), 0)::float as here,
         coalesce(sum(qty) filter (where status = 'fulfilled' and van_id is null), 0)::float as there,
         coalesce(sum(qty) filter (where status <> 'fulfilled'), 0)::float as coming, (
           select coalesce(sum(t.qty), 0)::float from rn_special_order_turndowns t join rn_special_orders o on o.id = special_order_id
           -- While that waits for approval, another call may have it after all.
           where t.account_id = $1 and (t.status = 'approved' or t.status = 'requested' and invoice_id <> all ($3))
             and t.requested_at > (select coalesce(v.heard_until, v.updated_at) from rn_invoices i join rn_visits v on v.id = visit_id where i.id = any ($3) limit 1)) as off
       from rn_special_orders where account_id = $1 and refused_at is null and (invoice_id is null or invoice_id = any ($3))`,
      [store.id, van.id, documents],
    )
    return sums as Awaited<ReturnType<typeof arrivedFor>>
  }

  /**
   * Checks a part that no van carries. A document bills only as many as the rep or the driver can bring. For the rest there has to be a special
   * order, or the answer has to say that there is none.
   */
  async function compareSpecial({ docs, unasked }: Row, ordered: number, billed: number): Promise<void> {
    // Somebody has let the call be billed a second time. Those documents take what the first ones wait for.
    const ids = docs.map(({ id }: Row) => id)
    if ((await backend.sql('select from rn_invoices where id = any ($1) and again', [ids])).length) return
    const { here, there, coming, off } = await arrivedFor(ids)
    for (const { id, status, changes } of docs.filter((doc: Row) => doc.changes)) {
      const [{ qty }] = (await backend.sql(
        'select coalesce(sum(qty), 0)::float as qty from rn_invoice_lines where invoice_id = $1 and part_no = $2 and qty > 0',
        [id, special],
      )) as [Row]
      const most = settings.warehouse !== 'kept' ? here + there : status === 'ordered' ? there : here
      if (qty > most)
        throw new Error(
          `${status} paper bills ${qty} × ${special}, and ${most} can be handed over: ${JSON.stringify(changes)}`,
        )
    }
    const told = Number(unasked.find((one: string) => one.endsWith(special))?.split(' ')[0] ?? 0)
    if (ordered - billed > here + there + coming + off + told)
      throw new Error(`${ordered} × ${special} are ordered, ${billed} billed, and nobody has been asked for the rest.`)
  }

  /** The documents of a call bill what it orders, or the answer tells the difference: what is missing, and what is billed beyond the order. */
  async function compare(followed: Row): Promise<void> {
    const { docs, missing, several } = followed
    if (!docs.length || several.length) return
    const figures = await backend.sql(
      `with call as (select visit_id as id from rn_invoices where id = $1), ordered as (
         select part_no, ordered < 0 as back, sum(abs(ordered)) as qty from rn_visit_lines where visit_id = (table call) group by 1, 2
       ), billed as (
         select part_no, kind = 'credit' as back, sum(abs(coalesce(qty_asked, qty))) as qty from rn_invoices i join rn_invoice_lines l on invoice_id = i.id
         where visit_id = (table call) and status <> 'void' and not private.is_again(i) group by 1, 2
       )
       select part_no, back, coalesce(o.qty, 0)::float as ordered, coalesce(b.qty, 0)::float as billed from ordered o full join billed b using (part_no, back)`,
      [docs[0].id],
    )
    const says = docs.flatMap((doc: Row) => doc.says.map((line: Row) => line.part_no))
    for (const { part_no, back, ordered, billed } of figures) {
      if (isSpecial && part_no === special && !back) {
        await compareSpecial(followed, ordered, billed)
        if (billed <= ordered) continue
      }
      const isTold = billed > ordered ? says.includes(part_no) : missing.includes(`${ordered - billed} × ${part_no}`)
      if (billed !== ordered && !isTold)
        throw new Error(`${ordered} of ${part_no} are ordered, ${billed} billed, and nobody is told.`)
    }
  }

  /** Draws one of the documents; undefined where there is none. */
  const documentWhere = async (where: string) =>
    oneOf(await sql(`select * from rn_invoices where distributor_id = $1 and ${where} order by created_at, id`)) as
      | Row
      | undefined
  const change = async (by: Login, table: string, { id }: Row, values: Row) => {
    const row = await said(by.client.from(table).update(values).eq('id', id).select())
    if (!row?.id) throw new Error(`${table} ${JSON.stringify(values)}: ${row ?? 'no row'}`)
  }

  const inkBy = (received_by: string) => ({
    ink_id: randomUUID(),
    signature: inkOf(signatures++ % 130),
    signed_at: now(),
    received_by,
  })
  const money = () => ({
    id: randomUUID(),
    method: 'cash',
    amount: 5 + below(50),
    received_on: day,
    week_ending: week,
  })
  const handover = (by: Login) => ({ delivered_at: now(), delivered_by: by.id, doc_date: day, week_ending: week })

  /** A new call with its order, or another order on a call that is there. */
  async function someOrder(by: Login): Promise<Press> {
    const calls = await sql(
      `select id, status, updated_at::text, (select coalesce(jsonb_agg(l order by sort), '[]') from rn_visit_lines l where visit_id = v.id) as lines
       from rn_visits v where distributor_id = $1 order by created_at`,
    )
    const call = throws() < 0.2 ? undefined : oneOf(calls)
    // The same order again (1), nothing any more (0), or other numbers of some parts (null).
    const times = oneOf([1, 0, null, null, null, null])
    const order: Record<string, number> = {}
    for (const part of parts) {
      const stands = call?.lines.find((line: Row) => line.part_no === part)?.ordered
      if (times === null && throws() < 0.5) order[part] = throws() < 0.3 ? 0 : below(9) - 2
      else if (stands !== undefined) order[part] = stands * (times ?? 1)
    }
    const before = call && { p_visit: call.id, p_docs: [], p_save: { visit: call, lines: call.lines } }
    const asked = press(at, by, order, before)
    asked.p_save!.visit.updated_at = new Date((clock += 1000)).toISOString()
    log.push(`  ${asked.p_visit.slice(0, 4)}: ${JSON.stringify(order)}`)
    return asked
  }
  /** The part of a request for documents that saves their call. */
  const saving = ({ p_save }: Press) => ({
    p_visit: p_save!.visit,
    p_lines: p_save!.lines,
    p_seen: p_save!.seen,
    p_gone: p_save!.gone,
  })

  const acts: Record<string, (by: Login) => Promise<unknown>> = {
    save: async by => send(by, 'rn_visit_save', saving(await someOrder(by))),
    async raise(by) {
      const asked = await someOrder(by)
      if (throws() < 0.3)
        for (const { head } of asked.p_docs)
          if (head.kind !== 'credit') Object.assign(head, { status: 'ordered', ordered_at: now() })
      if (throws() < 0.2) {
        const standing = await backend.sql(`select id from rn_invoices where visit_id = $1 and status <> 'void'`, [
          asked.p_visit,
        ])
        asked.p_beside = standing.map(({ id }) => id)
      }
      await send(by, 'rn_paper_raise', asked)
      // The answer was lost, and the device holds the request, to be sent again.
      if (throws() < 0.2) held.push({ by, asked })
    },
    async hold(by) {
      const asked = await someOrder(by)
      for (const doc of asked.p_docs) {
        const ink = throws() < 0.8 ? inkBy('Pat') : null
        Object.assign(doc, { ink, payment: ink && money(), submit: ink && throws() < 0.7 ? handover(by) : null })
        const lines = doc.lines.map(({ part_no, qty, unit_price, unit_incentive }) =>
          [part_no, qty, unit_price, unit_incentive].filter(figure => figure !== null).join(' '),
        )
        if (ink) signed.set(ink.ink_id, lines.sort().join(', '))
      }
      held.push({ by, asked })
    },
    async land() {
      const { by, asked } = held.shift() ?? {}
      if (!by || !asked) return
      const save = saving(asked)
      let answer = await send(by, 'rn_visit_save', save)
      // Somebody has saved the call since. This save is laid on top of that.
      while (answer.newer) {
        save.p_seen = answer.visit.updated_at
        save.p_visit = { ...save.p_visit, updated_at: new Date((clock += 1000)).toISOString() }
        answer = await send(by, 'rn_visit_save', save)
      }
      const { p_visit, p_docs } = asked
      if (p_docs.length) await send(by, 'rn_paper_land', { p_visit, p_docs })
    },
    async sign(by) {
      const doc = await documentWhere(`status <> 'void' and signed_at is null`)
      if (!doc) return
      const { mark } = (await by.client.rpc('rn_paper', { p_id: doc.id }).throwOnError()).data as Row
      await send(by, 'rn_sign', {
        p_docs: [{ id: doc.id, mark, customer_po: `PO ${below(99)}` }],
        p_ink: inkBy('Joe'),
        p_payment: throws() < 0.5 ? money() : null,
        p_submit: throws() < 0.5 ? handover(by) : null,
      })
    },
    async clear(by) {
      const doc = await documentWhere(`status <> 'void' and signed_at is not null`)
      if (doc) await change(by, 'rn_invoices', doc, { signature: null })
    },
    async void(by) {
      const doc = await documentWhere(`status not in ('draft', 'void')`)
      if (doc) await change(by, 'rn_invoices', doc, { status: 'void' })
    },
    async delete(by) {
      const doc = await documentWhere(`status = 'draft'`)
      if (!doc) return
      await by.client.from('rn_invoices').delete().eq('id', doc.id).throwOnError()
      // A request that had made this document would rightly make it anew.
      sent = sent.filter(({ asked }) => !JSON.stringify(asked).includes(doc.id))
    },
    async pull() {
      const doc = await documentWhere(`status = 'ordered' and signed_at is null and delivered_at is null`)
      if (!doc) return
      const [line] = await backend.sql(
        'select id, qty, qty_asked from rn_invoice_lines where invoice_id = $1 and qty > 1 order by sort',
        [doc.id],
      )
      if (line && !doc.pulled_by)
        await change(keeper, 'rn_invoice_lines', line, { qty: line.qty - 1, qty_asked: line.qty_asked ?? line.qty })
      await change(keeper, 'rn_invoices', doc, { pulled_by: doc.pulled_by ? null : keeper.id })
    },
    async 'correct the purchase order'(by) {
      const doc = await documentWhere(`status <> 'void'`)
      if (doc) await change(by, 'rn_invoices', doc, { customer_po: `PO ${below(99)}` })
    },
    async 'a special order arrives'(by) {
      const asked = { ...own, part_no: special, qty: 1 + below(4), requested_by: by.id, approved_at: now() }
      const { id } = await aRow(backend, 'rn_special_orders', asked)
      await backend.sql('update rn_special_orders set fulfilled_at = now(), van_id = $2 where id = $1', [
        id,
        throws() < 0.5 ? van.id : null,
      ])
    },
    async 'turn down'(by) {
      const arrived = await sql(
        `select id from rn_special_orders o where distributor_id = $1 and status = 'fulfilled' and invoice_id is null and refused_at is null
           and not exists (select from rn_special_order_turndowns where special_order_id = o.id) order by requested_at`,
      )
      if (!arrived.length) return
      const unwanted = { ...own, special_order_id: oneOf(arrived).id, requested_by: by.id }
      await by.client.from('rn_special_order_turndowns').insert(unwanted).throwOnError()
    },
    async 'delete a product'() {
      // No page deletes products. Whoever does it in the database spares those that stores wait for.
      const product = products.find(({ oem, part_no }) => !oem && !(isSpecial && part_no === special))
      if (!product) return
      products.splice(products.indexOf(product), 1)
      await backend.sql('delete from rn_products where id = $1', [product.id])
    },
    async again() {
      // Without requests for unsigned documents: sent late, these rightly make what is missing by then.
      const late = sent.slice(-20).filter(({ asked }) => !asked.p_docs?.some((doc: Row) => doc.ink === null))
      if (late.length) await again(oneOf(late), true)
    },
  }

  /** Throws where a rule is broken: on signed documents, on stock, or on the status of a call. */
  async function check(): Promise<void> {
    const documents = await sql(
      `select document_no, status, kind, ink_id, signed_at, ordered_at,
         (select string_agg(concat_ws(' ', part_no, trim_scale(qty), trim_scale(unit_price), trim_scale(unit_incentive)), ', ') from rn_invoice_lines where invoice_id = i.id) as lines,
         (select coalesce(sum(qty), 0) from rn_invoice_lines where invoice_id = i.id)::float as qty,
         (select coalesce(sum(qty), 0) from rn_stock_moves where invoice_id = i.id)::float as moved
       from rn_invoices i where distributor_id = $1`,
    )
    for (const { document_no, status, kind, ink_id, signed_at, ordered_at, lines, qty, moved } of documents) {
      const own = (lines ?? '').split(', ').sort().join(', ')
      if (signed_at && (signed.get(ink_id) ?? own) !== own)
        throw new Error(`${document_no} was signed for ${signed.get(ink_id)}, and bills ${own}.`)
      if (signed_at) signed.set(ink_id, own)
      const gone = kind !== 'oem' && ['issued', 'signed'].includes(status) ? qty : 0
      // A driver brings the goods from a warehouse without books.
      const isUnbooked = ordered_at && settings.warehouse !== 'kept'
      if (status !== 'ordered' && !isUnbooked && moved !== -gone)
        throw new Error(`${document_no} bills ${gone}, and ${-moved} have left.`)
    }
    // Once special orders have arrived for its store, an open call may owe nothing any more. It stays open all the same.
    const [call] = await backend.sql(
      `select id, status from rn_visits v where distributor_id = $1 and status <> private.status_by_paper(id)
         and not (status = 'open' and exists (select from rn_visit_lines where visit_id = v.id and part_no = $2 and ordered > 0))`,
      [distributor_id, isSpecial ? special : null],
    )
    if (call) throw new Error(`${call.id} is ${call.status}, and its paper says otherwise.`)
    const [line] = await sql(
      `select part_no, went::float, brought::float from rn_visits v
       join rn_visit_lines l on l.visit_id = v.id
       cross join lateral (select coalesce(delivered, ordered, 0) as went) w
       cross join lateral (
         select coalesce(sum(b.qty), 0) as brought from rn_invoices i join rn_invoice_lines b on b.invoice_id = i.id
         where i.visit_id = v.id and i.status <> 'void' and b.part_no = l.part_no) b
       where v.distributor_id = $1 and v.status = 'complete' and went <> brought and exists (select from rn_invoices where visit_id = v.id)`,
    )
    if (line)
      throw new Error(
        `${line.went} of ${line.part_no} went, says a finished call, and its paper brought ${line.brought}.`,
      )
  }

  const often = Object.entries({ save: 3, raise: 4, hold: 2, land: 2, sign: 3, pull: 2, again: 4 })
  const names = [...Object.keys(acts), ...often.flatMap(([name, more]) => Array.from({ length: more }, () => name))]
  try {
    for (let i = 0; i < steps; i++) {
      const name = oneOf(names)
      log.push(name)
      await acts[name]!(oneOf([rep, mate]))
      await check()
    }
    const wrong = await wrongStock(backend)
    if (wrong.length) throw new Error(`What is kept differs from the movements: ${JSON.stringify(wrong)}`)
  } catch (error) {
    throw new Error([`Paper ${seed}:`, ...log, String(error)].join('\n  '), { cause: error })
  }
  return steps
}
