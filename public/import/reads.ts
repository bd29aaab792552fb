// What the page reads before it offers or writes anything. A device's older copy must not decide what is on file, so it counts as no answer.
import { isLive, NO_SIGNAL, rnFetchAll, type Reading } from '../data/index.ts'
import { client } from '../page/index.ts'

async function live<A extends Reading>(reading: Promise<A>): Promise<A> {
  const answer = await reading
  return answer.error || isLive(answer) ? answer : { ...answer, error: { message: NO_SIGNAL } }
}

/** What a request answered, or its error thrown. */
export function given<T>({ data, error }: { data: T | null, error: { message: string } | null }): T {
  if (error) throw new Error(error.message)
  return data as T
}

export const readLists = (distributor: string) =>
  live(rnFetchAll(() => client.from('rn_price_lists').select('id, name').eq('distributor_id', distributor)))

export const readSpellings = (distributor: string) =>
  live(rnFetchAll(() => client.from('rn_products').select('id, part_no, part_short').eq('distributor_id', distributor).order('part_no')))

const kept = 'part_no, part_short, description, category, size, size_oz, treat_gallons, case_qty'

export const readCatalogue = (distributor: string) =>
  live(rnFetchAll(() => client.from('rn_products').select(kept).eq('distributor_id', distributor)))

const inForce = 'price_list_id, product_id, price, advisor_spiff, tech_spiff, incentive'

export const readInForce = () => live(rnFetchAll(() => client.from('rn_current_prices').select(inForce), ['price_list_id', 'product_id']))
