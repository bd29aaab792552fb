// The steps for each device: those for the one in hand stand first.
import { $ } from '../theme/index.ts'
import { deviceOf } from './device.ts'

export function wireSteps(): void {
  const address = new URL('.', location.href).href.replace(/\/$/, '')
  for (const place of document.querySelectorAll('.address')) place.textContent = address
  const mine = deviceOf(navigator.userAgent, navigator.maxTouchPoints)
  if (!mine) return
  $(mine).classList.add('mine')
  $(`${mine}Mine`).hidden = false
  if (mine !== 'win') $('win').before($(mine))
}

/** The row shows only where the package is really served, not a page in its place. */
export async function offerPackage(): Promise<void> {
  try {
    const { ok, headers } = await fetch('runsheet.apk', { method: 'HEAD', cache: 'no-store' })
    $('apkRow').hidden = !ok || !/android|octet/i.test(headers.get('content-type') ?? '')
  } catch {
    // Nothing to offer.
  }
}
