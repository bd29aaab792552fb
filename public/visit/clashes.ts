// A call that two have saved without knowing of each other: which figures the other one had.
import { rnClashes, toldAs, type Clash, type ClashingCall } from '../data/index.ts'
import { grouped } from '../theme/index.ts'
import { page } from './state.ts'

/** count 4 (Gil had 6) */
function figureWords({ of, sent, met, stands, by, to }: Clash): string {
  const isSent = stands === sent
  const other = (isSent ? met : sent) ?? 'none'
  // Whoever is told of what was met had saved that; whoever has just sent theirs had not.
  const isOwn = isSent === !!to
  const whose = by === null ? (isOwn ? 'here' : 'elsewhere') : `${isOwn ? 'you' : by} had`
  return `${toldAs.get(of)} ${stands ?? 'none'} (${whose} ${other})`
}

/** Gil has saved this call, too — A: count 4 (Gil had 6), order 8 (Gil had none); B: … It follows other words. */
export function metWords(clashes: Clash[] = []): string {
  if (!clashes.length) return ''
  const { by } = clashes[0]!
  const parts = [...grouped(clashes, ({ part_no }) => part_no)]
  const figures = parts.map(([part, own]) => `${part}: ${own.map(figureWords).join(', ')}`).join('; ')
  return ` ${by === null ? 'You have saved this call elsewhere, too' : `${by} has saved this call, too`} — ${figures}.`
}

/** What somebody else's save has met of this login's, until it was read. */
export const toldOf = (unread: unknown): Clash[] => ((unread ?? []) as Clash[]).filter(({ to }) => to === page.ME?.id)

/** All that is still to be read, from the device and from the list. */
export function unreadClashes(): ClashingCall[] {
  const told = [...page.VISITS_BY.values()].flat().map(visit => ({ ...visit, clashes: toldOf(visit.unread) }))
  return [...rnClashes.all(), ...told.filter(({ clashes }) => clashes.length)]
}
