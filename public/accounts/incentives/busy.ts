// While the card is read or saved, locks what a commission report has put on it, because all of that is removed afterwards.

let under = 0
let last: Promise<unknown> = Promise.resolve()

const paint = (): void => {
  for (const part of document.querySelectorAll<HTMLFieldSetElement>('#cardSpiff fieldset.report'))
    part.disabled = under > 0
}

export function busyWith<T>(work: Promise<T>): Promise<T> {
  under += 1
  paint()
  const done = work.finally(() => {
    under -= 1
    paint()
  })
  last = Promise.allSettled([last, done])
  return done
}

/** Resolves when no reading and no save of the card is under way. */
export const settled = (): Promise<unknown> => last
