// Estimates from the dates of a store's calls how often it is called on.

/** How many weeks apart calls can be planned. An estimate is the nearest of these. */
const usualWeeks = [1, 2, 3, 4, 6, 8, 12]
/** Visits fewer than so many days apart count as one call: the later one is its delivery. */
const minDaysApart = 4

/** The number of a day, to count the days between two dates. */
const dayNumber = (date: string) => Date.parse(`${date.slice(0, 10)}T12:00:00Z`) / 86_400_000

function median(figures: number[]): number {
  const sorted = [...figures].sort((a, b) => a - b)
  const middle = sorted.length / 2
  return (sorted[Math.floor(middle)]! + sorted[Math.ceil(middle) - 1]!) / 2
}

/** Estimates how many weeks apart a store's calls are; null where the dates can't tell. With the median, one long gap doesn't change the answer. */
export function estimateFrequency(dates: (string | null)[]): { weeks: number; calls: number } | null {
  // The days of the calls, as numbers.
  const calls: number[] = []
  for (const day of dates.flatMap(date => (date ? dayNumber(date) : [])).sort((a, b) => a - b)) {
    if (!calls.length || day - calls.at(-1)! >= minDaysApart) calls.push(day)
  }
  if (calls.length < 3) return null
  const gapsOf = (days: number[]) => days.slice(1).map((day, i) => day - days[i]!)
  const recentGaps = gapsOf(calls.filter(day => calls.at(-1)! - day <= 365))
  const weeksApart = median(recentGaps.length >= 3 ? recentGaps : gapsOf(calls).slice(-8)) / 7
  if (weeksApart > 16) return null
  const weeks = usualWeeks.reduce((best, step) =>
    Math.abs(step - weeksApart) < Math.abs(best - weeksApart) ? step : best,
  )
  return { weeks, calls: calls.length }
}
