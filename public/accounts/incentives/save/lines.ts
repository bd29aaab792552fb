// Turns what is on the Incentives card into the lines of the payout list.
import { sum, toCents } from '../../../session/index.ts'
import { accountWith } from '../../state.ts'
import {
  cardContent,
  COUNTED,
  idsOfSum,
  isCounted,
  isTurnedIn,
  keyOfLine,
  paymentsOf,
  rateRow,
  REBATE,
  savedLines,
  shareKey,
  spiff,
  valueAt,
  type Column,
  type CountedGroup,
  type CountPayment,
  type Line,
  type Payee,
} from '../state.ts'

/** A payout line that is not saved yet, without the columns that the save fills in. */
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

/** The lines that pay one count. Saved lines are sent again under new ids, except those that were turned in: they stay as they are. */
function linesForCount(
  person: Payee,
  column: Column,
  group: CountedGroup,
  { kept, more }: CountPayment,
): (NewLine | false)[] {
  const { id, kind, colour, product_id, payout_type } = column
  const tokenRate = isCounted(column) ? rateRow(kind, colour) : undefined
  return [
    ...kept
      .filter(line => !isTurnedIn(line))
      .map(line => ({ ...line, ...payeeFields(person), id: crypto.randomUUID() })),
    !!more &&
      amountLine(toCents(more.qty * more.rate), {
        ...payeeFields(person),
        staff_group: group,
        paid_for: isCounted(column) ? kind : 'service',
        payout_type,
        method: more.method,
        funded_by: tokenRate?.funded_by ?? 'account',
        colour,
        product_id,
        column_id: id,
        qty: more.qty,
        unit_value: more.rate,
      }),
  ]
}

/** The payout lines for a sum that isn't paid by count: a parts person's share, or money from a commission report. */
function linesForSum(person: Payee, staff_group: string, pots: { spiff: number; oem: number }, brand?: string | null) {
  return [
    pots.spiff !== 0 && amountLine(pots.spiff, { ...payeeFields(person), staff_group }),
    pots.oem !== 0 &&
      amountLine(pots.oem, { ...payeeFields(person), staff_group, payout_type: brand || 'Ford', funded_by: 'oem' }),
  ]
}

/** All lines to pay, each under a new id, except for sums from a commission report (`idsOfSum`). An amount of 0 makes none. */
export function linesToPay(): NewLine[] {
  const { shown: shownLines } = savedLines()
  // The saved lines that a box shows, by the key of the box.
  const savedByKey = new Map(shownLines.map(line => [keyOfLine(line), line]))
  /** The amount in a box, less what is on a turned-in check-in sheet already: those lines stay as they are. */
  const amountToPay = (key: string) =>
    toCents(
      valueAt(key) -
        sum(shownLines.filter(line => isTurnedIn(line) && keyOfLine(line) === key).map(({ paid }) => paid)),
    )
  // What the card shows, such as its grids or the box for a rebate.
  const shownContent = cardContent()
  // `DMS_ENTRY`: the sums that a commission report pays people. `DMS_POT`: the money that the parts people share.
  const { COLS, PEOPLE, DMS_ENTRY, DMS_POT } = spiff
  const countedLines = COUNTED.flatMap(group => {
    const payOf = paymentsOf(group)
    return PEOPLE[group].flatMap(person =>
      COLS[group].flatMap(column => linesForCount(person, column, group, payOf(person.id, column))),
    )
  })
  const reportLines = [...DMS_ENTRY.values()].flatMap(pay =>
    linesForSum(pay.person, pay.group, pay, pay.brand).map(
      line =>
        line && { ...line, id: idsOfSum(pay, line.funded_by === 'oem' ? 'oem' : 'spiff', line.paid).at(-1) ?? line.id },
    ),
  )
  const partsLines = PEOPLE.parts.flatMap(person => {
    const [spiffKey, oem] = [shareKey(person.id, 'spiff'), shareKey(person.id, 'oem')]
    // A share that is saved again keeps the name of the car maker whose money it is.
    const brand = savedByKey.get(oem)?.payout_type ?? DMS_POT.brand
    return linesForSum(person, 'parts', { spiff: amountToPay(spiffKey), oem: amountToPay(oem) }, brand)
  })
  const rebate = amountToPay(REBATE)
  const allLines = [
    ...(shownContent === 'grids' ? countedLines : []),
    ...reportLines,
    ...(shownContent === 'grids' ? partsLines : []),
    shownContent === 'rebate' &&
      rebate !== 0 &&
      amountLine(rebate, {
        payee_name: accountWith(spiff.FOR)?.name ?? 'the account',
        payee_is_store: true,
        payout_type: 'Rebate',
        method: 'check',
      }),
  ]
  return allLines.filter(line => line !== false)
}
