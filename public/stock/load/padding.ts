import { padding } from '../../page/index.ts'

/**
 * The slider of the load ticket, which makes the suggested quantities larger or smaller. `pctNow` is where it stands, `timesNow` its factor in words
 * like "×0.75". `paintPct` draws it, and `wirePadding` has a function called when it was moved.
 */
export const { pctNow, timesNow, paintPct, wirePadding } = padding('lPct', 'rnLoadPct')
