// Calls at random on the visit page itself: counted, saved, reloaded, merged and thrown away, in several tabs, on two devices and on bad lines. The
// play notes what the page tells the rep, and in the end the database has to hold just that.
import { dist, laterVersion, version } from '../pages/built.ts'
import type { Frame } from '../pages/frame.ts'
import { rest, waitsFor } from './hands.ts'
import { cancel, cancelOnList, tidyHeld } from './visits/discarding.ts'
import { finish } from './visits/finish.ts'
import { closeWithoutSale } from './visits/no-sale.ts'
import { invoice, signElsewhere } from './visits/paper.ts'
import type { Play, Tab } from './visits/play.ts'
import { save, toList } from './visits/saving.ts'
import { aPlay } from './visits/set-up.ts'
import { goBack, openStore, reload } from './visits/sheets.ts'
import { close, closeAll, open } from './visits/tabs.ts'
import { changeShelf, type } from './visits/typing.ts'

/** What may happen next, in the tab that the rep uses. Acts with a greater weight happen more often. */
type Acts = [weight: number, act: (play: Play, tab: Tab) => Promise<unknown>][]

const anywhere: Acts = [
  [2, play => play.turn(play.oneOf(['good', 'good', 'slow', 'rough', 'rough', 'silent', 'away', 'away']))],
  [2, play => rest(play.below(9000))],
  [0.7, reload],
  [0.8, signElsewhere],
  [1.5, async play => play.tabs.length < 4 && open(play)],
  [0.3, close],
  [0.2, closeAll],
]
const onSheet: Acts = [
  [8, type],
  [1.5, changeShelf],
  [1, invoice],
  [6, save],
  [3, toList],
  [0.5, goBack],
  [0.4, cancel],
  [0.4, closeWithoutSale],
]
const onList: Acts = [
  [9, openStore],
  [2, tidyHeld],
  [0.7, cancelOnList],
]

/** The version to which every play updates its devices. */
let later = ''

/** Answers how often the rep was told that something is saved. */
export async function playVisits(frame: Frame, seed: number, steps: number): Promise<number> {
  const { site } = frame
  later ||= laterVersion()
  const { play, mend } = await aPlay(frame, seed)
  const { log, tabs } = play
  try {
    for (let step = 0; step < steps; step++) {
      if (step === Math.floor(steps / 2)) {
        log.push('the application is updated')
        await site.update(later)
      }
      const tab = tabs.length ? play.oneOf(tabs) : await open(play)
      await play.weighted([...anywhere, ...(tab.sheet ? onSheet : onList)])(play, tab)
    }
    await finish(play, version(later).mark)
    return play.told
  } catch (error) {
    for (const { name, page } of tabs) {
      log.push(`${name} waits for ${await waitsFor(page).catch(String)}`)
      log.push(`${name} shows ${page.url()}: ${await page.locator('body').innerText({ timeout: 1000 }).catch(String)}`)
    }
    throw new Error(
      `Seed ${seed}: ${error instanceof Error ? error.message : String(error)}\n${log.slice(-110).join('\n')}`,
      { cause: error },
    )
  } finally {
    await mend()
    await site.update(dist)
    for (const { on } of play.devices) await on.close()
  }
}
