// Finds out on which day held work was really done, if the device's clock was wrong at the time.
import { momentNow, rnTrueNow, whenDone } from './clock.ts'
import type { HeldDocuments, HeldVisit, Job } from './outbox.ts'
import { daysBetween, redate } from './redate.ts'

/** When the store last signed one of the job's documents. */
const signedAt = (job: Job): string | undefined =>
  job.kind === 'invoice'
    ? job.payload.docs
        ?.flatMap(({ ink }) => ink?.signed_at ?? [])
        .sort()
        .at(-1)
    : undefined

/**
 * The moment when a job got its date, with what is known of the device's clock then. It stays the same when a call is saved again for the same day,
 * and when paper is held again with the same last signature.
 */
export function clockWhenDated(job: Job): Job['made'] {
  const [{ kind, made, label }, signed] = [job, signedAt(job)]
  const day = label.visit_date
  /** Whether the job still has the date that it got at the moment `made`: a call has the same day, or paper the same last signature. */
  const isSame = kind === 'visit-save' ? made?.day === day : !!signed && made?.signed === signed
  return isSame ? made : { ...momentNow(), day, ...(signed && { signed }) }
}

const anHour = 3_600_000
/** A date that is off by no more than this is corrected without asking. */
const smallShift = 36 * anHour

/** The local day of a moment: 2026-03-06. Swedish dates are written like those in the database. */
export const dayOf = (moment: number) => new Date(moment).toLocaleDateString('sv')

/**
 * When a job's work was done. `noted`: the time that it was given then. `from`, `to`: the earliest and latest possible time, by what is known now.
 */
export function whenHeld(job: Job) {
  const { at, made } = job
  const { noted, from, to } = made ? whenDone(made) : { noted: at, from: at, to: at }
  // If somebody had set a slow clock right without signal, versions up to 1.1.0 still added what it had been behind, and dated the work too late.
  // `noted` is then that late time, because it is the one to correct.
  const late = made ? made.at - made.ahead : noted
  const isLate = late > noted + smallShift && made?.day === dayOf(late)
  // The work was done before anybody was first asked for its day, so `to` is no later than that.
  return { noted: isLate ? late : noted, from, to: Math.max(from, Math.min(to, job.asksSince ?? to)) }
}

/** A new call that is dated more days back than this was dated by a wrong clock. */
const maxDaysBack = 366

/** Whether a call can have been made on this day: it isn't in the future, nor more than `maxDaysBack` days ago. */
function isPossibleDay(date: string): boolean {
  const today = dayOf(rnTrueNow())
  return date <= today && daysBetween(date, today) <= maxDaysBack
}

/** Whether the job got its date on this device. A call that was begun elsewhere, or with signal, has brought its date along. */
const isDatedHere = (job: Job): boolean => job.kind === 'invoice' || !!job.payload.born

/** The days on which the work can have been done, latest first. Of many days these are the last seven and the first. */
export function rnDaysOf(job: Job): string[] {
  const { from, to } = whenHeld(job)
  const days = new Set<string>()
  for (let at = to; days.size < 7 && at > from; at -= 86_400_000) days.add(dayOf(at))
  return [...days.add(dayOf(from))]
}

/** Whether somebody has to say on which day a call was: a wrong clock has given it an impossible day, or one of several possible ones. */
export function rnAsksItsDay(job: Job): job is HeldVisit {
  if (job.kind !== 'visit-save') return false
  const { head, born } = job.payload
  const date = head?.visit_date ?? ''
  const today = dayOf(rnTrueNow())
  if (date > today) return true
  if (job.isSure) return false
  if (born && daysBetween(date, today) > maxDaysBack) return true
  return isDatedHere(job) && date === dayOf(whenHeld(job).noted) && rnDaysOf(job).some(day => day !== date)
}

/**
 * Whether somebody has to say when the store signed, because a wrong clock leaves more than an hour in doubt. The van's stock depends on it: the
 * goods left the van either before it was counted or after that.
 */
export function rnAsksItsTime(job: Job): job is HeldDocuments {
  if (!signedAt(job)) return false
  const { from, to } = whenHeld(job)
  return to - from > anHour
}

/**
 * Corrects the date of a job by what the device knows now, if that needs no question: the day stays the same, or the date changes by little.
 * `isAlone`: the job is paper, and nobody is asked about its call. It gets the nearest time at which it can have been signed.
 */
function redated<J extends Job>(job: J, isAlone = false): J {
  /** When the work was done: the time that was noted then (`noted`), and the earliest and latest possible one (`from`, `to`). */
  const { noted, from, to } = whenHeld(job)
  /** When the work was done, by what is known now. */
  const then = isAlone ? Math.min(Math.max(noted, from), to) : from
  /** The wrong day (blank if the job wasn't dated on this device), the right one, and by how many milliseconds times are moved. */
  const [was, day, by] = [isDatedHere(job) ? dayOf(noted) : '', dayOf(then), then - noted]
  if (!by || rnAsksItsTime(job) || (!isAlone && (from !== to || (was && was !== day && Math.abs(by) > smallShift))))
    return job
  /** Tells which of the times in the job are right already, and stay. */
  const isRight = isNearer(then, noted)
  const { label, payload } = redate(
    { label: job.label, payload: job.payload },
    { was, day, by, isRight, latest: rnTrueNow() },
  )
  /** The job with its right dates. */
  const right = { ...job, label, payload, at: then, made: undefined }
  return { ...right, made: clockWhenDated(right) }
}

/** All held jobs, oldest first, with dates corrected by what the device knows now. A job that needs no correction stays the same object. */
export function withRightDates(held: Job[]): Job[] {
  /** The calls whose day somebody would have to name. */
  const asked = held.map(job => redated(job)).filter(rnAsksItsDay)
  return held
    .map(job => {
      const call = asked.find(({ label }) => label.visit_id === job.label.visit_id)
      const day = call && onlyDayOf(call, held)
      return day ? movedToDay(job, call, day) : redated(job, job.kind === 'invoice' && !call)
    })
    .sort((a, b) => a.at - b.at)
}

/** The right day of a call that a wrong clock has given an impossible one, if only one day is possible: then nobody has to be asked. */
function onlyDayOf(call: HeldVisit, held: Job[]): string | undefined {
  const { visit_id: visit, visit_date: date } = call.label
  const [day, ...others] = rnDaysOf(call)
  /** Whether the call still has the day that the clock showed, and that day is impossible. */
  const isByClock = date === dayOf(whenHeld(call).noted) && !isPossibleDay(date)
  /** Whether somebody has to say when the store signed. Then they are asked for the day as well. */
  const isTimed = held.some(job => job.label.visit_id === visit && rnAsksItsTime(job))
  return isByClock && isPossibleDay(day!) && !others.length && !isTimed ? day : undefined
}

/** Moves a job, the call or its paper, to the call's right day. */
function movedToDay(job: Job, call: HeldVisit, day: string): Job {
  /** When the work was done: the time that was noted then (`noted`), and the earliest and latest possible one (`from`, `to`). */
  const { noted, from, to } = whenHeld(job)
  const right = { ...datedOn(job, call, day), at: Math.min(Math.max(noted, from), to) }
  return { ...right, made: clockWhenDated(right) }
}

/** Moves a job to the right day. `call`: the call that moves with it, if any. `time`: when the store signed. */
export function datedOn<J extends Job>(job: J, call: HeldVisit | undefined, day: string, time?: number): J {
  /** When the work was done: the time that was noted then (`noted`), and the earliest and latest possible one (`from`, `to`). */
  const { noted, from, to } = whenHeld(job)
  /** When the store last signed, in milliseconds; NaN if it hasn't. */
  const signed = Date.parse(signedAt(job) ?? '')
  /** Whether the paper is moved to the time that somebody has named. */
  const isTimed = !!time && !!signed && from !== to
  /** The wrong day, which the call or its signature has now. */
  const was = call?.label.visit_date ?? dayOf(signed)
  /** By how many milliseconds the job's times are moved. */
  const by = isTimed
    ? Math.max(from, Math.min(time, to)) - signed
    : from === to && from !== noted
      ? from - noted
      : daysBetween(was, day) * 86_400_000
  // Only wrong times are moved. The clock may have been set right between the call and its signature or handover, so the time of either may be right
  // already. A time before the day of the call is always wrong.
  const isOnDay = (at: number) =>
    dayOf(at) >= day && Math.abs(daysBetween(day, dayOf(at))) < Math.abs(daysBetween(was, dayOf(at)))
  const isRight = isTimed ? isNearer(signed + by, signed) : isOnDay
  const { label, payload } = redate(
    { label: job.label, payload: job.payload },
    { was, day, by, isRight, latest: rnTrueNow() },
  )
  return { ...job, ...(call && { label }), payload, made: undefined }
}

/**
 * Whether a time needs no correction. Between a signature and its handover the clock may have been set right: later times are then nearer to the true
 * time of the work (`right`) than to the one that the clock showed before (`wrong`).
 */
const isNearer = (right: number, wrong: number) => (moment: number) =>
  Math.abs(right - wrong) > anHour && Math.abs(moment - right) < Math.abs(moment - wrong)

/** Whether somebody has to say on which day, or at what time, held work was done. */
export const rnIsInDoubt = (job: Job): boolean => rnAsksItsDay(job) || rnAsksItsTime(job)
