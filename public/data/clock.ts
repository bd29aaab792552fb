// What time it is, whatever this device's own clock says. Each answer tells it, and what was heard last holds on every page, also without signal.
import { device, parsed } from '../theme/index.ts'

interface Clock {
  /** How far the device's clock runs ahead of the server's, in milliseconds; below 0 it is behind. */
  ahead: number
  /** What the server's clock showed at its last answer: whatever is done here since is later. */
  heard: number
  /** Where the device's clock began again when it was found to show less than that. */
  since?: number
  /** How it ran at earlier answers, until it was set otherwise. */
  told?: Pick<Clock, 'ahead' | 'heard'>[]
}

/** Clocks that differ by less are right. */
const some = 60_000
/** No device waits longer for an answer: a clock that has gone on by more was set. */
const longest = 30 * 86_400_000

const key = 'rn.clock'
/** For a device that keeps nothing. */
let last: Clock = { ahead: 0, heard: 0 }
const clock = (): Clock => parsed<Clock>(device.read(key)) ?? last

function keep(known: Clock): void {
  last = known
  device.write(key, JSON.stringify(known))
}

/** `asked`: when the device's clock showed that the request left. */
export function hearClock({ headers }: Response, asked: number): void {
  const since = Date.parse(headers.get('date') ?? '')
  if (Number.isNaN(since)) return
  // It tells whole seconds, and was written some time between the question and now.
  const [least, most] = [asked - since - 1000, Date.now() - since]
  const { ahead: was, heard, told = [] } = clock()
  const ahead = Math.min(Math.max(was, least), most)
  const before = Math.abs(ahead - was) > some ? [...told, { ahead: was, heard }] : told
  keep({ ahead, heard: since + 1000, told: before.filter(one => one.heard <= since).slice(-8) })
}

/** A moment at which something is held, with what was known of the clock by then. */
export interface Moment extends Omit<Clock, 'told'> {
  /** By the device's clock. */
  at: number
}

/** An answer's time is rounded up: for up to a second after it a clock that is right shows less. */
const isSetBack = ({ at, ahead, heard }: Moment): boolean => at - ahead < heard - 1000

/** Wrong at the last answer, the clock shows a time by now that can be, and that it has not come to by itself. */
const isMended = (moment: Moment): boolean => {
  const { at, ahead, heard } = moment
  return at >= heard - 1000 && (ahead < -longest || (isSetBack(moment) && at < heard + longest))
}

export function momentHere(): Moment {
  const { told, ...known } = clock()
  const here = { at: Date.now(), ...known }
  if (!isSetBack(here) || isMended(here) || (here.since! <= here.at && here.at < here.since! + longest)) return here
  keep({ ...known, told, since: here.at })
  return { ...here, since: here.at }
}

/** One that was set back goes on from the last answer. */
const saidBy = (moment: Moment): number => {
  const { at, ahead, heard, since = at } = moment
  if (isMended(moment)) return Math.max(heard, at)
  return isSetBack(moment) ? heard + at - since : Math.max(heard, at - ahead)
}

/** Now, by the server's clock as it was last heard. */
export const rnTrueNow = (): number => saidBy(momentHere())

/** When that was, by what is known of the clock now: `said`, as it was dated, and between which moments it can have been, mostly one and the same. */
export function whenDone(made: Moment): { said: number; from: number; to: number } {
  const { at, ahead, heard } = made
  const [now, { told = [], ahead: isAhead, heard: isHeard }] = [rnTrueNow(), clock()]
  const canBe = (moment: number) => moment > heard - some && moment < now + some
  const said = saidBy(made)
  // Until something answers nothing more is known, though the clock may show an earlier time by now.
  if (isHeard <= heard || canBe(at - ahead)) return { said, from: said, to: said }
  // Else the clock was wrong by then, and was perhaps still so when something answered.
  const since = told.filter(one => one.heard > heard).map(one => one.ahead)
  const then = [...since, isAhead].map(one => at - one).find(canBe)
  return then === undefined ? { said, from: Math.min(heard, now), to: now } : { said, from: then, to: then }
}
