// What the slips for the manufacturers' parts are worth. The value of each slip is read once, and kept as long as the page is open.
import { client } from '../page/index.ts'
import { priceSlips } from './read.ts'
import { page, type Slip } from './state.ts'

/** The last reading of slips' values that was begun. The next one waits for it, so that no slip is read twice. */
let pricing: Promise<string | null> = Promise.resolve(null)

/** Reads what these slips are worth. Answers why some of them have no value yet; null when all have one. */
export const loadSlipValues = (docs: Slip[]): Promise<string | null> =>
  (pricing = pricing.then(async () => {
    const { values, error } = await priceSlips(client, docs, page.OEMV)
    for (const [id, value] of values) page.OEMV.set(id, value)
    return error
  }))
