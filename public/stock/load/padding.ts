// How generously Suggest reckons with what the calls ahead usually take. What somebody has ordered is never scaled.
import { boxOf } from '../../page/index.ts'
import { $, device } from '../../theme/index.ts'

export const PCT_STOPS = [
  { name: 'Lean', times: 0.75 }, { name: 'Normal', times: 1 }, { name: 'Padded', times: 1.25 }, { name: 'Heavy', times: 1.5 },
  { name: 'Loaded', times: 2 },
]

const normal = 1
const kept = parseInt(device.read('rnLoadPct') ?? '', 10)
let PCT_I = PCT_STOPS[kept] ? kept : normal

export const pctNow = () => PCT_STOPS[PCT_I] ?? PCT_STOPS[normal]!

/** ×0.75, and ×1.0 */
export const timesNow = (): string => `×${pctNow().times.toFixed(2).replace(/0$/, '')}`

export function paintPct(): void {
  boxOf('lPct').value = String(PCT_I)
  $('lPctName').textContent = `${pctNow().name} · ${timesNow()}`
}

/** Asks for a suggestion when the handle is let go, not at each step that it passes. */
export function wirePadding(ask: () => unknown): void {
  const set = () => {
    PCT_I = Number(boxOf('lPct').value)
    paintPct()
  }
  $('lPct').addEventListener('input', set)
  $('lPct').addEventListener('change', () => {
    set()
    device.write('rnLoadPct', String(PCT_I))
    ask()
  })
}
