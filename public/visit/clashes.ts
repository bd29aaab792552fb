// A call that two have saved without knowing of each other: which figures the other one had.
import { rnClashes, type Clash, type ClashingCall } from '../data/index.ts'
import { grouped } from '../theme/index.ts'
import { page } from './state.ts'

const nouns: Record<Clash['of'], string> = { counted: 'count', ordered: 'order', lost_qty: 'lost', note: 'note' }

/** count 4 (Gil had 6) */
function figureWords({ of, sent, met, stands, by, to }: Clash): string {
  const isSent = stands === sent
  const other = (isSent ? met : sent) ?? 'none'
  // Whoever is told of what was met had saved that; whoever has just sent theirs had not.
  const isOwn = isSent === !!to
  const whose = by === null ? (isOwn ? 'here' : 'elsewhere') : `${isOwn ? 'you' : by} had`
  return `${nouns[of]} ${stands ?? 'none'} (${whose} ${other})`
}

/** A: count 4 (Gil had 6), order 8 (Gil had none); B: … */
export const clashWords = (clashes: Clash[]): string =>
  [...grouped(clashes, ({ part_no }) => part_no)]
    .map(([part, figures]) => `${part}: ${figures.map(figureWords).join(', ')}`)
    .join('; ')

/** They follow the words of the save that has met the other one. */
export function metWords([first, ...rest]: Clash[] = []): string {
  if (!first) return ''
  const who = first.by === null ? 'You have saved this call elsewhere, too' : `${first.by} has saved this call, too`
  return ` ${who} — ${clashWords([first, ...rest])}.`
}

/** What somebody else's save has met of this login's, until it was read. */
export const toldOf = (unread: unknown): Clash[] => ((unread ?? []) as Clash[]).filter(({ to }) => to === page.ME?.id)

/** All that is still to be read, from the device and from the list. */
export function unreadClashes(): ClashingCall[] {
  const told = [...page.VISITS_BY.values()].flat().map(visit => ({ ...visit, clashes: toldOf(visit.unread) }))
  return [...rnClashes.all(), ...told.filter(({ clashes }) => clashes.length)]
}
