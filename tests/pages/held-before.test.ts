// The new version sends what a tablet with version 1.0.0 has kept without signal, from the old version's own database.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aRow } from '../backend/make.ts'
import { frame } from './frame.ts'
import { aRound, onFile } from './held.ts'
import { settles } from './kit.ts'

const { site, device, open } = frame()

test('a call and its signed paper that 1.0.0 has held go out with this version, once', async () => {
  const round = await aRound(site.backend, ['Dry Fork Diesel'], ['KT-120'])
  const { distributor, territory, rep, stores } = round
  const product = await aRow(site.backend, 'rn_products', { distributor_id: distributor, part_no: 'KT-120' })
  const ids: Record<string, unknown> = {
    distributor,
    territory,
    rep: rep.id,
    store: stores[0]!.id,
    product: product.id,
  }
  const kept = readFileSync(join(import.meta.dirname, 'held-on-1.0.0.json'), 'utf8')
  const jobs = JSON.parse(kept.replace(/\$(\w+)/g, (_, name: string) => String(ids[name]))) as object[]

  const tablet = await device({ who: rep, now: '2026-12-29T17:20' })
  // `version.json` is opened as a page, because no script of this version runs there.
  const bare = await open('version.json', tablet)
  await bare.evaluate(
    held =>
      new Promise((done, fail) => {
        const opening = indexedDB.open('runsheet', 2)
        opening.onupgradeneeded = () => {
          for (const [name, keyPath] of [['reads', 'k'] as const, ['outbox', 'id'] as const])
            opening.result.createObjectStore(name, { keyPath }).createIndex('at', 'at')
        }
        opening.onsuccess = () => {
          const writing = opening.result.transaction('outbox', 'readwrite')
          for (const job of held) writing.objectStore('outbox').put(job)
          writing.oncomplete = done
          writing.onabort = fail
        }
      }),
    jobs,
  )
  await bare.close()

  const page = await open(`visit.html?t=${territory}`, tablet)
  await settles(() => page.evaluate(() => window.rnOutbox!.count())).toBe(0)
  expect(await onFile(site.backend, round)).toMatchObject({
    visits: [{ day: '2026-12-29', status: 'complete', counted: [1] }],
    documents: [{ kind: 'product', status: 'signed', lines: [2], paid: [], moved: [-2] }],
  })
})
