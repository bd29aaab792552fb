// What became of a write. Rows that a login may not touch are left alone without an error: only rows that come back count.
interface Answer {
  data: unknown[] | null
  error: { message: string; code?: string } | null
}

const refused = 'this login may not change this'

/** Why a write of so many rows, asked back, did not happen; null when it did. */
export function refusal({ data, error }: Answer, rows = 1): string | null {
  if (error) return error.message || 'the server refused'
  return (data?.length ?? 0) < rows ? refused : null
}

/**
 * For new rows under ids that were made here. Browsers send a request again by themselves when its connection breaks: that an id is taken
 * tells that the first one landed.
 */
export const creation = (answer: Answer, rows = 1): string | null =>
  answer.error?.code === '23505' ? null : refusal(answer, rows)

/** For a delete: rows that were gone before are no failure, so after fewer than expected `left` looks whether any stand. */
export async function removal(answer: Answer, rows: number, left: () => PromiseLike<Answer>): Promise<string | null> {
  if (answer.error || (answer.data?.length ?? 0) >= rows) return refusal(answer, 0)
  const { data, error } = await left()
  return error ? refusal({ data, error }) : data?.length ? refused : null
}
