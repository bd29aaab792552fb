// While the card is read anew or saved, nothing can be done with what a report has put on it: the reading ends by emptying that.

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

/** Comes back when nothing of the kind is under way. */
export const settled = (): Promise<unknown> => last
