// What the database and the devices hold of everything that was typed.
import { heldThere, onFile, type Place, type Standing } from '../told.ts'
import { isPar, savedOf, type Play, type Store } from './play.ts'
import { open } from './tabs.ts'

/**
 * Reads the devices first. Work that leaves a device after that is in the database when it is read: it may be found twice, but never missed.
 */
export async function standing(play: Play): Promise<Standing> {
  const held = []
  for (const device of play.devices) {
    const { page } = play.tabs.find(tab => tab.device === device) ?? (await open(play, device))
    held.push(
      ...(await page.evaluate(async () =>
        (await window.rnOutbox!.all()).flatMap(job => (job.kind === 'visit-save' ? job.payload : [])),
      )),
    )
  }
  return heldThere(await onFile(play.backend, play.round.distributor), held)
}

/** What stands in a box of any call, for a message. */
export const inBox = (all: Standing, box: string) =>
  [...all]
    .filter(([, places]) => places.some(place => place.box === box))
    .map(([text]) => text)
    .join(', ')

/** Throws where something that the rep was told is saved for a store stands nowhere. */
export function mustStand(play: Play, all: Standing, store: Store, after: string): void {
  const lost = savedOf(play, store).filter(({ text }) => !all.has(text))
  if (!lost.length) return
  const list = lost.map(
    ({ text, box, why, visit }) =>
      `${text} in ${box} of ${store.name} (${why}; call ${visit}) stands nowhere, only ${inBox(all, box)}`,
  )
  throw new Error(`${after}: ${list.join(', ')}`)
}

/** Held work that has reached the database may have landed on another call of its store and day. From now on its texts are known to stand there. */
export async function findCalls(play: Play, store: Store): Promise<void> {
  const all = await standing(play)
  for (const entry of savedOf(play, store)) {
    const places: Place[] = all.get(entry.text) ?? []
    if (!isPar(entry.box) && !places.some(({ visit }) => visit === entry.visit))
      entry.visit = places[0]?.visit ?? entry.visit
  }
}
