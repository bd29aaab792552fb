// Says when a notice is on the reps' calendars, and whether it is over.
import { usDay, type Notice } from '../../session/index.ts'

/** The day of a notice, or its first and its last day. */
export const ntcWhen = ({ from_date, to_date }: Pick<Notice, 'from_date' | 'to_date'>): string =>
  [...new Set([from_date, to_date])].map(usDay).join(' – ')

/** Whether a notice is over. A notice that repeats is over after its last repetition. */
export const isPast = (
  { to_date, repeat, repeat_until }: Pick<Notice, 'to_date' | 'repeat' | 'repeat_until'>,
  today: string,
): boolean => to_date < today && (!repeat || (!!repeat_until && repeat_until < today))
