import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { beforeAll, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { built } from './built.ts'
import { frame, translate, type Device } from './frame.ts'
import { barePage, inPage, settles, stopTime, tablet, type Tools } from './kit.ts'

const { site, device } = frame()
let marsh: Row
let territories: Row[]
let alder: Row
let rep: Login
let admin: Login

beforeAll(async () => {
  marsh = await aDistributor(site.backend, { name: 'Marsh Supply' })
  territories = []
  for (const name of ['12', '01', '05']) territories.push(await aTerritory(site.backend, marsh.id, { name }))
  alder = await aStore(site.backend, territories[0]!, { name: 'Alder Ford' })
  rep = await site.backend.login({
    role: 'fieldhand',
    distributor_id: marsh.id,
    territory_id: territories[0]!.id,
    name: 'Rae',
  })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: marsh.id, name: 'Ann' })
})

/** Opens a page with this markup, on which `who` is signed in. */
async function open(who: Login, markup = '', options: Device = {}, start?: (tools: Tools) => unknown): Promise<Page> {
  const on = await device({ who, ...options })
  // Dialogs give up waiting on a poor connection. On a busy machine, that would come too early.
  await on.addInitScript(() => {
    AbortSignal.timeout = () => new AbortController().signal
  })
  return barePage(site, on, `<div class="wrap">${markup}</div>`, start)
}

/** Opens a dialog without waiting for it; `answerOf` does. */
const ask = <A>(page: Page, act: (tools: Tools, given: A) => unknown, given?: A) =>
  page.evaluate(`void (window.answer = Promise.resolve((${act.toString()})(window.tools, ${JSON.stringify(given)})))`)
const answerOf = (page: Page): Promise<unknown> => page.evaluate('window.answer')
const press = (page: Page, name: string) => page.locator(`.modal.on [name=${name}]`).click()
const said = (page: Page, words: string) => page.locator('.modal.on .acts > .msg', { hasText: words }).waitFor()

describe('the number keypad', () => {
  /** A column of boxes, the second of which takes nothing below 0; a button lies under the keypad, and one beside the column. */
  const grid = (
    rows: number,
  ) => `<button id="under" style="position:fixed;inset:auto 0 0;width:100%;height:80px">Under</button><button id="beside">Beside</button>
    <table><tbody>${Array.from(
      { length: rows },
      (_, i) => `<tr style="height:30px"><td>
      <input class="num" type="number" id="b${i}" value="${i || 12}"${i === 1 ? ' min="0"' : ''}>
    </td></tr>`,
    ).join('')}</tbody></table>`
  /** Notes the events that reach the page, and moves down the column at Enter as the count sheet does. */
  const listen = ({ session }: Tools) => {
    session.rnKeypad.claim()
    const heard: string[] = ((window as unknown as { heard: string[] }).heard = [])
    for (const type of ['input', 'change', 'keydown', 'click']) {
      document.addEventListener(type, event => {
        const { id, value } = event.target as HTMLInputElement
        if (id) heard.push(`${type} ${id} ${event instanceof KeyboardEvent ? event.key : value}`.trim())
        if (event instanceof KeyboardEvent && event.key === 'Enter')
          document.getElementById(`b${Number(id.slice(1)) + 1}`)?.focus()
      })
    }
  }
  const keys = async (page: Page, ...labels: string[]) => {
    for (const label of labels) await page.locator(`.rn-keypad [data-key="${label}"]`).tap()
  }
  const heard = (page: Page) =>
    page.evaluate<string>('heard.splice(0).filter(it => !/^click b\\d/.test(it)).join(", ")')
  const shown = (page: Page) => page.locator('.rn-keypad').isVisible()

  test('fires what typing would, and one change for each new value', async () => {
    const page = await open(rep, grid(4), tablet, listen)
    await page.tap('#b0')
    await keys(page, '5', '7', 'Tab')
    expect(await heard(page)).toBe('input b0 5, input b0 57, change b0 57, keydown b0 Tab')
    await keys(page, '±', '.', '.', '5', 'Enter')
    expect(await heard(page)).toBe('input b1 0., input b1 0.5, change b1 0.5, keydown b1 Enter')
    await keys(page, '±', '4')
    await page.tap('#b3')
    expect(await heard(page)).toBe('input b2 -, input b2 -4, change b2 -4')
    await page.keyboard.type('81')
    await keys(page, '2', 'Tab')
    expect([await page.inputValue('#b3'), await page.evaluate(() => document.activeElement!.id)]).toEqual(['812', 'b3'])
    await page.tap('#b3')
    await keys(page, '6')
    expect(await page.inputValue('#b3')).toBe('6')
    await page.tap('#b3')
    await heard(page)
    await keys(page, '6', '2')
    expect([await page.inputValue('#b3'), await heard(page)]).toEqual(['62', 'input b3 6, input b3 62'])
  })

  test('leaves a tap to what it was meant for', async () => {
    const page = await open(rep, grid(2), tablet, listen)
    await stopTime(page)
    await page.tap('#b0')
    await keys(page, '9')
    const { x, y } = (await page.locator('.rn-keypad [data-key=Done]').boundingBox())!
    await page.mouse.move(x + 9, y + 9)
    const press = async (clickCount: number) => {
      await page.mouse.down({ clickCount })
      await page.mouse.up({ clickCount })
    }
    await press(1)
    expect([await heard(page), await shown(page), await page.evaluate(() => document.activeElement!.id)]).toEqual([
      'input b0 9, change b0 9',
      false,
      '',
    ])
    // The second half of a double press is no press on what lay under the keypad.
    await press(2)
    expect(await heard(page)).toBe('')
    await press(1)
    expect(await heard(page)).toBe('click under')
    // A finger that stays on Done for long presses nothing below, either.
    await page.tap('#b0')
    const touch = await page.context().newCDPSession(page)
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 9, y: y + 9 }] })
    await page.clock.runFor(2000)
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    expect([await heard(page), await shown(page)]).toEqual(['', false])
    await press(1)
    expect(await heard(page)).toBe('click under')
    const leave = async () => {
      await page.tap('#b1')
      await page.focus('#beside')
      expect(await shown(page)).toBe(true)
    }
    await leave()
    await page.tap('#beside')
    expect([await heard(page), await shown(page)]).toEqual(['click beside', false])
    await leave()
    await page.clock.runFor(350)
    expect(await shown(page)).toBe(false)
  })

  test('keeps the box that it types into in view, with the rows that come next', async () => {
    const low =
      '<style>td { padding: 0; border: 0 } td input { height: 24px; min-height: 0 !important; padding: 0 !important }</style>'
    const page = await open(rep, low + grid(80), tablet, listen)
    const gap = () =>
      page.evaluate(() => {
        const [keypad, box] = [document.querySelector('.rn-keypad')!, document.activeElement!].map(part =>
          part.getBoundingClientRect(),
        )
        return Math.floor(keypad!.top - box!.bottom)
      })
    await page.tap('#b5')
    await keys(page, 'Enter')
    expect([(await gap()) > 72, await page.evaluate(() => scrollY)]).toEqual([true, 0])
    await page.evaluate(() => document.getElementById('b40')!.focus())
    await settles(gap).toBe(72)
    await keys(page, 'Enter')
    await settles(gap).toBe(72)
    const totals = '<div class="totals" style="position:sticky;bottom:var(--rn-keypad-h);height:50px">Totals</div>'
    await page.evaluate(totals => document.body.insertAdjacentHTML('beforeend', totals), totals)
    await keys(page, 'Enter')
    await settles(gap).toBe(120)
  })

  test('shows the rows that come next also below a heading that only goes along with its list', async () => {
    const list = `<div style="height: 1040px"></div><div style="overflow: auto"><table><thead style="position: sticky; top: 0"><tr><th>Count</th></tr></thead>
      ${[0, 1, 2, 3].map(i => `<tr style="height: 40px"><td><input id="b${i}" class="num"></td></tr>`).join('')}</table></div><div style="height: 900px"></div>`
    const page = await open(rep, list, tablet, listen)
    await page.evaluate(() => document.getElementById('b0')!.focus())
    await settles(() =>
      page.evaluate(() => {
        const [keypad, next] = [document.querySelector('.rn-keypad')!, document.getElementById('b1')!].map(part =>
          part.getBoundingClientRect(),
        )
        return !!keypad!.height && next!.bottom <= keypad!.top
      }),
    ).toBe(true)
  })

  test('comes where it is wanted: on touch screens, or where somebody said so', async () => {
    const page = await open(rep, grid(2))
    const claims = (wish?: boolean) =>
      inPage(
        page,
        ({ session }, wish) => {
          if (wish !== null) session.rnKeypad.on = wish
          return session.rnKeypad.claim()
        },
        wish ?? null,
      )
    const type = () => page.getAttribute('#b0', 'type')
    expect([await claims(), await type(), await claims(true), await type(), await claims(false)]).toEqual([
      0,
      'number',
      2,
      'text',
      0,
    ])
  })
})

test('a step can be taken back from the next page too, once, and only while the offer stands', async () => {
  const page = await open(rep)
  await stopTime(page)
  const bar = () =>
    page
      .locator('#rnUndo')
      .allInnerTexts()
      .then(texts => texts.join().replace(/\s+/g, ' '))
  const take = () => inPage(page, ({ session }) => session.rnUndoTake(session.rnParam('undo')))
  // A press that was meant for a button in the same place may come right after the bar.
  const pressedAtOnce = await inPage(page, ({ session }) => {
    session.rnOfferUndo('Verified', 'bare.html')
    const { x, y, width, height } = document.querySelector('#rnUndo a')!.getBoundingClientRect()
    return document.elementFromPoint(x + width / 2, y + height / 2)!.id
  })
  expect(pressedAtOnce).toBe('rnUndo')
  const first = await page.getAttribute('#rnUndo a', 'href')
  await inPage(page, ({ session }) => session.rnOfferUndo('Submitted <i>MS-1</i>.', 'bare.html?t=12'))
  await page.goto('bare.html')
  expect(await bar()).toBe('Submitted <i>MS-1</i>. Undo')
  await page.click('#rnUndo a')
  await page.waitForURL(/bare\.html\?t=12&undo=[0-9a-z]{8}$/)
  expect([await bar(), await take(), await bar(), await take()]).toEqual([
    'Submitted <i>MS-1</i>. Undo',
    true,
    '',
    false,
  ])
  await inPage(page, ({ session }) => session.rnOfferUndo('Verified', 'bare.html'))
  await page.goto(first!)
  expect([await take(), await inPage(page, ({ session }) => session.rnUndoPending())]).toEqual([false, null])
  for (const [given, stays] of [
    [0, 10_000],
    [300, 300],
  ] as const) {
    await inPage(page, ({ session }, ms) => session.rnOfferUndo('Verified', 'bare.html', ms), given)
    await page.clock.runFor(stays - 1)
    expect(await bar()).toBe('Verified Undo')
    await page.clock.runFor(1)
    expect([await bar(), await inPage(page, ({ session }) => session.rnUndoPending())]).toEqual(['', null])
  }
})

test('Back closes a dialog and not the page, and so does one Cancel tapped twice', async () => {
  const page = await open(rep, '<button id="opener">Open</button>')
  await page.evaluate(() => history.pushState(null, '', '?view=store'))
  const options = { accountId: alder.id, distributorId: marsh.id, receivedBy: rep.id }
  const leaveBy: Record<string, () => Promise<unknown>> = {
    Back: () => page.goBack(),
    Escape: () => page.keyboard.press('Escape'),
    Cancel: () =>
      page.locator('[name=cancel]').evaluate((cancel: HTMLElement) => {
        cancel.click()
        cancel.click()
      }),
  }
  for (const leave of Object.values(leaveBy)) {
    await page.focus('#opener')
    await ask(page, ({ session, client }, options) => session.rnRoaDialog(client, options), options)
    await leave()
    expect([
      await answerOf(page),
      new URL(page.url()).search,
      await page.evaluate(() => document.activeElement!.id),
    ]).toEqual([null, '?view=store', 'opener'])
  }
})

test('the second half of a double tap answers nothing, also where a tablet counts no taps', async () => {
  const dialog = '<dialog id="ask" class="modal"><div class="box"><button id="yes">Yes</button></div></dialog>'
  const page = await open(rep, `<button id="opener">Open</button>${dialog}`, tablet)
  const answers = await inPage(page, async ({ session }) => {
    let given = 0
    const [opener, yes] = ['opener', 'yes'].map(id => document.getElementById(id)!)
    opener!.onclick = () => session.openModal('ask')
    yes!.onclick = () => given++
    const tap = (button: HTMLElement | undefined) => {
      const finger = { bubbles: true, cancelable: true, pointerType: 'touch', clientX: 50 }
      button!.dispatchEvent(new PointerEvent('pointerdown', finger))
      button!.dispatchEvent(new PointerEvent('click', { ...finger, detail: 1 }))
    }
    tap(opener)
    tap(yes)
    const atOnce = given
    await new Promise(done => setTimeout(done, 400))
    tap(yes)
    return [atOnce, given]
  })
  expect(answers).toEqual([0, 1])
})

describe('a payment on account', () => {
  const start = (page: Page) =>
    ask(page, ({ session, client }, options) => session.rnRoaDialog(client, options), {
      accountId: alder.id,
      accountName: 'Alder Ford',
      distributorId: marsh.id,
      receivedBy: rep.id,
      receivedByName: 'Rae',
      week: '2026-03-06',
    })
  const payments = () =>
    site.backend.sql(
      `select amount::float, method, reference, notes, week_ending::text, invoice_id, received_by = $1 mine
    from rn_payments`,
      [rep.id],
    )

  const loseTheAnswer = async (page: Page) => {
    site.line.by(async ({ method, path }, pass) => {
      const answer = await pass()
      return method === 'POST' && path.includes('rn_payments') ? undefined : answer
    })
    await press(page, 'record')
    await said(
      page,
      'No answer, so it may or may not have gone through. Press Record again when you are back in signal: the payment counts only once.',
    )
    site.line.by()
  }

  test('is recorded once, also when the answer was lost', async () => {
    const page = await open(rep)
    await start(page)
    for (const amount of ['', '0.004', '-5']) {
      await page.fill('[name=amount]', amount)
      await press(page, 'record')
      await said(page, 'How much was handed over?')
    }
    await page.fill('[name=amount]', '12.346')
    await page.selectOption('[name=method]', 'card')
    expect(await page.getByLabel('Card reference').getAttribute('placeholder')).toBe(
      'last 4 digits or approval code (optional)',
    )
    await loseTheAnswer(page)
    let answer = () => {}
    site.line.by(async (_, pass) => {
      await new Promise<void>(go => {
        answer = go
      })
      return pass()
    })
    await press(page, 'record')
    await page.locator('[name=cancel]:disabled').waitFor()
    await page.goBack()
    site.line.by()
    answer()
    expect(await answerOf(page)).toEqual({ amount: 12.35, how: 'card', ref: '', week: '2026-03-06', applied: '' })
    expect(await payments()).toEqual([
      {
        amount: 12.35,
        method: 'card',
        reference: null,
        notes: null,
        week_ending: '2026-03-06',
        invoice_id: null,
        mine: true,
      },
    ])
  })

  test('is not thrown away by Escape or Back without a word', async () => {
    const page = await open(rep)
    await start(page)
    await page.fill('[name=amount]', '25')
    for (const leave of [() => page.keyboard.press('Escape'), () => page.evaluate(() => history.back())]) {
      await leave()
      await page.locator('#rnConfirm').getByRole('button', { name: 'Keep editing' }).click()
      expect(await page.inputValue('[name=amount]')).toBe('25')
    }
    await page.fill('[name=amount]', '')
    await page.keyboard.press('Escape')
    expect(await answerOf(page)).toBe(null)
  })

  test('whose answer was lost is known to the next form, and not taken twice', async () => {
    await site.backend.sql('delete from rn_payments')
    const page = await open(rep)
    const amounts = async () => (await payments()).map(({ amount }) => amount)
    const again = async (amount: string) => {
      await start(page)
      await page.fill('[name=amount]', amount)
    }
    await again('25')
    await loseTheAnswer(page)
    await press(page, 'cancel')
    expect(await answerOf(page)).toBe(null)

    // There still is no signal when the person presses again.
    site.line.by(async () => undefined)
    await again('25')
    await said(page, 'The earlier payment may or may not be recorded.')
    site.line.by()
    await press(page, 'record')
    expect([await answerOf(page), await amounts()]).toMatchObject([{ amount: 25 }, [25]])

    await again('30')
    await loseTheAnswer(page)
    await press(page, 'cancel')
    await page.reload()
    await page.waitForFunction('window.tools')
    await start(page)
    await said(
      page,
      'The earlier payment went through after all: $30.00 is recorded. Record only what came on top of it.',
    )
    await page.fill('[name=amount]', '5')
    await press(page, 'record')
    expect([await answerOf(page), await amounts()]).toMatchObject([{ amount: 5 }, [25, 30, 5]])
  })

  test('leaves the keyboard to the sign-in card that comes up meanwhile', async () => {
    const page = await open(rep)
    await start(page)
    await page.fill('[name=amount]', '5')
    site.line.by(async () => {
      await page.evaluate(() => {
        document.body.insertAdjacentHTML(
          'beforeend',
          '<dialog id="login" style="display:flex"><input id="pass"></dialog>',
        )
        document.querySelector<HTMLDialogElement>('#login')!.showModal()
      })
      return undefined
    })
    await press(page, 'record')
    await said(page, 'No answer')
    expect(await page.evaluate(() => document.activeElement!.id)).toBe('pass')
  })

  test('gives no receipt without its head', async () => {
    await aRow(site.backend, 'rn_distributor_settings', { distributor_id: marsh.id, legal_name: 'Marsh Supply LLC' })
    const page = await open(rep)
    await page.evaluate(built(`import('./paper.js')`))
    await start(page)
    await page.fill('[name=amount]', '5')
    site.line.by(async (call, pass) => (call.path.includes('rn_distributor_settings') ? undefined : pass()))
    await press(page, 'record')
    await page.getByText('The receipt could not be made: No signal').waitFor()
    site.line.by()
    await page.getByText('Try again').click()
    expect(await page.locator('#rnRoa .sheet').innerText()).toContain('Marsh Supply LLC')
    await press(page, 'done')
    expect(await answerOf(page)).toMatchObject({ amount: 5 })
    await site.backend.sql('delete from rn_distributor_settings')
  })

  test('gives a receipt that prints alone, on one page', async () => {
    await aRow(site.backend, 'rn_account_settings', {
      distributor_id: marsh.id,
      account_id: alder.id,
      account_no: '0419',
      bill_to_address: 'PO Box 9',
      bill_to_city: 'Boise',
      address: '12 Service Lane',
    })
    const page = await open(rep, '<p style="height: 3000px">The page behind</p>')
    await page.evaluate(built(`import('./paper.js')`))
    await start(page)
    await page.fill('[name=amount]', '1200')
    await page.fill('[name=reference]', ' 77 ')
    await page.fill('[name=applied]', '<b>oldest</b>')
    await loseTheAnswer(page)
    await page.fill('[name=amount]', '1300')
    await press(page, 'record')
    await said(page, 'The first try went through after all: $1200.00 is what is recorded.')
    const sheet = page.locator('#rnRoa .sheet')
    const text = (await sheet.innerText()).replace(/\s+/g, ' ')
    for (const words of [
      'Marsh Supply [no remit-to address on file',
      'Customer No: 0419 Check No: 77 Received by: Rae',
      'Received from: Alder Ford PO Box 9 Boise Payment',
      'Check #77 <b>oldest</b> $1,200.00 Amount received: $1,200.00',
      'applied to the account as shown above. Keep',
    ])
      expect(text).toContain(words)
    await page.evaluate(() => {
      window.print = () => {}
    })
    await press(page, 'print')
    const paper = (await page.pdf({ format: 'Letter' })).toString('latin1')
    expect(paper.match(/\/Type \/Page\b/g)).toHaveLength(1)
    await page.emulateMedia({ media: 'print' })
    const [behind, button] = [page.getByText('The page behind'), page.locator('[name=print]')]
    expect([await sheet.isVisible(), await behind.isVisible(), await button.isVisible()]).toEqual([true, false, false])
    // However far the page is scrolled, the printed sheet stands on the page itself, and not in the dialog.
    const onPaper = await page.evaluate(() => {
      window.rnPrintPrep!()
      return [...document.querySelectorAll('.sheet')].flatMap(sheet =>
        sheet.getClientRects().length ? !!sheet.closest('dialog') : [],
      )
    })
    expect(onPaper).toEqual([false])
    await page.emulateMedia({ media: 'screen' })
    expect(await sheet.isVisible()).toBe(true)
    await page.evaluate(() => dispatchEvent(new Event('afterprint')))
    await press(page, 'done')
    expect(await answerOf(page)).toMatchObject({ amount: 1200, ref: '77', applied: '<b>oldest</b>' })
    expect(await page.locator('.rnPrintSheet, .rnSheetHost').count()).toBe(0)
  })
})

describe('an e-mail', () => {
  const withPdf = ({ session }: Tools, fails: unknown) =>
    session.rnMailDialog({
      to: [
        { label: 'Dana', detail: 'Parts', email: 'dana@alder.com' },
        { email: 'office@alder.com', checked: false },
        { label: 'Lee' },
      ],
      subject: 'Order — Alder',
      body: 'Attached.',
      bodyPlain: '6 of 115',
      attach: {
        name: 'Order.PDF',
        make: () => {
          if (fails) throw new Error('no paper')
          return new Blob(['%PDF'])
        },
      },
    }).done
  /** Notes the `mailto:` links that the page opens, because there is no mail program here to take them. */
  const links = (page: Page) =>
    page.evaluate(() => {
      const sent: string[] = []
      window.navigation.addEventListener('navigate', event => {
        if (event.destination.url.startsWith('mailto:')) sent.push(decodeURIComponent(event.destination.url))
      })
      return void Object.assign(window, { sent })
    })

  test('goes from a computer as a draft with its PDF, as a link beside a download, or by hand', async () => {
    const page = await open(rep, '', { permissions: ['clipboard-read', 'clipboard-write'], acceptDownloads: true })
    await links(page)
    await ask(page, withPdf)
    expect((await page.locator('#rnMail .tick').allInnerTexts()).join()).toBe(
      'Dana — Parts, dana@alder.com,office@alder.com',
    )
    const [draft] = await Promise.all([page.waitForEvent('download'), press(page, 'draft')])
    expect([draft.suggestedFilename(), readFileSync(await draft.path(), 'utf8').split('\r\n')[1]]).toEqual([
      'Order.eml',
      'To: dana@alder.com',
    ])
    await said(page, 'Downloaded Order.eml.')
    const [pdf] = await Promise.all([page.waitForEvent('download'), press(page, 'open')])
    expect(pdf.suggestedFilename()).toBe('Order.PDF')
    await said(
      page,
      'Your mail program has the email, with the order written in it — press Send there. ' +
        'The PDF is in your Downloads as Order.PDF if you want to attach it too.',
    )
    expect(await page.evaluate('sent')).toEqual(['mailto:dana@alder.com?subject=Order — Alder&body=6 of 115'])
    await page.locator('[name=to]').first().uncheck()
    await press(page, 'copy')
    await said(page, 'Copied.')
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('Subject: Order — Alder\n\n6 of 115')
    expect(await page.locator('[name=cancel]').innerText()).toBe('Done')
    await press(page, 'cancel')
    await answerOf(page)
  })

  test('that could not be copied is not closed by Escape unasked; one that was copied is', async () => {
    const page = await open(rep)
    await ask(page, withPdf)
    await page.fill('[name=text]', 'Call me first.')
    await page.evaluate(() => Object.assign(navigator.clipboard, { writeText: () => Promise.reject(new Error('no')) }))
    await press(page, 'copy')
    await said(page, 'Could not copy — select the text and copy it.')
    expect(await page.locator('[name=cancel]').innerText()).toBe('Done')
    await page.keyboard.press('Escape')
    await page.locator('#rnConfNo').click()
    expect(await page.locator('[name=text]').inputValue()).toBe('Call me first.')
    await page.evaluate(() => Object.assign(navigator.clipboard, { writeText: () => Promise.resolve() }))
    await press(page, 'copy')
    await said(page, 'Copied.')
    await page.keyboard.press('Escape')
    await answerOf(page)
  })

  test('goes from a tablet through the shell or the share sheet, and not at all without its PDF', async () => {
    const page = await open(rep, '', tablet)
    await page.evaluate(() => {
      Object.assign(navigator, {
        canShare: () => true,
        share: async ({ files, text }: ShareData) => {
          if (text !== 'Attached.') throw new DOMException('', text)
          document.title = `${files![0]!.name} ${text}`
        },
      })
    })
    await ask(page, withPdf)
    // The browser's errors when somebody presses twice before its share sheet is there, and when they close that sheet.
    for (const answer of ['InvalidStateError', 'AbortError']) {
      await page.fill('[name=text]', answer)
      await press(page, 'open')
    }
    await said(page, 'Not shared.')
    expect(await page.locator('[name=cancel]').innerText()).toBe('Cancel')
    await page.fill('[name=text]', 'Attached.')
    await press(page, 'open')
    await said(page, 'Shared — address it to dana@alder.com in your mail app.')
    expect(await page.title()).toBe('Order.PDF Attached.')
    await page.evaluate(() => {
      window.RNShareBridge = {
        emailPdf: (to, subject, text, name, pdf) => {
          document.title = [to, subject, text, name, atob(pdf)].join()
          return true
        },
      }
    })
    await press(page, 'open')
    await said(page, 'Handed to your mail app with the PDF attached — press Send there.')
    expect(await page.title()).toBe('dana@alder.com,Order — Alder,Attached.,Order.PDF,%PDF')
    await ask(page, withPdf, true)
    await press(page, 'open')
    await said(page, 'Could not make the PDF: no paper')
    expect(await page.locator('#rnMail').innerText()).toContain('Order.PDF — could not be made: no paper')
  })
})

describe('a notice', () => {
  const start = (page: Page, options: object) =>
    ask(page, ({ session, client }, options) => session.rnNoticeDialog(client, options), {
      distributorId: marsh.id,
      terrs: territories.map(({ id, name }) => ({ id, name })),
      ...options,
    })
  const notices = () =>
    site.backend.sql(`select id, title, note, from_date::text, to_date::text, territory_ids, repeat, repeat_until::text
    from rn_calendar_events`)
  const fill = async (page: Page, { repeat, ...values }: Record<string, string>) => {
    if (repeat !== undefined) await page.selectOption('[name=repeat]', repeat)
    for (const [name, value] of Object.entries(values)) await page.fill(`[name=${name}]`, value)
  }

  test('is put on the calendars, changed and taken off', async () => {
    const page = await open(admin)
    await start(page, { date: '2026-03-02', groups: [{ name: 'Jess', ids: [territories[2]!.id, territories[0]!.id] }] })
    await press(page, 'save')
    await said(page, 'What should the reps see?')
    await fill(page, {
      title: ' Sales meeting ',
      from: '2026-03-03',
      to: '2026-03-10',
      repeat: 'weekly',
      until: '2026-03-01',
    })
    await press(page, 'save')
    await said(page, 'A notice that repeats every week cannot run longer than 7 days, or it would overlap itself.')
    await fill(page, { to: '2026-03-04' })
    await press(page, 'save')
    await said(page, 'The until date is before the first day.')
    await fill(page, { until: '2026-03-31' })
    await page.uncheck('[name=all]')
    await press(page, 'save')
    await said(page, 'Tick at least one territory, or every territory.')
    await page.getByText('Jess’ territories').click()
    await press(page, 'save')
    expect(await answerOf(page)).toEqual({
      action: 'saved',
      edited: false,
      title: 'Sales meeting',
      forWho: '05, 12',
      when: '3/3/2026 – 3/4/2026, every week until 3/31/2026',
      plural: true,
    })
    const [notice] = await notices()
    expect(notice).toEqual({
      id: notice!.id,
      title: 'Sales meeting',
      note: null,
      from_date: '2026-03-03',
      to_date: '2026-03-04',
      territory_ids: [territories[2]!.id, territories[0]!.id],
      repeat: 'weekly',
      repeat_until: '2026-03-31',
    })

    await start(page, { notice })
    await fill(page, { from: '2026-03-05', repeat: '' })
    expect(await page.inputValue('[name=to]')).toBe('2026-03-05')
    await page.check('[name=all]')
    await press(page, 'save')
    expect(await answerOf(page)).toEqual({
      action: 'saved',
      edited: true,
      title: 'Sales meeting',
      forWho: 'every territory',
      when: '3/5/2026',
      plural: true,
    })
    expect(await notices()).toMatchObject([
      { from_date: '2026-03-05', territory_ids: null, repeat: null, repeat_until: null },
    ])

    const asked: string[] = []
    page.on('dialog', dialog => {
      asked.push(dialog.message())
      void dialog.accept()
    })
    const [changed] = await notices()
    await start(page, { notice: changed })
    await press(page, 'remove')
    expect([await answerOf(page), asked, await notices()]).toEqual([
      { action: 'deleted', title: 'Sales meeting' },
      ['Take "Sales meeting" off the calendars?'],
      [],
    ])
    // Somebody else has deleted the notice already.
    await start(page, { notice })
    await press(page, 'remove')
    expect(await answerOf(page)).toEqual({ action: 'deleted', title: 'Sales meeting' })
  })

  test('of somebody else stays as it is, and the form stays open without signal', async () => {
    const day = { from_date: '2026-03-02', to_date: '2026-03-02' }
    const notice = await aRow(site.backend, 'rn_calendar_events', {
      distributor_id: marsh.id,
      title: 'Stock count',
      ...day,
      territory_ids: [territories[0]!.id],
    })
    const manager = await site.backend.login({
      role: 'sales_manager',
      distributor_id: marsh.id,
      territory_id: territories[0]!.id,
    })
    const page = await open(manager)
    page.on('dialog', dialog => void dialog.accept())
    await start(page, { notice: { ...notice, ...day }, mine: true })
    for (const act of ['save', 'remove']) {
      await page.fill('[name=title]', act)
      await press(page, act)
      await said(page, 'this login may not change this notice')
    }
    site.line.by(async () => undefined)
    await press(page, 'save')
    await said(page, unheard)
    expect([await page.inputValue('[name=title]'), (await notices()).map(({ title }) => title)]).toEqual([
      'remove',
      ['Stock count'],
    ])
  })
})

const unheard =
  'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.'

test('a notice whose answer was lost is put up once, as it was written last', async () => {
  const page = await open(admin)
  await ask(page, ({ session, client }, options) => session.rnNoticeDialog(client, options), {
    distributorId: marsh.id,
    terrs: [],
    date: '2026-03-09',
  })
  await page.fill('[name=title]', 'Price change')
  let isLost = false
  site.line.by(async ({ method }, pass) => {
    const reply = await pass()
    isLost ||= method === 'POST'
    return isLost ? undefined : reply
  })
  await press(page, 'save')
  await said(page, unheard)
  site.line.by()
  await page.fill('[name=title]', 'New prices')
  await press(page, 'save')
  expect(await answerOf(page)).toMatchObject({ action: 'saved', title: 'New prices' })
  expect(await site.backend.sql('select title from rn_calendar_events where from_date = $1', ['2026-03-09'])).toEqual([
    { title: 'New prices' },
  ])
})

test('a store’s parts people are a tap away, without signal too', async () => {
  for (const [sort, [name, kind]] of [
    ['Dana Whitlock 4471', 'parts'],
    ['Ana Ruiz', 'advisor'],
    ['Kim Lee', 'parts'],
  ].entries()) {
    await aRow(site.backend, 'rn_account_employees', {
      distributor_id: marsh.id,
      account_id: alder.id,
      name,
      kind,
      sort,
    })
  }
  const page = await open(rep, '<input id="who"><div id="names"></div>')
  const draw = () =>
    inPage(
      page,
      async ({ data, session, client }, id) => {
        const roster = await data.rnLoadSigners(client, id)
        session.rnSignerChips(
          document.getElementById('names'),
          document.getElementById('who') as HTMLInputElement,
          data.rnSignerNames(roster),
        )
      },
      alder.id,
    )
  const names = () =>
    page
      .locator('#names')
      .innerText()
      .then(text => text.replace(/\s+/g, ' '))
  await draw()
  expect(await names()).toBe('Tap a name: Dana Whitlock Kim Lee')
  site.line.by(async () => undefined)
  await page.reload()
  await page.waitForFunction('window.tools')
  await draw()
  await page.fill('#who', 'kim')
  expect(await names()).toBe('Tap a name: Kim Lee or the typed one is added as another person')
  await translate(page)
  await page.click('text=Kim Lee')
  expect([await page.inputValue('#who'), await page.locator('.rnSigner.on').innerText()]).toEqual([
    'Kim Lee',
    'Kim Lee',
  ])
  await page.fill('#who', 'Zoe')
  expect(await names()).toBe('No parts person by that name — it is added when this is signed.')
})
