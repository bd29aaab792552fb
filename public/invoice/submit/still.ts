import { working } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'

/** A dialog at work takes no key either: what is written is what stands there. */
export async function still<T>(dialog: string, work: () => PromiseLike<T>): Promise<T> {
  const body = $(dialog).querySelector<HTMLElement>('.body')!
  body.inert = true
  try {
    return await working(dialog, work)
  } finally {
    body.inert = false
  }
}
