/*
 * Has `playCalendar` played for ten rounds, starting from 1.
 */
import { playCalendar } from '../soak/calendar.ts'
import { plays } from '../soak/rounds.ts'

plays('a year of calls that are moved at random loses none and doubles none', {
  first: 1,
  count: 10,
  play: playCalendar,
})
