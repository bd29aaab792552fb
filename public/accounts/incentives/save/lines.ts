// Turns what is on the Incentives card into the lines of the payout list.
import { sum, toCents } from '../../../session/index.ts'
import { accountWith } from '../../state.ts'
import {
  COUNTED,
  faceOf,
  isClaimed,
  isCounted,
  keyOfLine,
  paysOf,
  rateRow,
  REBATE,
  savedLines,
  shareKey,
  spiff,
  valueAt,
  type Column,
  type Counted,
  type Line,
  type Pay,
  type Payee,
} from '../state.ts'

/** A payout that is not saved yet. The save fills in the other columns. */
export type NewLine = Omit<
  Line,
  'run_id' | 'distributor_id' | 'account_id' | 'territory_id' | 'claim_week' | 'claimed_on' | 'list_week' | 'created_at'
>

/** A payout line for an amount. `values` replace the defaults below, for instance the quantity 1 where something was counted. */
const amountLine = (amount: number, values: Partial<NewLine> & Pick<NewLine, 'payee_name'>): NewLine => ({
  id: crypto.randomUUID(),
  employee_id: null,
  payee_is_store: null,
  staff_group: null,
  paid_for: 'total',
  payout_type: 'Spiff',
  method: 'card',
  funded_by: 'account',
  colour: null,
  product_id: null,
  column_id: null,
  qty: 1,
  unit_value: amount,
  earned: amount,
  paid: amount,
  ...values,
})

const payeeFields = ({ id, name }: Payee) => ({ employee_id: id, payee_name: name.trim() || '(unnamed)' })

function countLines(person: Payee, column: Column, group: Counted, { kept, more }: Pay): (NewLine | false)[] {
  const { id, kind, colour, product_id, payout_type } = column
  const worth = isCounted(column) ? rateRow(kind, colour) : undefined
  return [
    ...kept
      .filter(line => !isClaimed(line))
      .map(line => ({ ...line, ...payeeFields(person), id: crypto.randomUUID() })),
    !!more &&
      amountLine(toCents(more.qty * more.rate), {
        ...payeeFields(person),
        staff_group: group,
        paid_for: isCounted(column) ? kind : 'service',
        payout_type,
        method: more.method,
        funded_by: worth?.funded_by ?? 'account',
        colour,
        product_id,
        column_id: id,
        qty: more.qty,
        unit_value: more.rate,
      }),
  ]
}

/** The payout lines for a sum that isn't paid by count: a person's share of the parts pot, or money from a report. */
function amountsOf(person: Payee, staff_group: string, pots: { spiff: number; oem: number }, brand?: string | null) {
  return [
    pots.spiff !== 0 && amountLine(pots.spiff, { ...payeeFields(person), staff_group }),
    pots.oem !== 0 &&
      amountLine(pots.oem, { ...payeeFields(person), staff_group, payout_type: brand || 'Ford', funded_by: 'oem' }),
  ]
}

/** All lines to pay, each under a new id. An amount of 0 makes none. */
export function linesNow(): NewLine[] {
  const { shown } = savedLines()
  const before = new Map(shown.map(line => [keyOfLine(line), line]))
  /** The amount in a box, less what is on a turned-in check-in sheet already: those lines stay as they are. */
  const moreAt = (key: string) =>
    toCents(
      valueAt(key) - sum(shown.filter(line => isClaimed(line) && keyOfLine(line) === key).map(({ paid }) => paid)),
    )
  const face = faceOf()
  const { COLS, PEOPLE, DMS_ENTRY, DMS_POT } = spiff
  const counts = COUNTED.flatMap(group => {
    const payOf = paysOf(group)
    return PEOPLE[group].flatMap(person =>
      COLS[group].flatMap(column => countLines(person, column, group, payOf(person.id, column))),
    )
  })
  const totals = [...DMS_ENTRY.values()].flatMap(pay => amountsOf(pay.person, pay.group, pay, pay.brand))
  const shares = PEOPLE.parts.flatMap(person => {
    const [ours, oem] = [shareKey(person.id, 'spiff'), shareKey(person.id, 'oem')]
    // A share that is saved again keeps the name of the car maker whose money it is.
    const brand = before.get(oem)?.payout_type ?? DMS_POT.brand
    return amountsOf(person, 'parts', { spiff: moreAt(ours), oem: moreAt(oem) }, brand)
  })
  const rebate = moreAt(REBATE)
  const all = [
    ...(face === 'grids' ? counts : []),
    ...totals,
    ...(face === 'grids' ? shares : []),
    face === 'rebate' &&
      rebate !== 0 &&
      amountLine(rebate, {
        payee_name: accountWith(spiff.FOR)?.name ?? 'the account',
        payee_is_store: true,
        payout_type: 'Rebate',
        method: 'check',
      }),
  ]
  return all.filter(line => line !== false)
}
