// A store's commission report puts questions on the Incentives card, such as who a person is. They are locked while the card is read or saved,
// because they are removed afterwards: an answer that somebody gives meanwhile would be lost.

/** How many readings and saves of the card are under way. */
let runningCount = 0
/** Resolves when all readings and saves of the card that have begun so far are over. */
let allEnded: Promise<unknown> = Promise.resolve()

/** Locks the questions about a commission report while the card is read or saved, and unlocks them afterwards. */
const lockReportQuestions = (): void => {
  for (const part of document.querySelectorAll<HTMLFieldSetElement>('#cardSpiff fieldset.report'))
    part.disabled = runningCount > 0
}

/** Locks the questions about a commission report until `work` has ended. `untilIdle` waits for `work`, too. */
export function lockReportDuring<T>(work: Promise<T>): Promise<T> {
  runningCount += 1
  lockReportQuestions()
  const done = work.finally(() => {
    runningCount -= 1
    lockReportQuestions()
  })
  allEnded = Promise.allSettled([allEnded, done])
  return done
}

/** Resolves when no reading and no save of the card is under way. */
export const untilIdle = (): Promise<unknown> => allEnded
