// Words that several cards with charts share.
import { html, type Markup } from '../../theme/index.ts'
import { isUnknown, type Ranked } from '../figures.ts'
import { pct, pctCell, usd, usdBefore } from '../formats.ts'
import type { Report } from '../report.ts'
import { usdK } from './scale.ts'

/** The mark beside figures that dealers have reported: no invoice proves them. */
export const guide = html` <span class="pill">guide</span>`

type Compared = Pick<Ranked, 'ytd' | 'pytd' | 'isUnread' | 'isAlone'>

/** The change against the same months of the year before, in percent; null if it isn't known. */
const changeOf = (row: Compared): number | null => (isUnknown(row) ? null : pct(row.ytd, row.pytd))

/** The text at the end of a bar: $12k · +8%. */
export function barText(row: Compared): string {
  const change = changeOf(row)
  // Adding 0 turns -0 into 0.
  return usdK(row.ytd) + (change === null ? '' : ` · ${change >= 0 ? '+' : ''}${change + 0}%`)
}

/** The last lines of a bar's tooltip: the figure of the year, and that of the same months of the year before. */
export const comparison = (row: Compared, { year, upto }: Pick<Report, 'year' | 'upto'>, label = ''): Markup =>
  html`<br>${label}${year}: ${usd(row.ytd)}<br><span class="muted">same months ${year - 1}: ${usdBefore(row.pytd, upto && !row.isAlone)}</span> ${pctCell(changeOf(row))}`
