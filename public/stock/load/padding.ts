import { padding } from '../../page/index.ts'

/** The slider of the load ticket, which makes the suggested quantities larger or smaller. */
export const { pctNow, timesNow, paintPct, wirePadding } = padding('lPct', 'rnLoadPct')
