// The steps to install on each device. Those for the device in use come first.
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

/** Offers the Android package only if the server really has it, and doesn't answer with a page instead. */
export async function offerPackage(): Promise<void> {
  try {
    const { ok, headers } = await fetch('runsheet.apk', { method: 'HEAD', cache: 'no-store' })
    $('apkRow').hidden = !ok || !/android|octet/i.test(headers.get('content-type') ?? '')
  } catch {
    // Without an answer from the server, the page doesn't offer the Android package.
  }
}
