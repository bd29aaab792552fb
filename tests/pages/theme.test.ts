import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { sheetsOf, stopTime } from './kit.ts'
import { has, trial, use, type Trial } from './trial.ts'

const open = trial()

describe('the first frame of a page', () => {
  test('wears the look and the tabs, and holds the content back', async () => {
    const page = await open(
      { accounts: 'Accounts', stock: 'Stock' },
      { moves: true, stored: { 'rn.theme': '{"preset":"light","accent":"#8c2f2f"}' } },
    )
    await page.addInitScript(() =>
      requestAnimationFrame(() => {
        const seen = (selector: string) => getComputedStyle(document.querySelector(selector)!)
        Object.assign(window, {
          firstFrame: {
            ground: seen('body').backgroundColor,
            accent: seen('body').getPropertyValue('--accent'),
            content: seen('.wrap').visibility,
            tabs: [...document.querySelectorAll('nav a')]
              .map(tab => tab.textContent + (tab.classList.contains('on') ? '*' : ''))
              .join(' '),
            who: document.getElementById('who')!.innerHTML,
          },
        })
      }),
    )
    await page.goto('accounts.html')
    await page.evaluate(() => {
      document.querySelector('nav')!.innerHTML =
        '<a href="app.html" data-of="app.html">Home</a><a href="accounts.html?t=12" data-of="accounts.html" class="on">Accounts</a><a href="stock.html?t=12" data-of="stock.html">Inventory</a>'
      document.getElementById('who')!.innerHTML = '<b>sam@marsh.example</b>Fieldhand'
    })
    // A slow script must not let the browser paint without it.
    await page.context().route('**/theme.js', async route => {
      await new Promise(done => setTimeout(done, 400))
      await route.continue()
    })
    await page.click('nav a:last-child')
    await page.waitForURL('**/stock.html?t=12')
    await page.waitForFunction(() => 'firstFrame' in window)
    expect(await page.evaluate(() => (window as unknown as { firstFrame: unknown }).firstFrame)).toEqual({
      ground: 'rgb(244, 246, 249)',
      accent: '#8c2f2f',
      content: 'hidden',
      tabs: 'Home Accounts Inventory*',
      who: '<b>sam@marsh.example</b>Fieldhand',
    })
  })

  test('waits for no script but the theme', async () => {
    const page = await open({ trial: '' })
    // Other scripts are never answered.
    await page.context().route(/\/(?!theme|settings)[\w-]+\.js$/, () => {})
    await page.goto('trial.html', { waitUntil: 'commit' })
    await page.waitForFunction(() => performance.getEntriesByName('first-paint').length)
  })
})

test('a browser that does not wait for the theme wears the look at once', async () => {
  // Firefox had turned the colors of this look black.
  const black = { accent: '#000000', gold: '#000000', bg: '#000000', panel: '#000000', ink: '#000000' }
  const page = await open({ trial: '' }, { stored: { 'rn.theme': JSON.stringify({ preset: 'light', ...black }) } })
  await page.goto('trial.html')
  await page.context().route('**/theme.js', route => route.abort())
  await page.reload()
  expect(await page.evaluate(() => getComputedStyle(document.body).backgroundColor)).toBe('rgb(244, 246, 249)')
})

test.each([
  ['Safari 17.3', 'Element', 'checkVisibility'],
  ['Firefox 129', 'HTMLDetailsElement', 'name'],
] as const)('a browser that is too old is told so: %s', async (_, type, missing) => {
  const page = await open({ trial: '' })
  await page.goto('trial.html')
  expect(await has(page, '.old')).toBe(false)
  await page.addInitScript(([type, missing]) => Reflect.deleteProperty(window[type].prototype, missing), [
    type,
    missing,
  ] as const)
  await page.reload()
  expect(await page.locator('.old').innerText()).toMatch(/^This browser is too old/)
})

test('a page that came by plain HTTP makes its own ids', async () => {
  const page = await open({ trial: '' })
  await page.addInitScript(() => Reflect.deleteProperty(Crypto.prototype, 'randomUUID'))
  await page.goto('trial.html')
  const ids = await page.evaluate(() => [crypto.randomUUID(), crypto.randomUUID()])
  expect(ids[0]).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  expect(ids[1]).not.toBe(ids[0])
})

test('the header stands on one row, and on two for a tablet and a phone', async () => {
  const page = await open({ trial: '' })
  await page.goto('trial.html')
  await page.evaluate(() => {
    const tabs = [
      'Home',
      'Accounts',
      'Inventory',
      'Calendar',
      'Visits',
      'Invoices',
      'Incentives',
      'Check-in',
      'Warehouse',
    ]
    document.querySelector('nav')!.innerHTML = tabs.map(tab => `<a href="#">${tab}</a>`).join('')
    document.getElementById('who')!.innerHTML = '<b>sam.ortega@marshsupply.example</b>Fieldhand'
  })
  const stands = async (width: number) => {
    await page.setViewportSize({ width, height: 800 })
    return page.evaluate(() => {
      const box = (selector: string) => document.querySelector(selector)!.getBoundingClientRect()
      const out = box('#signout')
      const beside = box('nav a:last-child').right <= box('#who').left
      return {
        tabs: box('nav').top >= out.bottom ? 'below' : beside && 'beside',
        who: box('#who').width > 0,
        right: innerWidth - out.right < 30,
        wide: document.documentElement.scrollWidth > innerWidth,
      }
    })
  }
  expect(await stands(1201)).toEqual({ tabs: 'beside', who: true, right: true, wide: false })
  expect(await stands(1200)).toEqual({ tabs: 'below', who: true, right: true, wide: false })
  expect(await stands(600)).toEqual({ tabs: 'below', who: true, right: true, wide: false })
  expect(await stands(360)).toEqual({ tabs: 'below', who: true, right: true, wide: false })
})

describe('an arriving page', () => {
  const loading =
    '<script type="module">import { rnLoading } from "./theme.js"; rnLoading(true); window.answered = () => rnLoading(false); window.again = () => rnLoading(true)</script>'
  const answer = (page: Page, what = 'answered') =>
    page.evaluate(name => (window as unknown as Record<string, () => void>)[name]!(), what)

  test('is shown once its reads are in, and no sooner', async () => {
    const page = await open({ trial: loading }, { moves: true })
    await stopTime(page)
    await page.goto('trial.html')
    await page.clock.runFor(2000)
    expect(await has(page, '.rnArriving')).toBe(true)
    await answer(page)
    await page.clock.runFor(50)
    await answer(page, 'again')
    await page.clock.runFor(1000)
    await answer(page)
    await page.clock.runFor(59)
    expect(await has(page, '.rnArriving')).toBe(true)
    await page.clock.runFor(1)
    expect([await has(page, '.rnArriving'), await has(page, '.wrap.rnViewIn')]).toEqual([false, true])
    await page.clock.runFor(270)
    expect(await has(page, '.rnViewIn')).toBe(false)
  })

  test('is shown soon when it counts no reads, and after 6 s whatever happens', async () => {
    const page = await open({ quiet: 'Nothing to read', slow: loading }, { moves: true })
    await stopTime(page)
    await page.goto('quiet.html')
    await page.clock.runFor(499)
    expect(await has(page, '.rnArriving')).toBe(true)
    await page.clock.runFor(1)
    expect(await has(page, '.rnArriving')).toBe(false)
    await page.goto('slow.html')
    await page.clock.runFor(5999)
    expect([await has(page, '.rnArriving'), await has(page, '#rnLoadBar.on')]).toEqual([true, true])
    await page.clock.runFor(200)
    expect([await has(page, '.rnArriving'), await has(page, '#rnLoadBar.on')]).toEqual([false, false])
  })

  test('prints whole at once', async () => {
    const page = await open({ trial: loading }, { moves: true })
    await page.goto('trial.html')
    const seen = () => page.locator('.wrap').evaluate(content => getComputedStyle(content).visibility)
    expect(await seen()).toBe('hidden')
    await page.emulateMedia({ media: 'print' })
    expect(await seen()).toBe('visible')
  })

  test('counts the starts that never finish, and after two of them goes without motion', async () => {
    const stored = (page: Page) =>
      page.evaluate(() => [localStorage.getItem('rn.motion'), localStorage.getItem('rn.motion.boot')])
    const once = await open({ trial: loading }, { moves: true, stored: { 'rn.motion.boot': '1' } })
    await stopTime(once)
    await once.goto('trial.html')
    expect(await stored(once)).toEqual([null, '2'])
    await once.clock.runFor(3000)
    expect(await stored(once)).toEqual([null, null])
    // Several links may be opened in the background at once.
    const behind = await once.context().newPage()
    await behind.addInitScript(() => Object.defineProperty(document, 'hidden', { value: true }))
    await behind.goto('trial.html')
    expect(await stored(behind)).toEqual([null, null])
    await once.context().close()
    const twice = await open({ trial: loading }, { moves: true, stored: { 'rn.motion.boot': '2' } })
    await twice.goto('trial.html')
    expect([...(await stored(twice)), await has(twice, '.rnArriving, #rnMotion')]).toEqual(['tripped', null, false])
  })
})

test('the row with the focus is marked as a whole, also where its cells don’t fill it', async () => {
  const page = await open({ trial: '<table><tbody><tr style="display: flex"><td><input></table>' })
  await page.goto('trial.html')
  await page.locator('input').focus()
  const [row, cell] = await page
    .locator('tr, td')
    .evaluateAll(all => all.map(one => getComputedStyle(one).backgroundColor))
  expect(row).toBe(cell)
})

test('from an iPad, the headings that each printed row brings along are covered in wide tables, too', async () => {
  const table = `<table style="width: 1000px"><thead><tr><th>Part<th>Total<tbody>${'<tr><td>A<td>1'.repeat(2)}</table>`
  const page = await open({ trial: `<div style="width: 500px">${table}</div>` })
  await page.addInitScript(() => Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' }))
  await page.goto('trial.html')
  await page.evaluate(() => dispatchEvent(new Event('beforeprint')))
  await page.emulateMedia({ media: 'print' })
  // The white ground of each row covers the headings of the next one.
  const rows = page.locator('.rnHeads > div')
  const rights = (all: Element[]) => all.map(one => one.getBoundingClientRect().right)
  expect(await rows.evaluateAll(rights)).toEqual(await rows.locator('table').evaluateAll(rights))
})

test('no heading is printed alone at the foot of a sheet, also by a browser that knows no `break-after: avoid`', async () => {
  const page = await open({
    trial:
      '<style>h2 { break-after: auto !important }</style><p style="height: 9.5in">Before<h2>Sales</h2><p style="height: 2in; break-inside: avoid">By week',
  })
  await page.goto('trial.html')
  expect(await sheetsOf(page, 'h2', 'h2 + p')).toEqual({ sheets: 2, on: [[2], [2]] })
})

describe('the load bar', () => {
  const bar = (page: Page) =>
    page.evaluate(() => {
      const bar = document.getElementById('rnLoadBar')!
      const part = parseFloat((bar.firstElementChild as HTMLElement).style.scale)
      return `${bar.classList.contains('on') ? 'shown' : 'hidden'} ${Math.round(100 * part)}%`
    })

  test('shows only for a load that lasts, and ends with the last one', async () => {
    const page = await open({ trial: '<button>Open</button>' })
    await stopTime(page)
    await page.goto('trial.html')
    const load = (on: boolean) =>
      on ? use(page, theme => theme.rnLoading(true)) : use(page, theme => theme.rnLoading(false))
    await load(false)
    await page.getByRole('button', { name: 'Open' }).click()
    await load(true)
    await page.clock.runFor(119)
    expect(await bar(page)).toBe('hidden 70%')
    await load(false)
    await page.clock.runFor(80)
    expect(await bar(page)).toBe('hidden 0%')

    await load(true)
    await load(true)
    await page.clock.runFor(120)
    expect([await bar(page), await has(page, 'button.rnBusy')]).toEqual(['shown 70%', true])
    await load(false)
    await page.clock.runFor(1100)
    expect(await bar(page)).toBe('shown 94%')
    await load(false)
    expect(await has(page, 'button.rnBusy')).toBe(false)
    await page.clock.runFor(60)
    await load(true)
    await page.clock.runFor(60)
    expect(await bar(page)).toBe('shown 94%')
    await load(false)
    await page.clock.runFor(80)
    expect(await bar(page)).toBe('shown 100%')
    await page.clock.runFor(420)
    expect(await bar(page)).toBe('hidden 100%')
    await page.clock.runFor(260)
    expect(await bar(page)).toBe('hidden 0%')
    await page.clock.runFor(1000)
    await load(true)
    expect(await has(page, '.rnBusy')).toBe(false)
  })

  test('never moves back when a new load catches it', async () => {
    const page = await open({ trial: '' })
    await page.goto('trial.html')
    const widths = await use(page, theme => {
      const width = () => document.querySelector('#rnLoadBar .fill')!.getBoundingClientRect().width
      // A real pause might last until the bar has ended.
      const moveOn = () => {
        for (const animation of document.getAnimations()) animation.currentTime = 100
      }
      theme.rnBarStart(50, true)
      moveOn()
      theme.rnBarFinish()
      moveOn()
      const before = width()
      theme.rnBarStart()
      return [before, width()]
    })
    expect(widths[0]).toBeGreaterThan(640)
    expect(widths[1]).toBeGreaterThanOrEqual(widths[0]! - 1)
  })

  test('lets a waiting screen go on at the edge, and also when a new load stops its flight', async () => {
    const page = await open({ trial: '' })
    await stopTime(page)
    await page.goto('trial.html')
    await page.evaluate(() => {
      window.name = ''
    })
    await use(page, async theme => {
      await theme.rnBarDone()
      theme.rnBarStart(0, true)
      void theme.rnBarDone().then(() => {
        window.name += ` edge:${document.getElementById('rnLoadBar')!.className}`
      })
    })
    await page.clock.runFor(129)
    expect(await page.evaluate(() => window.name)).toBe('')
    await page.clock.runFor(1)
    expect(await page.evaluate(() => window.name)).toBe(' edge:')
    await use(page, theme => {
      theme.rnBarStart(0, true)
      void theme.rnBarDone().then(() => {
        window.name += ' cut'
      })
      theme.rnLoading(true)
    })
    expect(await page.evaluate(() => window.name)).toBe(' edge: cut')
  })

  test('spans a change of page', async () => {
    const page = await open(
      { one: '<a href="two.html">On</a> <a href="#here">Here</a>', two: 'Arrived' },
      { moves: true },
    )
    await page.addInitScript(() =>
      addEventListener('pagereveal', () =>
        setTimeout(() => {
          window.name = document.querySelector<HTMLElement>('#rnLoadBar.on .fill')?.style.scale ?? 'none'
        }),
      ),
    )
    await page.goto('one.html')
    await page.waitForFunction(() => window.name === 'none' && !document.querySelector('.rnArriving, .rnViewIn'))
    await page.click('text=Here')
    expect(await has(page, '#rnLoadBar.on')).toBe(false)
    await page.click('text=On')
    await page.waitForURL('**/two.html')
    await page.waitForFunction(() => parseFloat(window.name) === 0.7)
    await page.waitForFunction(() => !document.querySelector('.rnArriving, #rnLoadBar.on'))
  })

  test('that was handed over ends by itself on a still page without reads', async () => {
    const page = await open({ trial: '' }, { moves: true, reducedMotion: 'reduce' })
    await page.addInitScript(() => sessionStorage.setItem('rn.bar', JSON.stringify({ p: 40, t: Date.now() })))
    await page.goto('trial.html')
    // The bar comes with the class `on`, so a bar without this class has ended.
    await page.waitForSelector('#rnLoadBar:not(.on)', { state: 'attached' })
  })

  test('hands over no more than 90 %, and nothing that is old', async () => {
    const page = await open({ trial: '' }, { moves: true })
    const handed = (on: Page) => on.evaluate(() => sessionStorage.getItem('rn.bar'))
    await page.goto('trial.html')
    await use(page, theme => theme.rnBarStart(99, true))
    await page.evaluate(() => dispatchEvent(new PageTransitionEvent('pagehide')))
    expect(JSON.parse((await handed(page))!)).toMatchObject({ p: 90 })
    // In a tab of its own: a page that is left may still be writing when the next one reads.
    const later = await page.context().newPage()
    await later.addInitScript(() => sessionStorage.setItem('rn.bar', JSON.stringify({ p: 40, t: Date.now() - 4000 })))
    await later.goto('trial.html')
    expect([await handed(later), await has(later, '#rnLoadBar')]).toEqual([null, false])
  })
})

describe('inside a page', () => {
  const views =
    '<div class="view on" id="a">A</div><div class="view" id="b">B</div><div class="modal" id="dialog"><div class="box">Box</div></div>'
  /** Lets the page's own timers run so far: those due earlier have fired then, however slow the machine is. */
  const rest = (page: Page, ms: number) =>
    page.evaluate(
      ms =>
        new Promise(done => {
          setTimeout(done, ms)
        }),
      ms,
    )
  /** Notes every animation as it begins, so the test doesn't depend on frames that are drawn in time. */
  async function watched(body: string, stored: Record<string, string> = {}, options: Trial = {}): Promise<Page> {
    const page = await open({ trial: body }, { moves: true, stored, ...options })
    await page.goto('trial.html')
    await rest(page, 1100)
    await page.evaluate(() => {
      window.name = ''
      const seen = new WeakSet(document.getAnimations())
      new MutationObserver(() => {
        for (const animation of document.getAnimations()) {
          if (seen.has(animation) || !(animation instanceof CSSAnimation)) continue
          seen.add(animation)
          const { id, className } = (animation.effect as KeyframeEffect).target!
          window.name += `${id || className.split(' ')[0]}:${animation.animationName} `
        }
      }).observe(document, { subtree: true, childList: true, attributes: true })
    })
    return page
  }
  const moved = async (page: Page) => {
    await rest(page, 400)
    return page.evaluate(() => {
      const moves = window.name.trim()
      window.name = ''
      return moves
    })
  }

  test('a view slides in when it is shown, a dialog rises, and nothing moves twice', async () => {
    const page = await watched(views)
    const flip = (show: string) =>
      page.evaluate(show => {
        for (const view of document.querySelectorAll('.view')) view.classList.remove('on')
        document.getElementById(show)!.classList.add('on')
      }, show)
    await flip('b')
    expect(await moved(page)).toBe('b:rnSlideIn')
    await flip('b')
    await page.evaluate(() => history.pushState({}, '', '?v=b'))
    expect(await moved(page)).toBe('')
    await page.evaluate(() => document.getElementById('dialog')!.classList.add('on'))
    expect(await moved(page)).toBe('box:rnRise')
    for (const _ of [1, 2]) {
      await use(page, theme => {
        void theme.rnSay('Look')
      })
      expect(await moved(page)).toBe('box:rnRise')
      await page.click('#rnSayOk')
    }
    await page.evaluate(() =>
      document.body.insertAdjacentHTML(
        'beforeend',
        '<div class="rn-keypad" style="position:fixed;inset:0"><i>7</i></div><div style="position:fixed;width:80%"><i>Note</i></div>',
      ),
    )
    expect(await moved(page)).toBe('')
  })

  test('a new address slides the content of a page without views, a card screen’s does not', async () => {
    const page = await watched('<section class="card" id="one"><h2>One</h2></section>')
    await page.evaluate(() => history.pushState({}, '', '?a=1'))
    expect(await moved(page)).toBe('wrap:rnSlideIn')
    await page.evaluate(() => history.replaceState({}, '', '?a=2'))
    expect(await moved(page)).toBe('')
    await page.evaluate(() => {
      window.RN_CARD_SCREENS = true
    })
    await use(page, theme => {
      theme.rnMakeCollapsible('one')
      theme.rnScreenOpen(document.getElementById('one')!)
    })
    expect(await moved(page)).toBe('one:rnScreenIn')
    await page.click('text=‹ Done')
    expect(await moved(page)).toBe('one:rnScreenOut')
    await page.evaluate(() => history.back())
    expect(await moved(page)).toBe('wrap:rnSlideIn')
  })

  test('only the pieces named move, and none where the system asks for stillness', async () => {
    const page = await watched(views, { 'rn.motion': 'dialogs' })
    const act = (on: Page) =>
      on.evaluate(() => {
        document.getElementById('b')!.classList.add('on')
        document.getElementById('dialog')!.classList.add('on')
      })
    await act(page)
    expect(await moved(page)).toBe('box:rnRise')
    await page.context().close()
    const still = await watched(views, {}, { reducedMotion: 'reduce' })
    await act(still)
    expect(await moved(still)).toBe('')
  })
})
