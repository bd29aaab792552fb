// While the Incentives card is read or saved, locks the questions that a commission report has put on it. They are removed afterwards, and an answer
// that somebody gives meanwhile would be lost.

let running = 0
let last: Promise<unknown> = Promise.resolve()

const lockReport = (): void => {
  for (const part of document.querySelectorAll<HTMLFieldSetElement>('#cardSpiff fieldset.report'))
    part.disabled = running > 0
}

export function busyWith<T>(work: Promise<T>): Promise<T> {
  running += 1
  lockReport()
  const done = work.finally(() => {
    running -= 1
    lockReport()
  })
  last = Promise.allSettled([last, done])
  return done
}

/** Resolves when no reading and no save of the card is under way. */
export const untilIdle = (): Promise<unknown> => last
