import { $ } from '../theme/index.ts'

/** A button is out of reach, and says what it does, while its request is out. */
export async function pressed<T>(id: string, doing: string | null, work: () => PromiseLike<T>): Promise<T> {
  const button = $<HTMLButtonElement>(id)
  const label = button.textContent
  button.disabled = true
  if (doing) button.textContent = doing
  try {
    return await work()
  } finally {
    button.disabled = false
    button.textContent = label
  }
}
