import { test } from 'vitest'
import { playYear } from '../soak/calendar.ts'

/** Every run plays the same few years; `npm run soak` plays others, for as long as it is told. */
const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

test(
  'a year of calls that are moved at random loses none and doubles none',
  () => {
    const end = Date.now() + minutes * 60_000
    const first = named || (minutes ? Date.now() % 1_000_000 : 1)
    for (let seed = first; minutes ? Date.now() < end : seed < first + (named ? 1 : 10); seed++) playYear(seed)
  },
  (minutes + 1) * 60_000,
)
