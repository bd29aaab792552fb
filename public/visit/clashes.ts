// Two people may save the same call without knowing of each other, or one person on two devices. Each is told which figures the other one had.
import { clashNames, rnClashes, typedClashNames, type Clash, type ClashingCall } from '../data/index.ts'
import { grouped } from '../theme/index.ts'
import { page } from './state.ts'

/** What people know the figures as, by column: those of the lines, and the fields of the call itself. */
const names = new Map<string, string>([...clashNames, ...typedClashNames])

/**
 * For instance "count 4 (Gil had 6)": the figure that counts (`stands`), and the one that gave way. `sent`: the figure of the later save. `met`: the
 * one that was saved before. `by`: who made the other save; null if it was the same person.
 */
function figureWords({ of, sent, met, stands, by, to }: Clash): string {
  const sentCounts = stands === sent
  const other = (sentCounts ? met : sent) ?? 'none'
  // Whether the figure that gave way is the reader's own. `to` is set if the message is for the person who had saved before; else it is for the one
  // who has just saved.
  const isOwn = sentCounts === !!to
  const whose = by === null ? (isOwn ? 'here' : 'elsewhere') : `${isOwn ? 'you' : by} had`
  return `${names.get(of)} ${stands ?? 'none'} (${whose} ${other})`
}

/**
 * For instance " Gil also saved this call — A: count 4 (Gil had 6), order 8 (Gil had none)." It begins with a space, because it follows other words.
 */
export function clashWords(clashes: Clash[] = []): string {
  if (!clashes.length) return ''
  const { by } = clashes[0]!
  const parts = [...grouped(clashes, ({ part_no }) => part_no)]
  const figures = parts
    .map(([part, own]) => `${part === null ? '' : `${part}: `}${own.map(figureWords).join(', ')}`)
    .join('; ')
  return ` ${by === null ? 'You also saved this call elsewhere' : `${by} also saved this call`} — ${figures}.`
}

/** Of the figures that two saves of a call have changed differently (`unread`), those that this login has still to be told of. */
export const clashesForMe = (unread: unknown): Clash[] =>
  ((unread ?? []) as Clash[]).filter(({ to }) => to === page.ME?.id)

/**
 * The calls with figures that two saves have changed differently, and that this login hasn't read of yet: as noted on this device, and as read with
 * the Visits list.
 */
export function unreadClashes(): ClashingCall[] {
  const fromServer = [...page.VISITS_BY.values()]
    .flat()
    .map(visit => ({ ...visit, clashes: clashesForMe(visit.unread) }))
  return [...rnClashes.all(), ...fromServer.filter(({ clashes }) => clashes.length)]
}
