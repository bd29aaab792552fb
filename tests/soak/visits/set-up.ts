// A rep with two stores, a tablet and a phone. Both devices have a copy of the application, and bad lines.
import { aRow } from '../../backend/make.ts'
import type { Frame } from '../../pages/frame.ts'
import { aRound } from '../../pages/held.ts'
import { waitForCopy } from '../../pages/kit.ts'
import { dice, luckBy } from '../dice.ts'
import { hurry, pace } from '../hands.ts'
import { weatherOn } from '../weather.ts'
import { newParts, oldPart, type Device, type Play } from './play.ts'

/** `mend` makes the lines good for whatever comes after the play. */
export async function aPlay(frame: Frame, seed: number): Promise<{ play: Play; mend: () => Promise<unknown> }> {
  const { site } = frame
  const { backend } = site
  const round = await aRound(backend, ['Alder', 'Birch'])
  const { distributor: distributor_id } = round
  for (const part_no of newParts) await aRow(backend, 'rn_products', { distributor_id, part_no })
  for (const { id: account_id } of round.stores)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id, account_no: '4410' })
  for (const { id: account_id } of round.stores)
    await aRow(backend, 'rn_account_products', { distributor_id, account_id, part_no: oldPart, sort: 9 })
  const devices = await someDevices(frame, round.rep)

  const play: Play = {
    ...luckBy(dice(seed)),
    backend,
    round,
    devices,
    tabs: [],
    opened: 0,
    async turn(to) {
      play.log.push(`the line is ${to}`)
      await Promise.all([line.turn(to), files.turn(to)])
    },
    log: [],
    entries: new Map(),
    written: 0,
    passing: new Map(),
    arrived: new Set(),
    blanked: new Set(),
    savedOn: new Set(),
    shelves: new Map(),
    papers: new Map(),
    unsold: new Set(),
    colleagues: new Set(),
    read: [],
    told: 0,
    deleted: null,
  }
  // The lines have dice of their own: how many requests a page sends depends on the machine, and the rep shall do the same all the same.
  const line = weatherOn(site.line, dice(seed + 1), ({ method, path, body }) => {
    if (method === 'DELETE') play.deleted = /rn_visits\?.*\bid=eq\.([\w-]+)/.exec(path)?.[1] ?? play.deleted
    for (const [text] of body.toString().matchAll(/note \d+|\d+\.[27]?5|\b50\d{4}\b/g)) play.arrived.add(text)
  })
  const files = weatherOn(site.files, dice(seed + 2), () => {})
  return { play, mend: () => Promise.all([line.end(), files.end()]) }
}

function someDevices({ device: aDevice }: Frame, who: Play['round']['rep']): Promise<Device[]> {
  const now = Date.now()
  // On the next day, pages ask about counts of the day before. So it isn't midnight in the devices' zone while this is played.
  const hour = Number(new Date(now).toLocaleTimeString('sv', { timeZone: 'America/Denver' }).slice(0, 2))
  const timezoneId = hour > 0 && hour < 23 ? 'America/Denver' : 'America/New_York'
  return Promise.all(
    ['tablet', 'phone'].map(async name => {
      const on = await aDevice({ who, serviceWorkers: 'allow', timezoneId })
      await hurry(on, now)
      const first = await on.newPage()
      await first.goto('install.html')
      await waitForCopy(first, pace)
      await first.close()
      return { name, on, drafts: new Map() }
    }),
  )
}
