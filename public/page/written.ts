// What became of a write. Rows that a login may not touch are left alone without an error: only rows that come back count.
import { isHeard, isLive, NOT_ALLOWED } from '../data/index.ts'

interface Answer {
  data: unknown[] | null
  error: { message: string; code?: string } | null
  /** 0 where nothing answered: it may have landed all the same. */
  status?: number
  statusText?: string
}

/** Why a write of so many rows, asked back, did not happen; null when it did. */
export function refusal({ data, error }: Answer, rows = 1): string | null {
  if (error) return error.message || 'the server refused'
  return (data?.length ?? 0) < rows ? NOT_ALLOWED : null
}

/**
 * For new rows under ids that were made here. Browsers send a request again by themselves when its connection breaks: that an id is taken
 * tells that the first one landed.
 */
export const creation = (answer: Answer, rows = 1): string | null =>
  answer.error?.code === '23505' ? null : refusal(answer, rows)

/**
 * For a delete: rows that are gone are no failure, whoever took them and whoever heard of it. So without an answer, or after fewer rows than
 * expected, `left` looks whether any stand.
 */
export async function removal(answer: Answer, rows: number, left: () => PromiseLike<Answer>): Promise<string | null> {
  if (isHeard(answer) && (answer.error || (answer.data?.length ?? 0) >= rows)) return refusal(answer, 0)
  const { data, error, statusText = '' } = await left()
  if (!isHeard(answer) && (!isLive({ error, statusText }) || data?.length)) return refusal(answer)
  return error ? refusal({ data, error }) : data?.length ? NOT_ALLOWED : null
}

/**
 * For a change: it has landed as well where its answer was lost, or where a browser has sent it twice and the second met no row. `stands`
 * reads the rows that are as it wanted them.
 */
export async function landed<A extends Answer>(answer: A, stands: () => PromiseLike<A>): Promise<A> {
  if (isHeard(answer) && (answer.error || answer.data?.length)) return answer
  const { error, statusText = '', ...read } = await stands()
  return isLive({ error, statusText }) && read.data?.length ? ({ error, statusText, ...read } as A) : answer
}

/** Why an act failed that can be sent again. */
export const whyFailed = ({ status, error }: Pick<Answer, 'status' | 'error'>): string =>
  status ? error!.message : `${error!.message}. Press again when you are back in signal: nothing is written twice.`
