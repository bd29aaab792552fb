// What time it is, even if this device's clock is wrong. Each answer of the server tells it, and without signal the last answer counts.
import { device, parsed } from '../theme/index.ts'

/** What is known of the device's clock. */
interface Clock {
  /** How far the device's clock runs ahead of the server's, in milliseconds; below 0 it is behind. */
  ahead: number
  /** What the server's clock showed at its last answer: whatever is done here since is later. */
  heard: number
  /**
   * What the device's clock showed when it was found to have been set back to before the server's last answer. From then on, the time is that of the
   * last answer, plus what has passed on the clock since.
   */
  since?: number
  /** Earlier settings of the device's clock. Each has how far ahead the clock was, and the time of the last answer under this setting. */
  told?: Pick<Clock, 'ahead' | 'heard'>[]
}

/** Times that differ by less than this count as the same. */
const tolerance = 60_000
/**
 * No device is expected to go longer without an answer. If its clock says that more time has passed since the last one, the clock was set to another
 * time.
 */
const longestSilence = 30 * 86_400_000

const key = 'rn.clock'
/** The clock as this page knows it, for a device that stores nothing. */
let pageClock: Clock = { ahead: 0, heard: 0 }
const clock = (): Clock => parsed<Clock>(device.read(key)) ?? pageClock

function keep(known: Clock): void {
  pageClock = known
  device.write(key, JSON.stringify(known))
}

/** Learns the time from an answer. `asked`: when the request left, by the device's clock. */
export function hearClock({ headers }: Response, asked: number): void {
  const serverTime = Date.parse(headers.get('date') ?? '')
  if (Number.isNaN(serverTime)) return
  // How far the device's clock can be ahead, at least and at most: the `date` header has whole seconds, and was written at some time between the
  // request and now.
  const [least, most] = [asked - serverTime - 1000, Date.now() - serverTime]
  const { ahead: aheadBefore, heard, told = [] } = clock()
  /** How far the device's clock is ahead now: as far as before if the server's answer allows it, otherwise the nearest figure that it allows. */
  const ahead = Math.min(Math.max(aheadBefore, least), most)
  /** The earlier settings of the device's clock. If it has just been set to another time, the last setting is one of them. */
  const settings = Math.abs(ahead - aheadBefore) > tolerance ? [...told, { ahead: aheadBefore, heard }] : told
  keep({ ahead, heard: serverTime + 1000, told: settings.filter(one => one.heard <= serverTime).slice(-8) })
}

/** When work was held on the device, with what was known of the device's clock at the time. */
export interface Moment extends Omit<Clock, 'told'> {
  /** The moment itself, by the device's clock. */
  at: number
}

/** Whether the device's clock was set back. The last answer's time is rounded up, so a right clock may show up to a second less. */
const isSetBack = ({ at, ahead, heard }: Moment): boolean => at - ahead < heard - 1000

/**
 * Whether the clock was wrong at the last answer and has been set right since: the time that it shows is possible, and would not be if the clock were
 * still as far off as then.
 */
const isMended = (moment: Moment): boolean => {
  const { at, ahead, heard } = moment
  return at >= heard - 1000 && (ahead < -longestSilence || (isSetBack(moment) && at < heard + longestSilence))
}

/** This moment, with what is known of the device's clock. If the clock is found to have been set back, that is noted. */
export function momentNow(): Moment {
  const { told, ...known } = clock()
  const here = { at: Date.now(), ...known }
  if (!isSetBack(here) || isMended(here) || (here.since! <= here.at && here.at < here.since! + longestSilence))
    return here
  keep({ ...known, told, since: here.at })
  return { ...here, since: here.at }
}

/**
 * The true time of a moment, as far as the device could tell then. After the clock was set back, time is counted on from the server's last answer.
 */
const timeOf = (moment: Moment): number => {
  const { at, ahead, heard, since = at } = moment
  if (isMended(moment)) return Math.max(heard, at)
  return isSetBack(moment) ? heard + at - since : Math.max(heard, at - ahead)
}

/** The time now, by the server's clock as it was last heard. */
export const rnTrueNow = (): number => timeOf(momentNow())

/**
 * When something was done, by what is known now. `noted`: the time that the device gave it then. `from`, `to`: the earliest and latest possible time.
 */
export function whenDone(made: Moment): { noted: number; from: number; to: number } {
  /** What the device's clock showed when the work was done, how far ahead it was, and when the server had last answered. */
  const { at, ahead, heard } = made
  /** The time now, and what is known of the device's clock now. `told`: its earlier settings. */
  const [now, { told = [], ahead: aheadNow, heard: heardNow }] = [rnTrueNow(), clock()]
  /** Whether the work can have been done at this time: after the last answer before it, and not in the future. */
  const isPossible = (moment: number) => moment > heard - tolerance && moment < now + tolerance
  const noted = timeOf(made)
  // The noted time stays if it is possible, or if the server hasn't answered since: without an answer nothing more is known, even if the clock shows
  // an earlier time now.
  if (heardNow <= heard || isPossible(at - ahead)) return { noted, from: noted, to: noted }
  // The clock was wrong at the time. Each of its settings since then is tried, and the first one that gives a possible time counts.
  const aheadSince = told.filter(one => one.heard > heard).map(one => one.ahead)
  const corrected = [...aheadSince, aheadNow].map(one => at - one).find(isPossible)
  return corrected === undefined
    ? { noted, from: Math.min(heard, now), to: now }
    : { noted, from: corrected, to: corrected }
}
