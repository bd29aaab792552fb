import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { stopTime, tablet } from './kit.ts'
import { has, trial } from './trial.ts'

const open = trial()

describe('a list', () => {
  const rows = [
    ['MS-3', '2/24/2026', '($12.50)', 'Alder'],
    ['MS-10', '—', '$1,200.00', 'bluff'],
    ['MS-2', '9/30', '$88', 'Copper'],
  ]
  const table = (
    attributes = '',
    cell = (text: string) => text,
  ) => `<table ${attributes}><thead><tr><th colspan="2">Paper</th><th colspan="2">Rest</th></tr><tr><th>Number</th><th>Date</th><th>Total</th><th>Store</th></tr></thead>
    <tbody>${rows.map(row => `<tr>${row.map(text => `<td>${cell(text)}</td>`).join('')}</tr>`).join('')}</tbody><tfoot><tr><td colspan="4">3</td></tr></tfoot></table>`

  test('sorts by its headings, biggest or A first, and the other way at a second click', async () => {
    const page = await open({ trial: table() })
    await page.goto('trial.html')
    const by = async (heading: string) => {
      await page.locator('th', { hasText: heading }).click()
      return `${(await page.locator('tbody td:first-child').allInnerTexts()).join(' ')} ${(await page.locator('thead tr:last-child').innerText()).replace(/\s+/g, ' ')}`
    }
    expect(await by('Total')).toBe('MS-10 MS-2 MS-3 Number Date Total ▼ Store')
    expect(await by('Total')).toBe('MS-3 MS-2 MS-10 Number Date Total ▲ Store')
    expect(await by('Number')).toBe('MS-2 MS-3 MS-10 Number ▲ Date Total Store')
    expect(await by('Date')).toBe('MS-3 MS-2 MS-10 Number Date ▼ Total Store')
    expect(await by('Date')).toBe('MS-2 MS-3 MS-10 Number Date ▲ Total Store')
    expect(await by('Paper')).toBe('MS-2 MS-3 MS-10 Number Date ▲ Total Store')
    expect(await page.locator('th', { hasText: 'Total' }).getAttribute('title')).toBe('Sort by this column')
    const sorted = () => page.locator('tr:last-child > th').evaluateAll(cells => cells.map(cell => cell.ariaSort))
    await page.locator('th[tabindex]', { hasText: 'Number' }).press('Enter')
    expect([await page.locator('tbody td:first-child').allInnerTexts(), await sorted()]).toEqual([
      ['MS-2', 'MS-3', 'MS-10'],
      ['ascending', 'none', 'none', 'none'],
    ])
  })

  test.each([
    ['one typed into', table('', text => `<input value="${text}">${text}`)],
    ['one whose order means something', `<div data-nosort>${table()}</div>`],
    ['a printed one', table('class="sheet"')],
    ['one that the page sorts', table().replaceAll('<th>', '<th data-sort="x">')],
  ])('stays as it is: %s', async (_, markup) => {
    const page = await open({ trial: markup })
    await page.goto('trial.html')
    await page.click('text=Store')
    await page.click('text=Total')
    expect([await page.locator('tbody td:first-child').allInnerTexts(), await has(page, '.rnSortMark')]).toEqual([
      ['MS-3', 'MS-10', 'MS-2'],
      false,
    ])
  })

  test('widens the page’s column while it would scroll and the window has room', async () => {
    const wide =
      '<div class="scroll"><div id="wide" style="width:1500px"><table><tr><td>Wide</td></tr></table></div></div>'
    const page = await open({ trial: wide }, { viewport: { width: 1920, height: 900 } })
    await page.goto('trial.html')
    const width = (expected: number) =>
      page.waitForFunction(
        expected => document.querySelector('.wrap')!.getBoundingClientRect().width === expected,
        expected,
      )
    await width(1542)
    await page.setViewportSize({ width: 1280, height: 900 })
    await width(1240)
    await page.setViewportSize({ width: 1920, height: 900 })
    await width(1542)
    await page.evaluate(() => document.getElementById('wide')!.remove())
    await width(1240)
  })
})

describe('under a finger', () => {
  /** Ends only when the page has had the click that the browser makes of a tap. */
  async function tap(page: Page, selector: string): Promise<void> {
    const clicked = page.evaluate(
      () =>
        new Promise<void>(done => {
          addEventListener('click', () => done(), { once: true })
        }),
    )
    await page.tap(selector)
    await clicked
  }

  test('a tap tells what hovering would, unless it does something already', async () => {
    const page = await open(
      {
        trial: `<p id="top">Top</p><b title="Counted on Monday" id="fact">12</b> <button title="Prints">Print</button>
      <input class="pending" title="Waits for approval" id="held"> <input title="Digits only" id="plain"><div style="height:2000px"></div>`,
      },
      tablet,
    )
    await stopTime(page)
    await page.goto('trial.html')
    const tip = () =>
      page
        .locator('.rnTip')
        .allInnerTexts()
        .then(texts => texts.join())
    await tap(page, '#fact')
    expect(await tip()).toBe('Counted on Monday')
    await tap(page, '#fact')
    expect(await tip()).toBe('')
    await tap(page, 'text=Print')
    expect(await tip()).toBe('')
    await tap(page, '#plain')
    expect(await tip()).toBe('')
    await tap(page, '#held')
    await page.mouse.wheel(0, 40)
    await page.clock.runFor(7000)
    expect(await tip()).toBe('Waits for approval')
    await tap(page, '#top')
    expect(await tip()).toBe('')
    await tap(page, '#fact')
    await page.evaluate(() => scrollBy(0, 50))
    await page.waitForFunction(() => !document.querySelector('.rnTip'))
  })

  test('a script raises no keyboard that nobody asked for', async () => {
    const page = await open(
      {
        trial: `<label>Note <input id="note"></label><input id="find" placeholder="Find"><input id="count" data-rn-keypad><button id="go">Go</button>`,
      },
      tablet,
    )
    await stopTime(page)
    await page.goto('trial.html')
    const focused = (id: string) =>
      page.evaluate(id => {
        ;(document.activeElement as HTMLElement).blur()
        document.getElementById(id)!.focus()
        return document.activeElement!.id
      }, id)
    expect([await focused('find'), await focused('count'), await focused('go')]).toEqual(['', 'count', 'go'])
    await tap(page, 'text=Note')
    expect([await focused('note'), await focused('find')]).toEqual(['note', ''])
    await page.clock.runFor(1000)
    expect(await focused('note')).toBe('')
    await tap(page, '#find')
    expect(await page.evaluate(() => document.activeElement!.id)).toBe('find')
  })
})

test('a search box that holds text is ready to be typed over', async () => {
  const page = await open({
    trial:
      '<input id="find" placeholder="Filter the accounts" value="alder ford"><input id="name" placeholder="Searchable name" value="alder ford">',
  })
  await page.goto('trial.html')
  for (const [id, text] of [
    ['find', 'x'],
    ['name', 'alder fordx'],
  ] as const) {
    await page.click(`#${id}`)
    if (id === 'name') await page.keyboard.press('End')
    await page.keyboard.type('x')
    expect(await page.inputValue(`#${id}`)).toBe(text)
  }
})

test('a page that has to be loaded again after Back has no text of one box in another', async () => {
  const page = await open({ trial: '<input id="part" autocomplete="off"><input id="note">' })
  // Browsers say that they may keep the page, and drop it later, when they need its memory. This browser drops it at once.
  await page.addInitScript(() =>
    addEventListener('pagehide', () => dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true })), {
      once: true,
    }),
  )
  await page.goto('trial.html')
  await page.fill('#part', '5068')
  await page.goto('install.html')
  await page.goBack()
  expect([await page.inputValue('#part'), await page.inputValue('#note')]).toEqual(['', ''])
})

test('when a page has to be loaded again, its boxes hold what it has put there, and not what stood there before', async () => {
  const boxes = '<input><select><option>oil<option>tool</select><textarea></textarea><input type="checkbox">'
  const page = await open({
    trial: `${boxes}<p></p><script type="module">
      import { draw, html } from './theme.js'
      draw(document.querySelector('p'), html\`${boxes}\`)
    </script>`,
  })
  await page.goto('trial.html')
  const all = page.locator('.wrap :is(input, select, textarea)')
  const held = () =>
    all.evaluateAll(found => (found as HTMLInputElement[]).map(({ value, checked }) => (checked ? 'ticked' : value)))
  const fresh = await held()
  await all.evaluateAll(found => {
    for (const box of found as HTMLInputElement[])
      Object.assign(box, box.type === 'checkbox' ? { checked: true } : { value: 'tool' })
  })
  await page.goto('install.html')
  await page.goBack()
  expect(await held()).toEqual(fresh)

  // In a tab that is opened again, Firefox sets ticks by itself, and reports that.
  const tick = page.locator('.wrap > [type=checkbox]')
  await tick.evaluate(box => {
    Object.assign(box, { checked: true }).dispatchEvent(new Event('input', { bubbles: true }))
  })
  expect(await tick.isChecked()).toBe(false)
  for (const isOn of [true, false]) {
    await tick.press('Space')
    expect(await tick.isChecked()).toBe(isOn)
  }
})

test('print prepares the page, then takes the shell’s bridge, or the browser when that fails', async () => {
  const page = await open({ trial: '' }, { title: 'Invoices — Fieldhand' })
  await page.addInitScript(() => {
    window.print = () => {
      window.name += 'browser '
    }
  })
  await page.goto('trial.html')
  const printed = (bridge?: 'works' | 'fails') =>
    page.evaluate(bridge => {
      window.name = ''
      window.rnPrintPrep = () => {
        window.name += 'prepared '
        throw new Error('No sheet')
      }
      window.RNPrintBridge = bridge && {
        print: job => {
          if (bridge === 'fails') throw new Error('No printer')
          window.name += job
        },
      }
      window.print()
      return window.name
    }, bridge)
  expect([await printed(), await printed('works'), await printed('fails')]).toEqual([
    'prepared browser ',
    'prepared Invoices Fieldhand',
    'prepared browser ',
  ])
})

test('a double press decides one row, also in a list that is drawn anew', async () => {
  const page = await open({ trial: '<ul></ul>' })
  await page.goto('trial.html')
  await page.evaluate(() => {
    let rows = ['a', 'b', 'c']
    const list = document.querySelector('ul')!
    const draw = () => {
      list.innerHTML = rows.map(id => `<li><button data-id="${id}">Approve</button></li>`).join('')
    }
    list.addEventListener('click', ({ target }) => {
      rows = rows.filter(id => id !== (target as HTMLElement).dataset.id)
      draw()
    })
    draw()
  })
  const left = () =>
    page.locator('li button').evaluateAll(all => all.map(one => (one as HTMLElement).dataset.id).join(' '))
  await page.locator('li button').first().click()
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
  expect(await left()).toBe('b c')
  await page.locator('li button').first().click()
  expect(await left()).toBe('c')
})

test.each([
  ['drawn anew', true],
  ['left in place', false],
])(
  'a double press takes off one row that has no id, and “+” counts twice, where the rows are %s',
  async (_, isAnew) => {
    const page = await open({ trial: '<main></main>' })
    await page.goto('trial.html')
    await page.evaluate(redraws => {
      const list = document.querySelector('main')!
      const row = (name: string) => `<div>${name} <b>0</b> <button>+</button><button>×</button></div>`
      list.innerHTML = ['A', 'B', 'C'].map(row).join('')
      list.addEventListener('click', ({ target }) => {
        const { textContent: act, parentElement: pressed } = target as HTMLElement
        const units = pressed!.querySelector('b')!
        if (act === '×') pressed!.remove()
        else units.textContent = String(Number(units.textContent) + 1)
        if (redraws) list.replaceChildren(...[...list.children].map(one => one.cloneNode(true)))
      })
    }, isAnew)
    const pressTwice = async (name: string) => {
      await page.getByRole('button', { name }).first().click()
      for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
      return (await page.locator('main').innerText()).replace(/[^A-C\d]+/g, ' ').trim()
    }
    expect([await pressTwice('+'), await pressTwice('×')]).toEqual(['A 2 B 0 C 0', 'B 0 C 0'])
  },
)
