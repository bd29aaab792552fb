import type { Page } from 'playwright-core'
import { afterEach, beforeAll, describe, expect, test } from 'vitest'
import { dist, laterVersion, version } from './built.ts'
import { frame } from './frame.ts'
import { aCount, aRound, save, type Round } from './held.ts'
import { barePage, inPage, loginKey, pass, passUntil, settles, waitForCopy } from './kit.ts'
import { gate, type Way } from './line.ts'

const { site, device, open } = frame()

const bar = (page: Page) =>
  page.evaluate(() => {
    const found = document.getElementById('rnOffline')
    return found?.offsetHeight ? [found.className, found.textContent] : null
  })

const stale = ['warn', 'The Fieldhand server is not answering — running from cached files.']

async function withCopy(): Promise<Page> {
  const page = await open('install.html', { serviceWorkers: 'allow' })
  await waitForCopy(page, 5)
  return page
}

/** Collects the paths that pages request from the server of the files. */
function asked(way: Way = (_, pass) => pass()): string[] {
  const paths: string[] = []
  site.files.by((call, pass) => {
    paths.push(call.path.slice(1))
    return way(call, pass)
  })
  return paths
}

/** The marks of the versions that a page's files are from. */
const marksOn = (page: Page) =>
  page.evaluate(() => [
    ...new Set(
      performance.getEntriesByType('resource').flatMap(({ name }) => /\/([\da-f]{12})\//.exec(name)?.[1] ?? []),
    ),
  ])

const everyPage = () => Object.keys(version().files).filter(name => /^(?!index|tracker)[\w-]+\.html$/.test(name))

/** Opens these pages, and tells which versions they came from. None may miss a file. */
async function versionsOf(page: Page, names: string[]): Promise<string[]> {
  const missing: string[] = []
  page.on('console', message => {
    const { url } = message.location()
    // The install page only asks whether the `.apk` file exists.
    if (message.text().startsWith('Failed to load') && !url.endsWith('.apk')) missing.push(url)
  })
  const marks = new Set<string>()
  for (const name of names) {
    await page.goto(name, { waitUntil: 'domcontentloaded' })
    for (const mark of await marksOn(page)) marks.add(mark)
  }
  expect(missing).toEqual([])
  return [...marks]
}

/** Whether the device has these files of a version. */
const areKept = (page: Page, names: string[], dir: string) =>
  page.evaluate(
    async contents => {
      const files = await caches.open('runsheet-shell-v3')
      return (await Promise.all(contents.map(content => files.match(content)))).every(Boolean)
    },
    names.map(name => version(dir).files[name]!),
  )

describe('the application’s files', () => {
  afterEach(() => site.update(dist))

  test('open without their server, and the page says so until it is back', async () => {
    const page = await withCopy()
    expect(await page.evaluate(async () => (await fetch('no-such-page.html')).status)).toBe(404)
    await site.files.cut()
    await page.goto('install.html?seen=never')
    expect(await page.title()).toBe('Install — Fieldhand')
    await settles(() => bar(page)).toEqual(stale)
    // On a phone, the header scrolls away with the page.
    for (const width of [390, 1280]) {
      await page.setViewportSize({ width, height: 800 })
      await settles(() =>
        page.evaluate(() => {
          scrollTo(0, 0)
          const bar = document.getElementById('rnOffline')!
          return document.querySelector('header')!.getBoundingClientRect().top === bar.offsetHeight
        }),
      ).toBe(true)
    }
    await page.emulateMedia({ media: 'print' })
    expect(await bar(page)).toBeNull()
    await page.emulateMedia({ media: 'screen' })
    await page.goto('never-heard-of.html')
    expect(await page.title()).toBe('Home — Fieldhand')
    expect(await versionsOf(page, everyPage())).toEqual([version().mark])

    await page.goto('install.html')
    await settles(() => bar(page)).toEqual(stale)
    await site.files.mend()
    await page.evaluate(() => void window.dispatchEvent(new Event('rn-data-online')))
    await settles(() => bar(page)).toBeNull()
  })

  test('open from the copy where something else answers for their server, or nobody although it takes every request', async () => {
    const page = await withCopy()
    for (const way of [
      async () => ({ status: 502, headers: {}, body: Buffer.from('') }),
      () => new Promise<never>(() => {}),
      // A wifi's login page.
      async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: Buffer.from('<h1>Welcome</h1>') }),
    ]) {
      site.files.by(way)
      await page.goto('help.html')
      expect([await page.title(), await marksOn(page)]).toEqual(['Help & training — Fieldhand', [version().mark]])
      await settles(() => bar(page)).toEqual(stale)
    }
  })

  test('keep a page waiting once: on a device without them, and on one that has them', async () => {
    const first = asked()
    const bare = await open('visit.html')
    const scripts = first.filter(path => path.endsWith('.js'))
    const named = await bare.evaluate(() => fetch('visit.html').then(answer => answer.text()))
    // A script that only another script names would be requested after that one has come, and the page would wait twice.
    expect([scripts.length > 5, scripts.filter(path => !named.includes(`"${path}"`))]).toEqual([true, []])

    site.files.by()
    const page = await withCopy()
    await page.waitForLoadState('networkidle')
    const both = gate()
    const paths = asked(async ({ path }, pass) => {
      // The browser looks for another worker by itself.
      if (path === '/sw.js') return pass()
      if (paths.length === 2) both.open()
      await both.opened
      return pass()
    })
    await page.goto('visit.html')
    await page.waitForLoadState('networkidle')
    expect(paths.filter(path => path !== 'sw.js').sort()).toEqual(['settings.js', 'version.json'])
  })

  test('come into use whole: no page mixes two versions, whatever happens to the line', async () => {
    const tab = await withCopy()
    // A cache that an earlier version of the worker has left.
    await tab.evaluate(async () => (await caches.open('runsheet-shell-v2')).put('/xlsx.js', new Response('as it was')))
    const page = await open('help.html', tab.context())
    const { mark } = version()
    const some = ['app.html', 'visit.html', 'accounts.html']
    let last = mark
    let fetched: string[] = []
    // Two updates in a row, each cut short within its files.
    for (const nth of [1, 2]) {
      const dir = laterVersion(nth)
      last = version(dir).mark
      await site.update(dir)
      fetched = []
      site.files.by(async ({ path }, pass) => {
        const reply = await pass()
        if (!path.startsWith(`/${last}/`)) return reply
        if (fetched.length === 9) return { ...reply, body: reply.body.subarray(0, 99) }
        fetched.push(path.slice(1))
        return reply
      })
      await settles(async () => {
        await page.goto('visit.html')
        return fetched.length
      }).toBe(9)
      // The last of them may still be on their way.
      await settles(() => areKept(page, fetched, dir)).toBe(true)
      expect(await marksOn(page)).toEqual([mark])
    }
    await site.files.cut()
    expect(await versionsOf(page, some)).toEqual([mark])

    await site.files.mend()
    const paths = asked()
    await settles(async () => {
      await page.goto('help.html')
      return marksOn(page)
    }).toEqual([last])
    // What is there already isn't fetched again: neither what came before the cut, nor what has not changed.
    expect(paths.filter(path => fetched.includes(path) || /\.(html|css|jpg|png)$/.test(path))).toEqual([])
    await site.files.cut()
    expect(await versionsOf(page, some)).toEqual([last])

    // A tab that was open all the time goes on with its own version. Once it is closed, nobody needs that version any more.
    await tab.evaluate(`import('/${mark}/xlsx.js')`)
    await site.files.mend()
    await tab.close()
    await settles(async () => {
      await page.goto('help.html')
      return page.evaluate(
        address => fetch(address, { cache: 'reload' }).then(({ status }) => status),
        `/${mark}/xlsx.js`,
      )
    }).toBe(404)
    expect([await marksOn(page), await page.evaluate(() => caches.keys())]).toEqual([[last], ['runsheet-shell-v3']])
  })

  test('stay for a page that a slow tablet was just opening when the next version had come', async () => {
    const page = await withCopy()
    const dir = laterVersion()
    await site.update(dir)
    const [{ mark }, { mark: later }] = [version(), version(dir)]
    // The new version comes too late for this page, and before the slow tablet has put the page together.
    let late: Promise<unknown> | undefined
    site.files.by(async ({ path }, pass) => {
      if (path.startsWith(`/${later}/`)) await (late ??= new Promise(done => setTimeout(done, 1000)))
      return pass()
    })
    await page
      .context()
      .serviceWorkers()[0]!
      .evaluate(mark => {
        const text = Object.getOwnPropertyDescriptor(Response.prototype, 'text')!.value as Response['text']
        Response.prototype.text = async function slowly() {
          const said = await text.call(this)
          const inUse = async () => text.call(await (await caches.open('runsheet-shell-v3')).match('versions'))
          while (!(await inUse()).startsWith(`[{"mark":"${mark}"`)) await new Promise(done => setTimeout(done, 50))
          return said
        }
      }, later)
    await page.goto('help.html')
    expect(await marksOn(page)).toEqual([mark])

    const paths = asked()
    await page.evaluate(() => navigator.serviceWorker.controller!.postMessage({ type: 'rn-sw-online' }))
    await settles(() => paths).toContain('version.json')
    await page.waitForTimeout(500)
    const answer = page.evaluate(
      address => fetch(address, { cache: 'reload' }).then(({ status }) => status),
      `/${mark}/xlsx.js`,
    )
    expect(await answer).toBe(200)
  })

  test('come from the server on a device without room for a new version, and from its old copy without signal', async () => {
    const page = await withCopy()
    const dir = laterVersion()
    await site.update(dir)
    const room = { origin: new URL(site.url).origin, quotaSize: 1 }
    await (await page.context().newCDPSession(page)).send('Storage.overrideQuotaForOrigin', room)
    await settles(async () => {
      await page.goto('help.html')
      return marksOn(page)
    }).toEqual([version(dir).mark])
    await site.files.cut()
    await page.goto('help.html')
    expect(await marksOn(page)).toEqual([version().mark])
  })
})

describe('the status bar', () => {
  let round: Round
  beforeAll(async () => {
    round = await aRound(site.backend, ['Alder Ford'])
  })

  test('speaks of unsent work first, of old data next, and goes when nothing is wrong', async () => {
    const tablet = await device({ who: round.rep, now: '2026-03-06T10:00', stopped: true })
    const page = await barePage(site, tablet, '<script type="module" src="pwa.js"></script>')
    const read = (column: string) =>
      inPage(
        page,
        async ({ client }, name) => {
          await client.from('accounts').select(name as 'id')
        },
        column,
      )
    await read('id')
    expect(await bar(page)).toBeNull()
    await site.line.cut()
    await read('id')
    await settles(() => bar(page)).toEqual([
      'warn',
      expect.stringMatching(/^Offline — showing what was loaded at \d\d:\d\d/),
    ])
    await read('name')
    await settles(() => bar(page)).toEqual(['bad', 'Offline — some of this screen could not load.'])
    const second = await barePage(site, tablet, '<script type="module" src="pwa.js"></script>')
    await inPage(page, save, aCount(round.stores[0]!, round.rep, '2026-03-06', [1, 2]))
    for (const tab of [page, second]) {
      await settles(() => bar(tab)).toEqual([
        'warn',
        '1 visit is saved on this device and not sent — oldest just now. It sends by itself when the signal returns.',
      ])
    }
    await second.close()

    // Browsers empty a full device without a word.
    const held = await inPage(page, ({ data }) => data.rnOutbox.all())
    await (
      await tablet.newCDPSession(page)
    ).send('Storage.clearDataForOrigin', { origin: new URL(site.url).origin, storageTypes: 'indexeddb' })
    await pass(page, 61)
    await settles(() => bar(page)).toEqual(['bad', 'Offline — some of this screen could not load.'])
    const login = (await page.evaluate(key => localStorage.getItem(key), loginKey))!
    await page.evaluate(key => localStorage.removeItem(key), loginKey)
    await inPage(page, ({ data }, [job]) => data.rnOutbox.update(job!), held)

    // With the signal back, the work waits for somebody to sign in.
    await site.line.mend()
    await pass(page, 61)
    expect((await bar(page))?.[1]).toMatch(/^1 visit is saved on this device .* Sign in to send it\.$/)
    await inPage(page, ({ client }, stored) => client.auth.setSession(JSON.parse(stored)), login)
    await passUntil(page, async () => (await bar(page))?.[0] === 'good')
    expect(await bar(page)).toEqual(['good', 'Signal is back — sent 1 held visit.'])
    await pass(page, 7)
    await settles(() => bar(page)).toBeNull()
  })
})
