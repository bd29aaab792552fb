// What a workbook's card says about an account's settings, and where the account has another value.
import { lostZeros } from '../../session/index.ts'
import type { Settings } from '../state.ts'

/** The settings that a card can fill, and their names in messages. */
export const CARD_FIELD_LABEL = {
  account_no: 'account #',
  terms: 'terms',
  manufacturer: 'manufacturer',
  group_name: 'group',
  phone: 'phone',
  address: 'address',
  city: 'city',
  state: 'state',
  postal_code: 'zip',
  advisor_count: 'advisors',
  technician_count: 'technicians',
  labor_rate: 'labor rate',
  markup: 'markup',
} as const

export type CardField = keyof typeof CARD_FIELD_LABEL
type Value = string | number
/** The settings for which a card has a value. */
type CardFill = Partial<Record<CardField, Value>>
/** What a card says for an account's settings. Cards have other fields, too. */
type CardSettings = Partial<Record<CardField, Value | null>>
/** How many people the workbook's spiff tab lists. */
type PeopleListed = { ok: true; advisors: number; technicians: number } | { ok: false }

const CARD_FIELDS = Object.keys(CARD_FIELD_LABEL) as CardField[]
/** Fields where 0 is a value: a store may sell at cost. In all others it comes from an empty cell, which a spreadsheet shows as 0. */
const MAY_BE_ZERO = new Set<CardField>(['labor_rate', 'markup'])

const isFilledIn = (value: Value | null | undefined, field: CardField): value is Value =>
  value !== null &&
  value !== undefined &&
  String(value).trim() !== '' &&
  (MAY_BE_ZERO.has(field) || String(value) !== '0')

/** The card's settings without its blanks: a blank fills nothing and clears nothing. */
export const cardFill = (card: CardSettings): CardFill =>
  Object.fromEntries(CARD_FIELDS.filter(field => isFilledIn(card[field], field)).map(field => [field, card[field]!]))

/** What the import writes into the account's settings: what the card says, and the id of its price list (`list`). */
export const settingsFromCard = (
  card: CardSettings,
  list?: string | null,
): CardFill & Partial<Pick<Settings, 'price_list_id'>> => ({
  ...cardFill(card),
  ...(list ? { price_list_id: list } : {}),
})

/** Leaves out a headcount where the workbook lists the people by name. */
export function dropCountsCoveredByRoster<S extends CardFill>(settings: S, roster: PeopleListed): S {
  const left = { ...settings }
  if (roster.ok && roster.advisors) delete left.advisor_count
  if (roster.ok && roster.technicians) delete left.technician_count
  return left
}

/** A setting (`k`) for which the card has another value (`now`) than the account (`was`). */
export interface SettingConflict {
  k: CardField
  was: Value
  now: Value
}

/** Whether the card's value is the one on file without its leading zeros, which spreadsheets drop. Such a value is not taken from the card. */
export const hasLostZeros = ({ was, now }: SettingConflict): boolean => lostZeros(String(now), String(was))

const trimmed = (value: string | number | boolean | null | undefined) => String(value ?? '').trim()

/** The settings of an account that the card would replace. Those that are still blank don't count. */
export function cardConflicts(
  card: CardSettings,
  roster: PeopleListed,
  stored: Partial<Settings> | undefined,
): SettingConflict[] {
  const fill = dropCountsCoveredByRoster(cardFill(card), roster)
  return CARD_FIELDS.flatMap(k => {
    const [was, now] = [stored?.[k], fill[k]]
    return now !== undefined && trimmed(was) && trimmed(was) !== trimmed(now) ? [{ k, was: was!, now }] : []
  })
}
