// Whether the embedded database needs ever more memory. Twenty reps read what a call needs, make an invoice and have it signed, again and again.
// Between that they send requests that are refused, and no two of these are alike. Nothing of it may stay in memory.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openEngine } from '../../backend/engine.ts'
import { migrate } from '../../backend/migrate.ts'
import type { Shop } from '../backend/acts.ts'
import { testBackend, type Login } from '../backend/kit.ts'
import { order, twentyReps } from './raise.ts'
import type { Finding, Wanted } from './run.ts'

/** How many requests are sent, and after how many of them memory may not grow any more: each kind has been sent by then. */
const [all, warmUp] = [20_000, 5000]

const documents =
  'rn_invoice_summary?select=id,kind,status,document_no,doc_date,week_ending,billed_total,cost_total,signed_at,delivered_at&order=doc_date.desc,id'

/** What the pages read for a call. */
const reads = (store: string) => [
  'accounts?select=*&order=name',
  'rn_products?select=*&order=part_no&limit=1000',
  `rn_account_settings?select=*&account_id=eq.${store}`,
  `rn_account_products?select=*&order=sort,id&active=eq.true&account_id=eq.${store}`,
  `rn_account_pricing?select=*&order=part_no&account_id=eq.${store}`,
  `rn_visits?select=*,rn_visit_lines(*)&order=visit_date.desc,id&account_id=eq.${store}`,
  `${documents}&account_id=eq.${store}`,
]

const inMegabytes = (bytes: number) => Math.round(bytes / 2 ** 20)

export async function benchMemory(isWanted: Wanted): Promise<Finding[]> {
  const name = `memory: the embedded engine after ${all.toLocaleString('en-US')} requests`
  if (!isWanted(name)) return []
  const folder = mkdtempSync(join(tmpdir(), 'fieldhand-memory-'))
  const engine = await openEngine({ dataDir: join(folder, 'db') })
  await migrate(engine.pool)
  const backend = await testBackend({ engine })
  try {
    const { distributor_id, reps } = await twentyReps(backend)
    const products = await backend.sql('select * from rn_products order by part_no limit 200')
    const stores = await backend.sql(
      'select a.*, p.id as rep from accounts a join profiles p using (territory_id) order by a.name',
    )
    let sent = 0
    const steps: number[] = []
    const send = async ({ token }: Login, path: string) => {
      const headers = { apikey: backend.keys.publishable, authorization: `Bearer ${token}` }
      const answer = await fetch(`${backend.url}/rest/v1/${path}`, { headers })
      await answer.arrayBuffer()
      return answer.status
    }
    const count = (n: number) => {
      const before = sent
      sent += n
      if (Math.floor(before / 1000) < Math.floor(sent / 1000)) steps.push(inMegabytes(process.memoryUsage.rss()))
    }
    await Promise.all(
      reps.map(async (rep, r) => {
        const own = stores.filter(store => store.rep === rep.id)
        for (let nth = 0; sent < all; nth++) {
          const store = own[nth % own.length]!
          for (const path of reads(store.id as string))
            if ((await send(rep, path)) !== 200) throw new Error(`${path} was refused.`)
          const shop = { distributor_id, store, territory: { id: store.territory_id }, products } as unknown as Shop
          const parts = Array.from({ length: 8 }, (_, i) => products[(nth * 8 + i) % 200]!.part_no as string)
          await order(shop, rep, parts)
          // No two of these are alike. The database plans each of them before it fails.
          const odd = `rn_invoice_summary?select=id,kind&limit=${r}&offset=${nth}&id=eq.nobody`
          if ((await send(rep, odd)) !== 400) throw new Error('Nonsense was answered.')
          count(10)
        }
      }),
    )
    const [early, late] = [steps[warmUp / 1000 - 1]!, Math.max(...steps.slice(-3))]
    return [{ name: `${name}: ${late} MB`, ratio: late / early, limit: 1.1, why: [steps.join(', ')] }]
  } finally {
    await backend.stop()
    rmSync(folder, { recursive: true })
  }
}
