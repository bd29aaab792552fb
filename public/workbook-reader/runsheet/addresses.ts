// Splits an address that somebody wrote into a single cell: into the street, the city, the state and the ZIP.

interface Address {
  /** The street, with the number of the house. */
  address: string
  city: string
  state: string
  postal_code: string
}

const noAddress: Address = { address: '', city: '', state: '', postal_code: '' }

/** Splits a person's address, by the state and the ZIP at its end. Amounts and short notes are taken for no address. */
export function splitAddress(text: string): Address {
  const whole = text.trim()
  if (!/[a-z]/i.test(whole) || whole.length < 8 || !/^\d|,/.test(whole)) return noAddress
  const found = /^(.*?)[,\s]+([a-z]{2})\.?[,\s]*(\d{5})(-?\d{4})?\b/is.exec(whole)
  if (!found) return { ...noAddress, address: whole }
  const start = found[1]!.trim().replace(/,$/, '')
  const comma = start.lastIndexOf(',')
  return {
    address: (comma > 0 ? start.slice(0, comma) : start).trim(),
    city: comma > 0 ? start.slice(comma + 1).trim() : '',
    state: found[2]!.toUpperCase(),
    postal_code: found[3]!,
  }
}

const streetWords =
  'ave|avenue|st|street|rd|road|blvd|boulevard|dr|drive|pkwy|parkway|way|ln|lane|ct|court|pl|place|hwy|highway|cir|circle|trl|trail'
/** An address such as "12 Elm Ave Dayton, OH 45402". */
const cityAfterStreet = new RegExp(
  `^(.*\\b(?:${streetWords})\\.?) ([a-z][a-z .]*?)(?:,? ([a-z]{2}))?\\.?(?: (\\d{5}))?$`,
  'i',
)
/** An address without a word for the street, such as "12 Broadway Dayton, OH". */
const cityBeforeState = /^(.*?\d.*?) ([a-z]+), ?([a-z]{2})\.?(?: (\d{5}))?$/i

/** Splits a store's address. Its ZIP is often missing, so the word for the street ("Ave", "Rd") tells where the city begins. */
export function storeAddress(text: string): Partial<Address> {
  const whole = text.replace(/\s+/g, ' ').trim()
  if (!whole) return {}
  const [, address, city, state, postal_code] = cityAfterStreet.exec(whole) ?? cityBeforeState.exec(whole) ?? []
  if (!address) return { address: whole }
  return {
    address: address.trim(),
    city: city!.trim(),
    ...(state && { state: state.toUpperCase() }),
    ...(postal_code && { postal_code }),
  }
}
