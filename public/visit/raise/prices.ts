// Asks the rep before an invoice uses other prices than the sheet has shown: the customer may have been told the old ones.
import { rnConfirm } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { usd } from '../figures.ts'
import type { PaperInputs } from '../paper/build.ts'
import { eachOf, forgetPrices } from '../pricing.ts'
import type { Line } from '../state.ts'
import { alreadyTold } from './outcome.ts'

/** Asks the rep if prices have changed since the sheet was read. Throws when the rep stops. */
export async function confirmPrices(billable: Line[], { priceBy, prodBy }: PaperInputs): Promise<void> {
  // A line of text for each part whose price has changed.
  const changedPrices = billable.flatMap(line => {
    const { part_no, product_id } = line
    // The price of a unit as the sheet has shown it, and the price that the invoice will use.
    const [shown, now] = [eachOf(line), priceBy.get(keyOf(part_no))]
    // OEM parts are billed by the manufacturer, so our price for them doesn't matter.
    if (shown === null || prodBy.get(product_id ?? '')?.oem) return []
    if ((now?.container_cost ?? null) === null) return `  ${part_no}: ${usd(shown)} → no price, so it goes out free`
    const gross = Number(now!.container_cost) + Number(now!.incentive_per_container ?? 0)
    return Math.abs(gross - shown) > 0.005 ? `  ${part_no}: ${usd(shown)} → ${usd(gross)}` : []
  })
  if (!changedPrices.length) return
  forgetPrices()
  const goes = await rnConfirm(
    [
      'The price changed since this screen was loaded:',
      changedPrices.join('\n'),
      'The invoice will use the NEW prices. The totals on screen are the old ones.',
      'Stop to reopen the call and see them.',
    ].join('\n\n'),
    { ok: 'Generate at the new prices', cancel: 'Stop' },
  )
  if (!goes) throw alreadyTold()
}
