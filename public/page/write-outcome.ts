// What became of a write. Rows that a login may not change are skipped without an error, so only rows that come back were written.
import { isLive, NOT_ALLOWED, tellsOutcome } from '../data/index.ts'

/** The answer to a write. `data`: the rows that were written. */
interface Answer {
  data: unknown[] | null
  error: { message: string; code?: string } | null
  /** 0 when nothing answered: the write may have been done all the same. */
  status?: number
  statusText?: string
}

/** Why a write failed, or null. `rows`: how many rows have to come back from it. */
export function refusal({ data, error }: Answer, rows = 1): string | null {
  if (error) return error.message || 'the server refused'
  return (data?.length ?? 0) < rows ? NOT_ALLOWED : null
}

/**
 * Why new rows could not be written, or null. Their ids were made on this device. Browsers repeat a request by themselves when its connection breaks:
 * if an id is taken already (error 23505), the first request was carried out.
 */
export const insertRefusal = (answer: Answer, rows = 1): string | null =>
  answer.error?.code === '23505' ? null : refusal(answer, rows)

/**
 * Why rows could not be deleted, or null. Rows that are gone are no failure, whoever deleted them: without an answer, or when fewer rows came back
 * than expected, `readLeft` reads which are still there.
 */
export async function deleteRefusal(
  answer: Answer,
  rows: number,
  readLeft: () => PromiseLike<Answer>,
): Promise<string | null> {
  if (tellsOutcome(answer) && (answer.error || (answer.data?.length ?? 0) >= rows)) return refusal(answer, 0)
  const { data, error, statusText = '' } = await readLeft()
  if (!tellsOutcome(answer) && (!isLive({ error, statusText }) || data?.length)) return refusal(answer)
  return error ? refusal({ data, error }) : data?.length ? NOT_ALLOWED : null
}

/**
 * Finds out whether a change was made if its answer doesn't tell: the answer was lost, or the browser sent the change twice, and the second request
 * found nothing left to change. If `readChanged` finds rows that are as the change wanted them, its answer counts.
 */
export async function confirmChange<A extends Answer>(answer: A, readChanged: () => PromiseLike<A>): Promise<A> {
  if (tellsOutcome(answer) && (answer.error || answer.data?.length)) return answer
  const { error, statusText = '', ...read } = await readChanged()
  return isLive({ error, statusText }) && read.data?.length ? ({ error, statusText, ...read } as A) : answer
}
