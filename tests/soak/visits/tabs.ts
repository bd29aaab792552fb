// Tabs are opened and closed.
import { done, rest } from '../hands.ts'
import { leave } from './drafts.ts'
import type { Play, Store, Tab } from './play.ts'

export async function open(play: Play, device = play.oneOf(play.devices)): Promise<Tab> {
  const page = await device.on.newPage()
  page.on('dialog', dialog => void dialog.accept().catch(() => {}))
  const tab = { name: `tab ${++play.opened} (${device.name})`, page, device, sheet: null }
  play.tabs.push(tab)
  play.log.push(`${tab.name} opens`)
  await page.goto(`visit.html?t=${play.round.territory}`)
  const isIn = () =>
    page
      .locator('.view.on')
      .waitFor({ timeout: 5000 })
      .then(
        () => true,
        () => false,
      )
  // Without signal, the first page of a device can't know who has signed in. It goes on by itself when the signal is back.
  while (!(await isIn())) await play.turn('good')
  await done(page)
  return tab
}

export async function close(play: Play, tab: Tab): Promise<void> {
  play.log.push(`${tab.name} is closed`)
  // The page writes a draft a quarter of a second after the last key.
  await rest(400)
  play.tabs.splice(play.tabs.indexOf(tab), 1)
  leave(play, tab)
  await tab.page.close()
}

export async function closeAll(play: Play): Promise<void> {
  while (play.tabs.length) await close(play, play.tabs[0]!)
}

/** The sheets on which other tabs of a device show a store. */
export const besideOn = ({ tabs }: Play, { device, sheet: own }: Tab, store: Store) =>
  tabs.flatMap(({ device: its, sheet }) => (its === device && sheet?.store === store && sheet !== own ? [sheet] : []))
