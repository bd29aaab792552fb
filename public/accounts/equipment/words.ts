// Texts about machines on the Equipment card.
import { money, sum } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import type { Machine } from './state.ts'

/** Whether the store has bought the machine. All others are lent to it. */
export const isOwned = ({ ownership }: Pick<Machine, 'ownership'>): boolean => ownership === 'owned'
/** Whether the machine is still at the store: a lent one wasn't returned, and one that the store owns isn't gone. */
export const isHere = ({ removed_on }: Pick<Machine, 'removed_on'>): boolean => !removed_on

/** Whether the machine is lent to the store, and still there. */
export const isLent = (machine: Pick<Machine, 'ownership' | 'removed_on'>): boolean =>
  !isOwned(machine) && isHere(machine)

const muted = (words: string) => html`<span class="muted">${words}</span>`

/** A person's remark about a machine: the note without the words "imported from …" that an import adds. */
export const remarkOf = (note: string | null): string => (note ?? '').replace(/[\s·]*imported from.*$/is, '').trim()

/** Names the files that these machines were imported from, each file once. */
export function provenance(machines: Pick<Machine, 'note'>[]): string {
  const files = machines.flatMap(({ note }) => /imported from ([^·]+)/i.exec(note ?? '')?.[1]!.trim() || [])
  return [...new Set(files)].join(', ')
}

type CountedMachine = Pick<Machine, 'ownership' | 'removed_on' | 'cost' | 'note'>

/** The line below the Equipment card's title, such as "3 machines on loan · $900.00 at cost · 1 returned". */
export function registerSummary(machines: CountedMachine[]): Markup {
  const lent = machines.filter(isLent)
  // How many machines the store owns and has; how many of its own are gone; how many lent ones were returned.
  const owned = machines.filter(machine => isOwned(machine) && isHere(machine)).length
  const ownedGone = machines.filter(machine => isOwned(machine) && !isHere(machine)).length
  const returnedCount = machines.length - lent.length - owned - ownedGone
  const lentCost = sum(lent.map(({ cost }) => cost))
  const fileWords = provenance(machines)
  const besides = html`${owned > 0 && ` · ${owned} owned by the shop`}${returnedCount > 0 && muted(` · ${returnedCount} returned`)}`
  if (lent.length)
    return html`${counted(lent.length, 'machine')} on loan${lentCost !== 0 && ` · ${money(lentCost)} at cost`}${besides}${
      fileWords && muted(` · imported from ${fileWords}`)
    }`
  if (owned) return html`Nothing on loan${besides}`
  if (!machines.length) return html`Nothing recorded yet.`
  const noLongerThere = [returnedCount && `${returnedCount} returned`, ownedGone && `${ownedGone} of the shop’s gone`]
    .filter(Boolean)
    .join(', ')
  return html`Nothing in the building now — ${noLongerThere}.`
}

/** A stock location: the van of a territory (`kind` is `territory`), or the warehouse. */
export interface Place {
  kind: string
  name: string | null
}

/** A stock location as it is named inside a sentence, such as "territory North van". */
export const placeName = (place: Place | undefined): string =>
  place?.kind === 'territory'
    ? `territory ${place.name ?? ''} van`.replace('  ', ' ')
    : place?.name || place?.kind || 'stock'

/** Names several locations in a sentence, because machines of several territories go back to several vans. */
export const placeNames = (places: Place[]): string => places.map(placeName).join(' and the ')
