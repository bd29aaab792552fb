import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, describe, expect, test } from 'vitest'
import { RN_SHELL } from '../../public/sw/shell.ts'
import { frame } from './frame.ts'
import { aCount, aRound, save, type Round } from './held.ts'
import { barePage, inPage, pass, passUntil, settles } from './kit.ts'

const { site, device, open } = frame()

const bar = (page: Page) =>
  page.evaluate(() => {
    const found = document.getElementById('rnOffline')
    return found?.offsetHeight ? [found.className, found.textContent] : null
  })

describe('the application’s files', () => {
  test('are all in the worker’s list', () => {
    const built = readdirSync(join(import.meta.dirname, '../../dist'), { recursive: true, withFileTypes: true })
      .filter(file => file.isFile())
      .map(file => join(file.parentPath, file.name).split('/dist/')[1]!)
    // The root address stands for the first; browsers ask for the icon past any worker, and only a server knows what is missing.
    // No page reads licences.
    const apart = ['index.html', 'sw.js', 'runsheet.ico', '404.html', 'html2pdf.bundle.min.js.LICENSE.txt']
    const unlisted = built.filter(name => !name.endsWith('.map') && !apart.includes(name) && !RN_SHELL.includes(name))
    expect(unlisted).toEqual([])
    expect(new Set(RN_SHELL).size).toBe(RN_SHELL.length)
  })

  test('open without their server, and the page says so until it is back', async () => {
    const page = await open('look.css', { serviceWorkers: 'allow' })
    await page.evaluate(() => caches.open('an older copy'))
    await page.goto('install.html')
    await page.evaluate(async () => {
      if (!navigator.serviceWorker.controller)
        await new Promise(done => navigator.serviceWorker.addEventListener('controllerchange', done))
    })
    expect(await page.evaluate(async () => [(await fetch('no-such-page.html')).status, await caches.keys()])).toEqual([
      404,
      ['runsheet-shell-v2'],
    ])
    await site.files.cut()
    await page.goto('install.html?seen=never')
    expect(await page.title()).toBe('Install — Fieldhand')
    const stale = [
      'warn',
      'The Fieldhand server is not answering — running from cached files. Saved edits will not appear until it is back.',
    ]
    await settles(() => bar(page)).toEqual(stale)
    await settles(() =>
      page.evaluate(
        () =>
          document.querySelector('header')!.getBoundingClientRect().top ===
          document.getElementById('rnOffline')!.offsetHeight,
      ),
    ).toBe(true)
    await page.emulateMedia({ media: 'print' })
    expect(await bar(page)).toBeNull()
    await page.emulateMedia({ media: 'screen' })
    await page.goto('never-heard-of.html')
    expect(await page.title()).toBe('Home — Fieldhand')

    await page.goto('install.html')
    await settles(() => bar(page)).toEqual(stale)
    await site.files.mend()
    await page.evaluate(() => void window.dispatchEvent(new Event('rn-data-online')))
    await settles(() => bar(page)).toBeNull()
  })

  test('open from the copy also where a proxy answers for their server, or nobody although it takes every request', async () => {
    const page = await open('install.html', { serviceWorkers: 'allow' })
    await page.evaluate(async () => {
      if (!navigator.serviceWorker.controller)
        await new Promise(done => navigator.serviceWorker.addEventListener('controllerchange', done))
    })
    // The worker's time flies.
    await page
      .context()
      .serviceWorkers()[0]!
      .evaluate(() => {
        const wait = setTimeout
        Object.assign(globalThis, {
          setTimeout: (act: () => void, ms: number, given: unknown) => wait(act, ms / 100, given),
        })
      })
    for (const way of [
      async () => ({ status: 502, headers: {}, body: Buffer.from('') }),
      () => new Promise<never>(() => {}),
    ]) {
      site.files.by(way)
      await page.goto('install.html')
      expect(await page.title()).toBe('Install — Fieldhand')
    }
    await settles(() => bar(page)).toMatchObject(['warn', expect.stringContaining('running from cached files')])
  })
})

describe('the status bar', () => {
  let round: Round
  beforeAll(async () => {
    round = await aRound(site.backend, ['Alder Ford'])
  })

  test('speaks of unsent work first, of old data next, and goes when nothing is wrong', async () => {
    const tablet = await device({ who: round.rep, stopped: true })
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
    await inPage(page, ({ data }, [job]) => data.rnOutbox.update(job!), held)

    await site.line.mend()
    await passUntil(page, async () => (await bar(page))?.[0] === 'good')
    expect(await bar(page)).toEqual(['good', 'Signal is back — sent 1 held visit.'])
    await pass(page, 7)
    await settles(() => bar(page)).toBeNull()
  })
})
