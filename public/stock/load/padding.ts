import { padding } from '../../page/index.ts'

export const { pctNow, timesNow, paintPct, wirePadding } = padding('lPct', 'rnLoadPct')
