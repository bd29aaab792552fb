// The slider that scales what the button Suggest proposes for the next calls, from lean to generous. What somebody has ordered is never scaled.
import { $, device } from '../theme/index.ts'
import { boxOf } from './controls.ts'

/** The slider's stops. The quantities that Suggest proposes are multiplied by `times`. */
const stops = [
  { name: 'Lean', times: 0.75 },
  { name: 'Normal', times: 1 },
  { name: 'Padded', times: 1.25 },
  { name: 'Heavy', times: 1.5 },
  { name: 'Loaded', times: 2 },
]
/** The stop that is chosen at first, by its number. */
const normalStop = 1

/** `slider` is the slider's id, and `<slider>Name` that of the words beside it. The device keeps the choice under `key`. */
export function padding(slider: string, key: string) {
  const storedStop = parseInt(device.read(key) ?? '', 10)
  /** Which of `stops` is chosen, by its number. */
  let PCT_I = stops[storedStop] ? storedStop : normalStop

  /** The chosen stop. */
  const pctNow = () => stops[PCT_I] ?? stops[normalStop]!

  /** For instance "×0.75" or "×1.0". */
  const timesNow = (): string => `×${pctNow().times.toFixed(2).replace(/0$/, '')}`

  function paintPct(): void {
    boxOf(slider).value = String(PCT_I)
    $(`${slider}Name`).textContent = `${pctNow().name} · ${timesNow()}`
  }

  /** Calls `ask` when the slider's handle is let go, not at each stop that it passes. */
  function wirePadding(ask: () => unknown): void {
    const takeStop = () => {
      PCT_I = Number(boxOf(slider).value)
      paintPct()
    }
    $(slider).addEventListener('input', takeStop)
    $(slider).addEventListener('change', () => {
      takeStop()
      device.write(key, String(PCT_I))
      ask()
    })
  }

  return { pctNow, timesNow, paintPct, wirePadding }
}
