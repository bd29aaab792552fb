// A long day of held work at random. The tablet is shared, has one or two tabs and a bad signal, and runs only the shared scripts, without the visit
// page. In the end the database has to hold what the rep was told is saved, once and in its latest state, and nothing else.
import type { Page } from 'playwright-core'
import type { Login } from '../backend/kit.ts'
import { aRow } from '../backend/make.ts'
import {
  aCount,
  aRound,
  onFile,
  save,
  sign,
  somePaper,
  submit,
  type Count,
  type HeldPaper,
  type Store,
} from '../pages/held.ts'
import { barePage, inPage, loginKey, quiet, stopTime, type TestSite, type Tools } from '../pages/kit.ts'
import type { Way } from '../pages/line.ts'
import { dice, luckBy, pause } from './dice.ts'

/** What the rep knows of a call. */
interface Call {
  store: Store
  count: Count
  /** Its counts, as JSON. After saves that were cut off there are several, and any of them may be in the database. */
  figures: string[]
  /** Whether a save was ever answered. Otherwise the call may not be in the database at all. */
  certain: boolean
  paper: HeldPaper | null
}

interface Tab {
  page: Page
}

interface Played {
  steps: number
  calls: number
  documents: number
  log: string[]
}

const day = '2026-03-06'
/** Runs in each page. Held work of the store on which the rep is working (`account`) isn't sent, as on the visit page. */
function aPage(): void {
  const at = window as unknown as { account: string | null }
  at.account = null
  window.rnOutboxSkip = job =>
    (job.kind === 'invoice' ? job.payload.account_id : job.payload.head.account_id) === at.account
}

/** Answers what was played; throws with the last acts where the database holds something else. */
export async function playHeldWork(site: TestSite, seed: number, steps: number): Promise<Played> {
  const throws = dice(seed)
  const { below, oneOf, weighted } = luckBy(throws)
  const log: string[] = []
  const say = (what: string) => void log.push(what)

  const round = await aRound(site.backend, ['Alder Ford', 'Birch Auto', 'Cedar Tire'])
  const { rep, distributor: distributor_id, territory: territory_id } = round
  const { part_no: slip } = round.stores[0]!.shelf[1]!
  const { id: product_id } = await aRow(site.backend, 'rn_products', { distributor_id, part_no: slip, oem: 'Ford' })
  for (const { shelf } of round.stores) shelf[1]!.product_id = String(product_id)
  const mate = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id, name: 'Moe' })
  const driver = await site.backend.login({ role: 'driver', distributor_id })
  const device = await site.device()
  // Hours pass within seconds here. The answers of the backend show the same time: the tablet would take its own clock for wrong otherwise.
  let now = Date.now()
  await stopTime(device, now)

  const calls = new Map<string, Call>()
  let tabs: Tab[] = []
  let weather: 'fine' | 'bad' | 'silent' | 'none' = 'fine'
  /** Settles with the next change of the weather. Until then, requests of silent weather wait. */
  let clears = () => {}
  let changes = new Promise<void>(done => {
    clears = done
  })

  const way: Way = async (_, pass) => {
    await pause(below(weather === 'bad' ? 25 : 3))
    if (weather === 'silent') {
      await changes
      return undefined
    }
    const luck = weather === 'bad' ? throws() : 1
    if (luck < 0.07) return undefined
    const { headers, ...answer } = await pass()
    return luck < 0.2 ? undefined : { ...answer, headers: { ...headers, date: new Date(now).toUTCString() } }
  }

  async function turn(to: typeof weather): Promise<void> {
    say(`signal: ${to}`)
    weather = to
    clears()
    changes = new Promise(done => {
      clears = done
    })
    await (to === 'none' ? site.line.cut() : site.line.mend())
  }

  /** So many milliseconds pass on all tabs. */
  const wait = async (ms: number) => {
    await device.clock.runFor(ms)
    now += ms
    await pause(below(6))
  }

  /**
   * Waits for something that a tab does, while time and weather go on. Answers undefined if it fails, for instance because the tab is closed
   * meanwhile.
   */
  async function during<T>(tab: Tab, doing: Promise<T>, mayClose = false): Promise<T | undefined> {
    let done = false
    const outcome = doing.then(
      value => {
        done = true
        return value
      },
      () => {
        done = true
        return undefined
      },
    )
    for (let i = 0; !done; i++) {
      // On a good line, the rep would wait only because this machine is slow. So no time passes on the tabs before their requests are answered.
      if (weather === 'fine') await Promise.all(tabs.map(({ page }) => quiet(page)))
      if (done) break
      await wait(300)
      if (i > 30 && weather !== 'fine') await turn('fine')
      if (mayClose && throws() < 0.02) {
        say('  … the tab is closed')
        await close(tab)
      }
    }
    return outcome
  }

  async function open(): Promise<Tab> {
    const tab = { page: await barePage(site, device, '', aPage) }
    tabs.push(tab)
    return tab
  }
  async function close(tab: Tab): Promise<void> {
    tabs = tabs.filter(other => other !== tab)
    await tab.page.close()
  }

  async function signIn(login: Login | null): Promise<void> {
    say(`signed in: ${login === rep ? 'rep' : login === mate ? 'mate' : login === driver ? 'driver' : 'nobody'}`)
    const tab = tabs[0] ?? (await open())
    const since = Math.floor(now / 1000)
    const session = login && {
      access_token: login.token,
      refresh_token: `none-${login.id}`,
      token_type: 'bearer',
      expires_in: 36_000,
      expires_at: since + 36_000,
      user: { id: login.id, email: login.email },
    }
    await tab.page.evaluate(
      ([key, value]) => (value ? localStorage.setItem(key!, value) : localStorage.removeItem(key!)),
      [loginKey, session && JSON.stringify(session)],
    )
    for (const { page } of tabs) await page.reload()
  }

  const enter = ({ page }: Tab, { id }: Store) =>
    page.evaluate(account => {
      Object.assign(window, { account })
    }, id)
  const leave = ({ page }: Tab) =>
    inPage(page, ({ data }) => {
      Object.assign(window, { account: null })
      void data.rnOutboxDrain('left the sheet')
    }).catch(() => {})

  async function aSave(tab: Tab): Promise<void> {
    const store = oneOf(round.stores)
    const own = [...calls.values()].filter(call => call.store === store)
    // Usually the rep saves the store's call again. Now and then it is a new one, which takes the place of a held count. Where there is paper, that
    // would no longer bill what its call orders, so the rep stays with that call.
    const known = throws() < 0.85 ? own[0] : own.find(({ paper }) => paper)
    // A part may leave the call, or come back. Once there is paper, the order stays as it is.
    const parts = known?.paper ? known.count.payload.rows.length : throws() < 0.3 ? 1 : 2
    const figures = Array.from({ length: parts }, () => below(9))
    const count = aCount(store, rep, day, figures, known?.count.payload)
    if (known?.paper)
      count.payload.rows.forEach((row, i) => {
        row.ordered = known.count.payload.rows[i]!.ordered
      })
    await enter(tab, store)
    const outcome = await during(tab, inPage(tab.page, save, count), true)
    const told = JSON.stringify(figures)
    say(
      `save ${store.name} ${told}: ${outcome ? `${outcome.told} ${outcome.why ?? ''}` : 'no word'} ${(outcome?.visit ?? count.payload.head.id).slice(0, 4)}`,
    )
    const visit = outcome?.visit ?? count.payload.head.id
    const before = calls.get(visit)
    const certain = outcome?.told === 'sent' || outcome?.told === 'held'
    // The save may have replaced a count that was held for the store.
    if (!outcome) for (const call of calls.values()) if (call.store === store) call.figures.push(told)
    count.payload.head.id = visit
    for (const row of count.payload.rows) row.visit_id = visit
    calls.set(visit, {
      store,
      paper: before?.paper ?? null,
      count: certain || !before ? count : before.count,
      figures: certain ? [told] : [...(before?.figures ?? []), told],
      certain: certain || (before?.certain ?? false),
    })
    if (tabs.includes(tab)) await leave(tab)
  }

  /**
   * Makes held documents, has them signed, and submits them. As on the screen for these, the page reads them once, and each step writes them back.
   */
  async function somePaperwork(tab: Tab): Promise<void> {
    // After a save without an answer, nobody knows from which order the documents would be made.
    const call = oneOf(
      [...calls.values()].filter(({ certain, figures, paper }) => certain && (paper ?? figures.length === 1)),
    )
    if (!call) return
    const { store, count } = call
    const visit = count.payload.head.id
    await enter(tab, store)
    if (!call.paper) {
      const paper = somePaper({ ...count, label: { ...count.label, visit_id: visit } }, rep, [slip])
      if (!paper.payload.docs.length) return
      const raised = await during(
        tab,
        inPage(
          tab.page,
          async ({ data }, { label, payload }) => {
            const held = (await data.rnOutbox.all()).some(
              job => job.kind === 'visit-save' && job.payload.head.id === payload.visitId,
            )
            return held && !!(await data.rnOutbox.add('invoice', label, payload))
          },
          paper,
        ),
      )
      if (raised) {
        call.paper = paper
        say(`paper ${store.name} ${visit.slice(0, 4)}`)
      }
    }
    const inHand =
      call.paper &&
      (await during(
        tab,
        inPage(
          tab.page,
          async ({ data }, visitId) => {
            const paper = (await data.rnOutbox.all()).find(
              job => job.kind === 'invoice' && job.payload.visitId === visitId,
            )
            Object.assign(window, { paper })
            return !!paper
          },
          visit,
        ),
      ))
    for (const [i, doc] of inHand ? call.paper!.payload.docs.entries() : []) {
      if (doc.submit || throws() < 0.4) continue
      const change =
        doc.ink && throws() < 0.7 ? { submit: submit(doc, rep) } : sign(doc, oneOf(['Pat', 'Sue']), 1 + below(300))
      await wait(below(3000))
      const written = await during(
        tab,
        inPage(
          tab.page,
          async ({ data }, [place, changed]) => {
            const { paper } = window as unknown as { paper: import('../../public/data/index.ts').HeldDocuments }
            Object.assign(paper.payload.docs![place]!, changed)
            return !!(await data.rnOutbox.update(paper))
          },
          [i, change] as const,
        ),
      )
      if (!written) throw new Error('The device did not take a signature.')
      Object.assign(doc, change)
      say(`  ${Object.keys(change)[0]} ${doc.head.kind} of ${store.name}`)
    }
    await leave(tab)
  }

  /** Sends all held work as the button on the Visits list does, even while other tabs are sending it. */
  const sendByHand = (tab: Tab) =>
    during(
      tab,
      inPage(tab.page, async ({ data, client }) => {
        for (const job of await data.rnOutbox.all()) {
          const counted = (await data.rnOutbox.all()).every(
            other => other.kind === 'invoice' || other.payload.head.id !== job.label.visit_id,
          )
          if (job.kind === 'invoice' && !counted) continue
          const sent = await (job.kind === 'invoice'
            ? data.rnSendInvoiceJob(client, job.payload)
            : data.rnSendVisitJob(client, job.payload))
          if (sent.offline || (!sent.ok && sent.status === 401)) return
          if (!sent.ok) await data.rnOutbox.refused(job, sent.error)
          else if (job.kind === 'invoice') await data.rnOutbox.sent(job)
        }
      }),
      true,
    )

  const drainEverywhere = () =>
    Promise.all(
      tabs.map(({ page }) =>
        inPage(page, ({ data }) => {
          void data.rnOutboxDrain('twice')
        }),
      ),
    )

  /** Ends the day as a rep would: with signal, signed in, and every job that was set aside sent by hand. */
  async function finish(): Promise<void> {
    await turn('fine')
    for (const tab of tabs.slice(1)) await close(tab)
    await signIn(rep)
    for (let i = 0; i < 25; i++) {
      // Paper that isn't signed is only sent by hand on its own day.
      await sendByHand(tabs[0] ?? (await open()))
      // The tab may have been closed meanwhile.
      const tab = tabs[0] ?? (await open())
      const left = await during(
        tab,
        inPage(tab.page, async ({ data }: Tools) => {
          for (const job of await data.rnOutbox.all())
            if (job.status === 'failed') await data.rnOutbox.update({ ...job, status: 'held', attempts: 0 })
          await data.rnOutboxDrain('the end')
          return (await data.rnOutbox.all()).map(
            ({ label, kind, lastError }) => `${kind} ${label.account}: ${lastError}`,
          )
        }),
      )
      if (left && !left.length) return
      if (i === 24) throw new Error(`Some work never went: ${left?.join('; ')}`)
    }
  }

  site.line.by(way)
  try {
    await signIn(rep)
    const acts: [weight: number, act: () => Promise<unknown>][] = [
      [10, () => aSave(oneOf(tabs))],
      [7, () => somePaperwork(oneOf(tabs))],
      [7, () => turn(oneOf(['fine', 'fine', 'bad', 'bad', 'silent', 'none']))],
      [7, () => wait(below(9000))],
      [3, drainEverywhere],
      [3, () => sendByHand(oneOf(tabs))],
      [
        2,
        async () => {
          if (tabs.length < 2) await open()
        },
      ],
      [
        1,
        async () => {
          if (tabs.length > 1) await close(oneOf(tabs))
        },
      ],
      [1, () => signIn(oneOf([rep, rep, mate, driver, null]))],
    ]
    for (let step = 0; step < steps; step++) {
      if (!tabs.length) await open()
      await weighted(acts)()
    }
    await finish()
    return { steps, ...compare(calls, await onFile(site.backend, round)), log }
  } catch (error) {
    throw new Error(
      `Seed ${seed}: ${error instanceof Error ? error.message : String(error)}\n${log.slice(-60).join('\n')}`,
      { cause: error },
    )
  } finally {
    clears()
    site.line.by()
    await site.line.mend()
    await device.close()
  }
}

/** Throws where the database doesn't hold all that the rep was told, or holds more. */
function compare(
  calls: Map<string, Call>,
  { visits, documents }: Awaited<ReturnType<typeof onFile>>,
): { calls: number; documents: number } {
  const wrong: string[] = []
  for (const [id, { store, figures, certain }] of calls) {
    const found = visits.find(visit => visit.id === id)
    const counted = JSON.stringify(found?.counted)
    if (found ? !figures.includes(counted) : certain)
      wrong.push(`${store.name} ${id.slice(0, 4)} was told ${figures.join(' or ')} and has ${counted}`)
  }
  for (const { id, store } of visits) if (!calls.has(id as string)) wrong.push(`nobody saved ${store} ${id}`)
  const papers = [...calls.values()].flatMap(({ paper }) => paper?.payload.docs ?? [])
  for (const { head, lines, ink, payment, submit: handed } of papers) {
    const expected = {
      kind: head.kind,
      status: handed ? 'signed' : 'draft',
      received_by: ink?.received_by ?? null,
      lines: lines.map(line => line.qty),
      paid: payment ? [payment.amount] : [],
      moved: handed && head.kind === 'product' ? lines.filter(line => line.qty).map(line => -line.qty) : [],
    }
    const {
      id: _,
      visit_id: __,
      document_no: ___,
      ...found
    } = documents.find(document => document.id === head.id) ?? {}
    if (JSON.stringify(sorted(found)) !== JSON.stringify(sorted(expected)))
      wrong.push(`paper should be ${JSON.stringify(expected)} and is ${JSON.stringify(found)}`)
  }
  if (documents.length !== papers.length) wrong.push(`${documents.length} documents on file, ${papers.length} made`)
  if (wrong.length) throw new Error(wrong.join('\n'))
  return { calls: visits.length, documents: documents.length }
}

const sorted = (record: object) => Object.fromEntries(Object.entries(record).sort(([a], [b]) => a.localeCompare(b)))
