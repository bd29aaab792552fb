/*
 * Drives pages in a real browser and checks how cards fold, turn into full screens and close
 * again, how dialogs answer, and how the browser's Back runs through all of these. A test gets a
 * page from the shared opener, runs callbacks inside it with the theme module as argument, then
 * reads classes, history state and visibility. Those callbacks cannot see variables of the test,
 * so values go in as arguments and stay on `window` between calls. Back and closing finish later
 * than the call that starts them, hence the many waits between steps.
 */
import type { BrowserContextOptions, Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { tablet } from './kit.ts'
import { has, trial, use, type Trial } from './trial.ts'

/**
 * The keys of the object given to `open` name the pages: `{ list: store }` is visited as
 * `list.html`, `{ trial: cards }` as `trial.html`.
 */
const open = trial()

describe('Back', () => {
  /** A page with a list and a store, told apart by its address, as the accounts page is. */
  const store = `
    <div class="view on" id="v-list"><a href="#" id="open">Alder Ford</a></div>
    <div class="view" id="v-store">
      <section class="card" id="details"><h2>Alder Ford</h2><p class="sub">Independent</p><label class="f">Phone <input id="phone" value="1"></label></section>
      <section class="card" id="people"><div class="head"><h2>People</h2><button type="button" class="btn go shutHide">Save</button></div><p>Rows</p><a href="#" id="away">To the list</a></section>
    </div>
    <script type="module">
      import { rnCollapseReset, rnMakeCollapsible } from './theme.js'
      window.RN_CARD_SCREENS = true
      window.heard = 0
      const draw = () => {
        const inStore = location.search === '?a=1'
        document.getElementById('v-list').classList.toggle('on', !inStore)
        document.getElementById('v-store').classList.toggle('on', inStore)
      }
      document.getElementById('open').onclick = event => {
        event.preventDefault()
        history.pushState({}, '', '?a=1')
        rnCollapseReset()
        draw()
        rnMakeCollapsible('details')
        rnMakeCollapsible('people')
      }
      addEventListener('popstate', () => { window.heard += 1; draw() })
    </script>`

  /** The store, its first card open as a screen. */
  async function openStore(options: BrowserContextOptions = tablet): Promise<Page> {
    // The link pushes `?a=1` and the heading then opens the screen, so one Back has to close the
    // screen and a second one leaves the store. The last wait ends when `rnScreenIn` is absent,
    // which keeps a test from acting halfway through the opening.
    const page = await open({ list: store }, options)
    await page.goto('list.html')
    await page.click('#open')
    await page.click('#details h2')
    await page.waitForSelector('#details.rnScreen:not(.rnScreenIn)')
    return page
  }
  /** Asks before a screen closes, as long as the phone number is not the one on file. */
  const guard = (page: Page) =>
    use(page, theme => {
      // True lets the screen close and false keeps it. The number on file is the `1` in the
      // markup, so an untouched field closes without a question.
      window.rnScreenGuard = async () => {
        const phone = document.querySelector<HTMLInputElement>('#phone')!
        if (phone.value === '1') return true
        if (
          !(await theme.rnConfirm('Save changes?\n\nYou have unsaved changes to Alder Ford.', {
            ok: 'Discard',
            cancel: 'Keep editing',
          }))
        )
          return false
        // With the old number back, a further call of the guard passes without asking, and the
        // test can read from the field that Discard was carried out.
        phone.value = '1'
        return true
      }
    })
  // `history.back()` returns before the browser has moved, so a caller has to wait for the effect
  // before it checks anything or presses again.
  const back = (page: Page) => page.evaluate(() => history.back())
  const question = (page: Page) => page.locator('#rnConfirm')
  // Closed means folded in its place in the page, not merely without the screen class.
  const closed = (page: Page) => page.waitForSelector('#details.shut:not(.rnScreen)')

  test('closes a screen, then leaves the store', async () => {
    const page = await openStore()
    await back(page)
    await closed(page)
    // The address is still that of the store, so the first Back used up the screen's own history
    // entry. The empty body class shows that `rnScreenOn` went with it.
    expect(await page.evaluate(() => [location.search, window.name, document.body.className])).toEqual(['?a=1', '', ''])
    await back(page)
    // This Back reaches the page's own popstate listener, which shows the list because the address
    // no longer ends in `?a=1`.
    await page.waitForSelector('#v-list.on')
  })

  test('asks about unsaved work each time, and closes one thing at a time', async () => {
    const page = await openStore()
    await guard(page)
    await page.fill('#phone', '2')
    await back(page)
    await question(page).getByText('You have unsaved changes to Alder Ford.').waitFor()
    await page.click('text=Keep editing')
    // The refused Back has already moved through history. The next one may start only when the
    // screen's entry is current again, or it would set out from the store's entry and leave the
    // store.
    await page.waitForFunction(() => history.state?.rnScreen === 'details')
    await back(page)
    await question(page).waitFor()
    // Back on the question closes only the question, and the address is still that of the store.
    await back(page)
    await question(page).waitFor({ state: 'hidden' })
    await page.waitForFunction(() => history.state?.rnScreen === 'details')
    expect([await has(page, '#details.rnScreen'), new URL(page.url()).search]).toEqual([true, '?a=1'])
    await back(page)
    await page.click('text=Discard')
    await closed(page)
    expect(await page.inputValue('#phone')).toBe('1')
    // Four Backs have gone by and the page's own popstate listener has heard none of them. Had it
    // heard one, it would have drawn the page again under the open screen.
    expect(await page.evaluate(() => (window as unknown as { heard: number }).heard)).toBe(0)
    await back(page)
    await page.waitForSelector('#v-list.on')
  })

  test('waits for a guard that answers late, however often somebody presses', async () => {
    const page = await openStore()
    await page.evaluate(() => {
      // One resolver is added for each call of the guard, so the length counts the calls. The list
      // hangs on `window` because later evaluations have to reach it.
      const asked: ((yes: boolean) => void)[] = []
      Object.assign(window, { asked })
      window.rnScreenGuard = () => new Promise(answer => asked.push(answer))
    })
    const answer = (yes: boolean) =>
      page.evaluate(yes => {
        const { asked } = window as unknown as { asked: ((yes: boolean) => void)[] }
        // Settles the newest question and hands back how often the guard has been asked so far.
        asked.at(-1)!(yes)
        return asked.length
      }, yes)
    // Until the guard has answered, each Back is undone by a step forward. Otherwise the next Back could leave for another page.
    for (let presses = 0; presses < 3; presses++) {
      // Two entry changes make up one press: the step back and the step forward that undoes it.
      // The listener is in place before `history.back()`, so neither is missed. Waiting for the
      // state alone could succeed at once, since it already reads `details` before the press takes
      // effect.
      await page.evaluate(
        () =>
          new Promise<void>(there => {
            let steps = 0
            navigation.addEventListener('currententrychange', function step() {
              if (++steps < 2) return
              navigation.removeEventListener('currententrychange', step)
              there()
            })
            history.back()
          }),
      )
      await page.waitForFunction(() => history.state?.rnScreen === 'details')
    }
    // Three presses, yet one call of the guard: while an answer is pending, another Back does not
    // ask again.
    expect(await answer(false)).toBe(1)
    await page.waitForFunction(() => history.state?.rnScreen === 'details')
    await page.click('text=‹ Done')
    await page.click('text=‹ Done')
    // Done was pressed twice and the second question is still open, so the screen must not have
    // begun to leave. The count of 2 below shows that both presses shared one call.
    expect(await has(page, '#details.rnScreen:not(.rnScreenOut)')).toBe(true)
    expect(await answer(true)).toBe(2)
    await closed(page)
    // The entry now current carries no `rnScreen`, so closing by Done also steps off the screen's
    // entry, again without the page's listener hearing it.
    expect(
      await page.evaluate(() => [
        location.search,
        history.state?.rnScreen,
        (window as unknown as { heard: number }).heard,
      ]),
    ).toEqual(['?a=1', undefined, 0])
  })

  test('closes a screen whose guard has drawn the page again', async () => {
    const page = await openStore()
    await use(page, theme => {
      // Setting `outerHTML` puts a new element in the place of the one being closed. Closing
      // therefore has to end on the card that now has this id; work on the old node would change
      // nothing on the page.
      window.rnScreenGuard = () => {
        theme.rnCollapseReset()
        document.getElementById('details')!.outerHTML =
          '<section class="card" id="details"><h2>Alder Ford</h2><p>As on file</p></section>'
        theme.rnMakeCollapsible('details')
        return true
      }
    })
    await page.click('text=‹ Done')
    await closed(page)
    // The body class and the history entry belong to the screen rather than to the card, so they
    // are checked apart from it. Opening the new card afterwards proves that it was wired and that
    // nothing of the old screen blocks it.
    await page.waitForFunction(() => !document.body.classList.contains('rnScreenOn') && !history.state?.rnScreen)
    await page.click('#details h2')
    await page.waitForSelector('#details.rnScreen')
  })

  test('closes layers in the order they were registered, and a question before the screen under it', async () => {
    const page = await openStore()
    await use(page, theme => {
      // A layer is a pair of functions: one tells whether it is open, the other closes it. Here a
      // name in the set stands for an open layer, and `rnBackLayerOpened` is called once for each
      // of the two.
      const open = new Set(['first', 'second'])
      Object.assign(window, { open })
      for (const name of ['first', 'second'])
        theme.rnBackLayer(
          () => open.has(name),
          () => open.delete(name),
        )
      theme.rnBackLayerOpened()
      theme.rnBackLayerOpened()
      void theme.rnSay('Over everything')
    })
    const left = () => page.evaluate(() => [...(window as unknown as { open: Set<string> }).open].join())
    // The set goes from first and second to second alone here, and is empty after the next Back.
    // The Back after that hides the message, and the last one closes the screen.
    await use(page, theme => theme.rnBackLayerDone())
    await page.waitForFunction(() => (window as unknown as { open: Set<string> }).open.size === 1)
    expect(await left()).toBe('second')
    await back(page)
    await page.waitForFunction(() => (window as unknown as { open: Set<string> }).open.size === 0)
    await back(page)
    await page.locator('#rnSay').waitFor({ state: 'hidden' })
    expect(await has(page, '#details.rnScreen')).toBe(true)
    // The final Back needs the screen's entry to be current, which may be true a little later than
    // the message is hidden.
    await page.waitForFunction(() => history.state?.rnScreen)
    await back(page)
    await closed(page)
  })
})

describe('a card', () => {
  const cards = `
    <section class="card" id="plain"><h2>Visit history</h2><p class="sub">Newest first</p><p id="rows">Rows</p></section>
    <section class="card" id="parts"><div class="head"><h2>Parts</h2><input id="find" placeholder="Find a part"><select id="year"><option>1</option><option>2</option></select>
      <button type="button" class="btn">Start</button><button type="button" class="btn go shutHide">Save</button></div><p>Many parts</p></section>`
  async function wire(options: Trial = {}, screens = true): Promise<Page> {
    const page = await open({ trial: cards }, options)
    await page.goto('trial.html')
    // The flag is set before the cards are wired, and passed as an argument because the callback
    // runs in the browser, where `screens` does not exist.
    await page.evaluate(flag => {
      window.RN_CARD_SCREENS = flag
    }, screens)
    await use(page, theme => {
      theme.rnMakeCollapsible('plain', false)
      theme.rnMakeCollapsible('parts')
      // An id without a card has to be passed over without an error.
      theme.rnMakeCollapsible('no such card')
    })
    return page
  }

  test('folds to its heading and opens at a tap on it, its controls left alone', async () => {
    const page = await wire()
    // Gives the visibility of heading, subtitle and rows in that order: `true,false,false` is a
    // folded card, `true,true,true` an open one.
    const seen = async () =>
      (
        await Promise.all(
          ['Visit history', 'Newest first', '#rows'].map(what =>
            page.locator(what.startsWith('#') ? what : `text=${what}`).isVisible(),
          ),
        )
      ).join()
    expect(await seen()).toBe('true,false,false')
    // The point lies far to the right of the short heading text, so the strip beside the words has
    // to work as well.
    await page.click('#plain', { position: { x: 400, y: 8 } })
    expect(await seen()).toBe('true,true,true')
    await page.click('#rows')
    expect(await seen()).toBe('true,true,true')
    await page.emulateMedia({ media: 'print' })
    // This click does fold the card, but print shows it in full all the same. Back on the screen
    // medium, the fold becomes visible as `true,false,false`.
    await page.locator('#plain h2').dispatchEvent('click')
    expect(await seen()).toBe('true,true,true')
    await page.emulateMedia({ media: 'screen' })
    expect(await seen()).toBe('true,false,false')

    await page.focus('#plain h2')
    // The markup of `plain` has no `.head`; wiring puts one around its heading. The words `folded`
    // and `open` are in the accessibility tree, for people who cannot see the fold.
    const heard = () => page.locator('#plain .head').ariaSnapshot()
    expect(await heard()).toContain('folded: Visit history')
    await page.keyboard.press('Enter')
    expect(await seen()).toBe('true,true,true')
    expect(await heard()).toContain('open: Visit history')

    await page.click('text=Start')
    expect(await has(page, '#parts.shut')).toBe(true)
    await page.fill('#find', '115')
    // A button in the heading row leaves the card folded, while typing in its search field opens
    // it, since the results would otherwise stay hidden. Both cards are open now, and the set
    // holds their ids with a leading `!`.
    expect([await has(page, '#parts.shut'), await use(page, theme => [...theme.rnShutSet()])]).toEqual([
      false,
      ['!plain', '!parts'],
    ])
    // Wiring a card twice must not add a second click handler: one click would then toggle twice
    // and leave the card open.
    await use(page, theme => theme.rnMakeCollapsible('parts'))
    await page.click('#parts h2')
    expect(await has(page, '#parts.shut')).toBe(true)
    await page.selectOption('#year', '2')
    expect(await has(page, '#parts.shut')).toBe(false)
  })

  // The last two values are whether the page allows screens and whether one is expected. With a
  // mouse the limit is a width of 900 px, inclusive; a finger gets a screen even at 1280 px,
  // unless the stored setting or the page says no.
  test.each([
    ['a mouse at 900 px', { viewport: { width: 900, height: 800 } }, true, true],
    ['a mouse at 901 px', { viewport: { width: 901, height: 800 } }, true, false],
    ['a finger', { ...tablet, viewport: { width: 1280, height: 800 } }, true, true],
    ['a finger, turned off by hand', { ...tablet, stored: { 'rn.screens': 'off' } }, true, false],
    ['a finger on a page without screens', tablet, false, false],
  ])('becomes a screen or opens in place: %s', async (_, options, allowed, screen) => {
    const page = await wire(options, allowed)
    await page.click('#plain h2')
    // The card is open in all five cases, so `shut` is false throughout; just the manner of
    // opening differs.
    expect([
      await has(page, '#plain.rnScreen'),
      await has(page, 'body.rnScreenOn'),
      await has(page, '#plain.shut'),
    ]).toEqual([screen, screen, false])
  })

  test('that is a screen outlives being drawn again, and lets go when it is hidden', async () => {
    const page = await wire(tablet)
    // Unlike in the mouse test above, a choice in the heading row leaves the card folded here,
    // where opening it would mean a whole screen.
    await page.selectOption('#year', '2')
    expect(await has(page, '#parts.shut')).toBe(true)
    await page.click('#plain h2')
    const redraw = () =>
      use(page, theme => {
        // The tall rows give the screen something to scroll, and the new element would by itself
        // start at the top.
        document.getElementById('plain')!.outerHTML =
          '<section class="card" id="plain"><h2>Visit history</h2><p id="rows" style="height:3000px">New rows</p></section>'
        theme.rnMakeCollapsible('plain')
      })
    // A tap can start something that redraws the card.
    await page.click('#rows')
    await redraw()
    // The scroll event comes later than the `scrollTo` call. Waiting for it makes sure that
    // listeners have heard of position 500 before the card is replaced.
    await page.locator('#plain').evaluate(
      card =>
        new Promise<void>(done => {
          card.addEventListener('scroll', () => done(), { once: true })
          card.scrollTo(0, 500)
        }),
    )
    // Within this time, the page has checked twice whether the tapped card is still shown.
    await page.evaluate(
      () =>
        new Promise(done => {
          setTimeout(done, 400)
        }),
    )
    await redraw()
    expect(await page.locator('#plain').evaluate(card => card.scrollTop)).toBe(500)
    await page.getByText('‹ Done').waitFor()
    expect(await has(page, 'body.rnScreenOn #plain.rnScreen:not(.shut)')).toBe(true)
    // An ancestor is hidden and the card itself is not touched, so the screen has to notice that
    // it is no longer shown.
    await page.evaluate(() => {
      document.querySelector<HTMLElement>('.wrap')!.style.display = 'none'
    })
    // By default this wait asks for a visible element, which a card inside a hidden wrapper can
    // never be; `attached` asks just for its presence.
    await page.waitForSelector('body:not(.rnScreenOn) #plain.shut:not(.rnScreen)', { state: 'attached' })
  })

  test('gives way to another as a screen, and stays open in its place', async () => {
    const page = await wire(tablet)
    await page.click('#plain h2')
    await use(page, theme => theme.rnScreenOpen(document.getElementById('parts')!))
    // The first card has lost the screen but not its open state, and the single `.rnScreenBack`
    // shows that none was left behind by it.
    expect([await has(page, '#plain.rnScreen, #plain.shut'), await page.locator('.rnScreenBack').count()]).toEqual([
      false,
      1,
    ])
    await use(page, theme => theme.rnCollapseReset())
    expect(await has(page, '.rnScreen, .rnScreenOn')).toBe(false)
  })
})

describe('a dialog', () => {
  /** Opens a question and keeps its answer on the page. */
  const ask = (page: Page) =>
    use(page, theme => {
      // The name `open` stands for a question without an answer; `true` or `false` replaces it
      // once the promise settles. The promise is not returned, so `ask` ends while the dialog is
      // still up.
      window.name = 'open'
      void theme.rnConfirm('Void <b>MS-000117</b>?\nIt was paid.\n\nThe van gets its stock back.').then(yes => {
        window.name = String(yes)
      })
    })
  // The answer is kept as text, and the text `false` is truthy, so a no ends this wait just as a
  // yes does.
  const answered = (page: Page) => page.waitForFunction(() => window.name !== 'open' && window.name)

  test('answers by its buttons and keys, and gives the focus back', async () => {
    const page = await open({ trial: '<button id="from">Void</button>' })
    await page.goto('trial.html')
    for (const [act, yes] of [
      // Enter alone answers no, because yes would lose something.
      ['Enter', 'false'],
      ['Escape', 'false'],
      ['#rnConfNo', 'false'],
      ['#rnConfYes', 'true'],
      ['Tab Enter', 'true'],
    ] as const) {
      await page.focus('#from')
      await ask(page)
      // The text up to the blank line becomes the heading, and its tags appear as plain characters
      // instead of turning into bold type.
      expect(await page.locator('#rnConfirm h2').innerText()).toBe('Void <b>MS-000117</b>?\nIt was paid.')
      // A click beside the dialog must not count as an answer.
      await page.mouse.click(5, 400)
      expect(await page.evaluate(() => window.name)).toBe('open')
      // An entry with `#` is a button to click, any other a row of keys: `Tab Enter` moves from
      // the no button, which has the focus at first, to yes and presses it.
      if (act.startsWith('#')) await page.click(act)
      else for (const key of act.split(' ')) await page.keyboard.press(key)
      expect(await (await answered(page)).jsonValue(), act).toBe(yes)
      expect(await page.evaluate(() => document.activeElement!.id)).toBe('from')
    }
    // Five questions have been asked, and the page still holds one dialog element, so it is used
    // again and not piled up.
    expect(await page.locator('#rnConfirm').count()).toBe(1)
  })

  test('that follows another one is not answered by the second half of a double press', async () => {
    const page = await open({ trial: '' })
    await page.goto('trial.html')
    await use(page, theme => {
      void theme.rnConfirm('Post it?').then(() => theme.rnConfirm('Send it?'))
    })
    await page.locator('#rnConfYes').click()
    await page.locator('h2', { hasText: 'Send it?' }).waitFor()
    // The pointer still rests where the first yes was clicked. A press with a click count of 2 is
    // what the browser sees as the second half of a double click, and the new question has to stay
    // open through it.
    for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
    expect(await page.locator('#rnConfirm[open]').count()).toBe(1)
    await page.locator('#rnConfYes').click()
    expect(await page.locator('#rnConfirm[open]').count()).toBe(0)
  })

  test('that is asked for again settles the first call', async () => {
    const page = await open({ trial: '' })
    await page.goto('trial.html')
    await ask(page)
    await use(page, theme => {
      void theme.rnConfirm('Post it?')
    })
    // A newer question takes the place of the open one, whose caller gets a no instead of a
    // promise that never settles.
    expect(await (await answered(page)).jsonValue()).toBe('false')
    await use(page, theme => {
      void theme.rnSay('Not saved', 'One\nline.\n\nAnother.')
    })
    // A blank line starts a new paragraph, while a single line break reads as a space:
    // `One\nline.` comes out as `One line.`
    expect(await page.locator('#rnSay p').allInnerTexts()).toEqual(['One line.', 'Another.'])
    await page.keyboard.press('Enter')
    // Enter closes the message and leaves the question alone. With no `ok` label given, the yes
    // button of `Post it?` reads `Post`.
    expect([await page.locator('#rnSay').isVisible(), await page.locator('#rnConfYes').innerText()]).toEqual([
      false,
      'Post',
    ])
    // The question under the message has the focus again.
    await page.keyboard.press('Enter')
    expect(await page.locator('#rnConfirm').isVisible()).toBe(false)
  })
})
