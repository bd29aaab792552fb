// On which day held work was done, where a wrong clock has dated it.
import { momentHere, rnTrueNow, whenDone } from './clock.ts'
import type { HeldDocuments, HeldVisit, Job } from './outbox.ts'
import { daysBetween, redate } from './redate.ts'

/** When the store has signed last. */
const signedAt = (job: Job): string | undefined =>
  job.kind === 'invoice'
    ? job.payload.docs
        ?.flatMap(({ ink }) => ink?.signed_at ?? [])
        .sort()
        .at(-1)
    : undefined

/** Saved again, a call keeps its day, and what that stands on; so does paper that was signed before. */
export function madeNow(job: Job): Job['made'] {
  const [{ kind, made, label }, signed] = [job, signedAt(job)]
  const day = label.visit_date
  const isSame = kind === 'visit-save' ? made?.day === day : !!signed && made?.signed === signed
  return isSame ? made : { ...momentHere(), day, ...(signed && { signed }) }
}

const anHour = 3_600_000
/** A difference of a day or less is put right without a question. */
const little = 36 * anHour

export const dayOf = (moment: number) => new Date(moment).toLocaleDateString('sv')

export function whenHeld(job: Job) {
  const { at, made } = job
  const { said, from, to } = made ? whenDone(made) : { said: at, from: at, to: at }
  // Up to 1.1.0 a clock that was put right without signal was not believed.
  const late = made ? made.at - made.ahead : said
  const isLate = late > said + little && made?.day === dayOf(late)
  // It was there when it was first asked about.
  return { said: isLate ? late : said, from, to: Math.max(from, Math.min(to, job.asksSince ?? to)) }
}

/** So many days back no new call is dated, unless by a wrong clock. */
const longAgo = 366

function canBe(date: string): boolean {
  const today = dayOf(rnTrueNow())
  return date <= today && daysBetween(date, today) <= longAgo
}

/** One that was begun elsewhere, or with signal, has its day from there. */
const isDatedHere = (job: Job): boolean => job.kind === 'invoice' || !!job.payload.born

/** The days on which it can have been, latest first. */
export function rnDaysOf(job: Job): string[] {
  const { from, to } = whenHeld(job)
  const days = new Set<string>()
  for (let at = to; days.size < 7 && at > from; at -= 86_400_000) days.add(dayOf(at))
  return [...days.add(dayOf(from))]
}

/** A wrong clock has dated the call on a day that can't be, or on one of several: whoever sends it is asked which day it was. */
export function rnAsksItsDay(job: Job): job is HeldVisit {
  if (job.kind !== 'visit-save') return false
  const { head, born } = job.payload
  const date = head?.visit_date ?? ''
  const today = dayOf(rnTrueNow())
  if (date > today) return true
  if (job.isSure) return false
  if (born && daysBetween(date, today) > longAgo) return true
  return isDatedHere(job) && date === dayOf(whenHeld(job).said) && rnDaysOf(job).some(day => day !== date)
}

/** Goods left the van at a time that nobody can tell but whoever was there: of a count of the van it is either before or after. */
export function rnAsksItsTime(job: Job): job is HeldDocuments {
  if (!signedAt(job)) return false
  const { from, to } = whenHeld(job)
  return to - from > anHour
}

/**
 * What the device knows by now of when it was goes without a question, where that changes little, or not the day. `isAlone`: paper whose call
 * nobody is asked about goes on the nearest moment at which it can have been.
 */
function redated<J extends Job>(job: J, isAlone = false): J {
  const { said, from, to } = whenHeld(job)
  const then = isAlone ? Math.min(Math.max(said, from), to) : from
  const [was, day, by] = [isDatedHere(job) ? dayOf(said) : '', dayOf(then), then - said]
  if (!by || rnAsksItsTime(job) || (!isAlone && (from !== to || (was && was !== day && Math.abs(by) > little))))
    return job
  const stays = nearer(then, said)
  const { label, payload } = redate(
    { label: job.label, payload: job.payload },
    { was, day, by, stays, latest: rnTrueNow() },
  )
  const right = { ...job, label, payload, at: then, made: undefined }
  return { ...right, made: madeNow(right) }
}

/** Everything by what the device knows now of when it was, oldest first. What stays as it was held is the same record. */
export function asKnownNow(held: Job[]): Job[] {
  const asked = held.map(job => redated(job)).filter(rnAsksItsDay)
  return held
    .map(job => {
      const call = asked.find(({ label }) => label.visit_id === job.label.visit_id)
      const day = call && onlyDayOf(call, held)
      return day ? onItsDay(job, call, day) : redated(job, job.kind === 'invoice' && !call)
    })
    .sort((a, b) => a.at - b.at)
}

/** Where a wrong clock has dated a call on a day that can't be, and one alone can, there is nothing to ask. */
function onlyDayOf(call: HeldVisit, held: Job[]): string | undefined {
  const { visit_id: visit, visit_date: date } = call.label
  const [day, ...others] = rnDaysOf(call)
  const isByClock = date === dayOf(whenHeld(call).said) && !canBe(date)
  const isTimed = held.some(job => job.label.visit_id === visit && rnAsksItsTime(job))
  return isByClock && canBe(day!) && !others.length && !isTimed ? day : undefined
}

function onItsDay(job: Job, call: HeldVisit, day: string): Job {
  const { said, from, to } = whenHeld(job)
  const right = { ...datedOn(job, call, day), at: Math.min(Math.max(said, from), to) }
  return { ...right, made: madeNow(right) }
}

/** With its call, or paper alone, whose call has its day. `time` is when the store has signed. */
export function datedOn<J extends Job>(job: J, call: HeldVisit | undefined, day: string, time?: number): J {
  const { said, from, to } = whenHeld(job)
  const signed = Date.parse(signedAt(job) ?? '')
  const isTimed = !!time && !!signed && from !== to
  const was = call?.label.visit_date ?? dayOf(signed)
  const by = isTimed
    ? Math.max(from, Math.min(time, to)) - signed
    : from === to && from !== said
      ? from - said
      : daysBetween(was, day) * 86_400_000
  // The clock may have been set right before the store signed, or before the handover. Neither is before the call.
  const isOnDay = (at: number) =>
    dayOf(at) >= day && Math.abs(daysBetween(day, dayOf(at))) < Math.abs(daysBetween(was, dayOf(at)))
  const stays = isTimed ? nearer(signed + by, signed) : isOnDay
  const { label, payload } = redate(
    { label: job.label, payload: job.payload },
    { was, day, by, stays, latest: rnTrueNow() },
  )
  return { ...job, ...(call && { label }), payload, made: undefined }
}

/** The clock may have been set right between a signature and its handover. */
const nearer = (right: number, wrong: number) => (moment: number) =>
  Math.abs(right - wrong) > anHour && Math.abs(moment - right) < Math.abs(moment - wrong)

export const rnIsInDoubt = (job: Job): boolean => rnAsksItsDay(job) || rnAsksItsTime(job)
