// A rep's day at a few stores, with calls and paper as the visit page makes them: every id comes from the device.
import { randomUUID } from 'node:crypto'
import type { Page } from 'playwright-core'
import type { DocumentsJob, DocumentsLabel, HeldDocument, VisitJob, VisitLabel } from '../../public/data/index.ts'
import type { Login, TestBackend } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan } from '../backend/make.ts'
import type { Tools } from './kit.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

export interface Store {
  id: string
  name: string
  distributor_id: string
  territory_id: string
  shelf: { id: string; part_no: string; product_id?: string | null }[]
}
export interface Round {
  distributor: string
  territory: string
  van: string
  rep: Login
  stores: Store[]
}

export async function aRound(backend: TestBackend, names: string[], parts?: string[]): Promise<Round> {
  const { id: distributor } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id: distributor, document_prefix: 'MS' })
  await aGrant(backend, distributor, 'fieldhand', 'invoice')
  const territory = await aTerritory(backend, distributor)
  const van = await aVan(backend, territory)
  const rep = await backend.login({
    role: 'fieldhand',
    distributor_id: distributor,
    territory_id: territory.id,
    name: 'Rae',
  })
  const round: Round = { distributor, territory: territory.id, van: van.id, rep, stores: [] }
  for (const name of names) await anotherStore(backend, round, name, parts)
  return round
}

export async function anotherStore(
  backend: TestBackend,
  { distributor, territory, stores }: Round,
  name: string,
  parts = ['K7-5', 'K9-1'],
): Promise<Store> {
  const store = await aStore(backend, { id: territory, distributor_id: distributor }, { name })
  const shelf = []
  for (const [sort, part_no] of parts.entries())
    shelf.push(
      await aRow(backend, 'rn_account_products', {
        distributor_id: distributor,
        account_id: store.id,
        part_no,
        par: 6,
        sort,
      }),
    )
  stores.push({ ...store, shelf } as unknown as Store)
  return stores.at(-1)!
}

export interface Count {
  label: VisitLabel
  payload: VisitJob & { born: boolean }
}

/** A call that counts these figures on the store's shelf, and orders as many. `known`: an earlier save of the same call. */
export function aCount(store: Store, rep: Login, day: string, figures: number[], known?: VisitJob): Count {
  const visit = known?.head.id ?? randomUUID()
  const { id: account_id, distributor_id, territory_id } = store
  const rows = figures.map((figure, i) => {
    const { part_no, product_id = null } = store.shelf[i]!
    return {
      id: known?.rows.find(row => row.part_no === part_no)?.id ?? randomUUID(),
      visit_id: visit,
      distributor_id,
      part_no,
      product_id,
      par_at_visit: 6,
      counted: figure,
      suggested: 6 - figure,
      ordered: figure,
      lost_qty: null,
      lost_unit_value: null,
      note: null,
      sort: i,
    }
  })
  return {
    label: { account: store.name, visit_date: day, lines: rows.length, visit_id: visit },
    payload: {
      head: {
        id: visit,
        account_id,
        distributor_id,
        territory_id,
        visit_date: day,
        week_ending: day,
        notes: null,
        source: 'app',
        status: 'open',
        visited_by: rep.id,
        updated_at: new Date().toISOString(),
        outcome: null,
        outcome_reason: null,
      },
      rows,
      parRows: [],
      newShelfRows: [],
      born: !known,
    },
  }
}

export interface HeldPaper {
  label: DocumentsLabel
  payload: DocumentsJob & { docs: HeldDocument[] }
}

/**
 * The call's paper, made without signal: an invoice, and an OEM slip without prices. `oem` names the parts of the slip; without it, both have all
 * parts.
 */
export function somePaper(
  { payload: { head, rows }, label: { account, visit_date, visit_id } }: Count,
  rep: Login,
  oem?: string[],
): HeldPaper {
  const { account_id, distributor_id, territory_id } = head
  const rowsOn = (kind: string) =>
    oem ? rows.filter(row => row.ordered && oem.includes(row.part_no) === (kind === 'oem')) : rows
  const kinds = ['product', 'oem'].filter(kind => rowsOn(kind).length)
  const docs = kinds.map((kind): HeldDocument => {
    const id = randomUUID()
    const unit_price = kind === 'oem' ? null : 10
    return {
      head: {
        id,
        account_id,
        distributor_id,
        territory_id,
        visit_id,
        raised_by: rep.id,
        kind,
        doc_date: visit_date,
        week_ending: visit_date,
      },
      lines: rowsOn(kind).map((row, sort) => ({
        id: randomUUID(),
        invoice_id: id,
        distributor_id,
        visit_line_id: row.id,
        part_no: row.part_no,
        qty: row.ordered ?? 0,
        unit_price,
        sort,
      })),
      ink: null,
      payment: null,
      submit: null,
    }
  })
  return {
    label: { account, account_id, visit_date, docs: docs.length, visit_id },
    payload: { account_id, visitId: visit_id, docs },
  }
}

/** A signature and a payment for a held document. If the document has a payment already, that payment gets the new amount. */
export function sign({ head, payment }: HeldDocument, by: string, amount = 25): Pick<HeldDocument, 'ink' | 'payment'> {
  const { account_id, distributor_id, territory_id, doc_date } = head
  const received_on = doc_date!
  return {
    ink: { signature: 'data:image/png;base64,AAAA', signed_at: new Date().toISOString(), received_by: by },
    payment:
      head.kind === 'oem'
        ? null
        : {
            id: payment?.id ?? randomUUID(),
            distributor_id,
            account_id,
            territory_id,
            invoice_id: head.id,
            method: 'check',
            amount,
            received_on,
            week_ending: received_on,
          },
  }
}

export const submit = ({ head }: HeldDocument, rep: Login): HeldDocument['submit'] => ({
  status: 'signed',
  delivered_at: new Date().toISOString(),
  delivered_by: rep.id,
  doc_date: head.doc_date!,
})

/** Saves a call in a page as the count sheet does. `lost`: neither the server nor the device has taken it. */
export async function save(
  { data, client }: Tools,
  { label, payload }: Count,
): Promise<{ told: 'sent' | 'held' | 'refused' | 'lost'; visit: string; why?: string }> {
  const sent = await data.rnSendVisitJob(client, payload)
  const visit = payload.head.id
  if (sent.ok) return { told: 'sent', visit }
  if (!sent.offline) return { told: 'refused', visit, why: sent.where + sent.error }
  // A call that was begun on this device is the same as one that is already held for its store and day. A call that was opened from the list keeps
  // its own id: its lines may be in the database, and would otherwise move to the other call.
  const counts = (await data.rnOutbox.all()).filter(job => job.kind === 'visit-save')
  const held = counts.find(
    ({ payload: { head } }) =>
      head.id === visit ||
      (payload.born && head.account_id === payload.head.account_id && head.visit_date === payload.head.visit_date),
  )
  if (!held) return { told: (await data.rnOutbox.add('visit-save', label, payload)) ? 'held' : 'lost', visit }
  const {
    head: { id },
    strays = [],
  } = held.payload
  // This save may have landed, with only its answer lost. So `strays` names its id, for the database to put both together.
  payload.strays = id === visit ? strays : [...strays, { id: visit, updated_at: payload.head.updated_at! }]
  payload.head.id = label.visit_id = id
  for (const row of payload.rows) row.visit_id = id
  const taken = await data.rnOutbox.update({
    ...held,
    label,
    payload,
    at: Date.now(),
    status: 'held',
    attempts: 0,
    lastError: null,
  })
  return { told: taken ? 'held' : 'lost', visit: id }
}

/** The store signs the printed copy of the one document that was made without signal. */
export async function signOnPaper(page: Page): Promise<void> {
  await page.locator('#heldDocs [data-act=sign]').click()
  await page.locator('#hsBy').fill('Pat')
  await page.locator('#hsPaper').click()
  await page.locator('#heldDocs [data-act=submit]').waitFor()
}

/** Everything that the backend knows of a round, or of one of its stores. */
export async function onFile(backend: TestBackend, { distributor }: Round, store?: Store) {
  const read = (text: string) => backend.sql<Row>(text, [distributor, store?.id ?? null])
  return {
    visits: await read(`select v.id, a.name as store, v.visit_date::text as day, v.status,
      array(select counted::float from rn_visit_lines l where l.visit_id = v.id order by sort) as counted
      from rn_visits v join accounts a on a.id = v.account_id
      where v.distributor_id = $1 and a.id = coalesce($2, a.id) order by v.visit_date, a.name`),
    documents: await read(`select d.id, d.visit_id, d.kind, d.status, d.document_no, d.received_by,
      array(select l.qty::float from rn_invoice_lines l where l.invoice_id = d.id order by sort) as lines,
      array(select p.amount::float from rn_payments p where p.invoice_id = d.id) as paid,
      array(select m.qty::float from rn_stock_moves m where m.invoice_id = d.id order by m.part_no) as moved
      from rn_invoices d where d.distributor_id = $1 and d.account_id = coalesce($2, d.account_id) order by d.document_no`),
    signers: await read(
      'select distinct name from rn_account_employees where distributor_id = $1 and account_id = coalesce($2, account_id) order by name',
    ),
  }
}
