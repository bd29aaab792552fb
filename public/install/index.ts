// How to install the application on the device in hand.
import { $ } from '../theme/index.ts'
import { deviceOf } from './device.ts'

/** What a browser hands over when it can install the page. */
interface InstallOffer extends Event {
  prompt(): Promise<void>
  userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }>
}

const button = $<HTMLButtonElement>('installBtn')

function say(text: string, good = false): void {
  $('installMsg').textContent = text
  $('installMsg').classList.toggle('ok', good)
}

function markDevice(): void {
  const mine = deviceOf(navigator.userAgent, navigator.maxTouchPoints)
  if (!mine) return
  $(mine).classList.add('mine')
  $(`${mine}Mine`).hidden = false
  if (mine !== 'win') $('win').before($(mine))
}

const isInstalled = () => matchMedia('(display-mode: standalone)').matches || (navigator as { standalone?: boolean }).standalone === true

function awaitOffer(): void {
  let held: InstallOffer | null = null
  /** The browser has spoken of installing on this load. */
  let spoken = false

  window.addEventListener('beforeinstallprompt', event => {
    event.preventDefault()
    held = event as InstallOffer
    spoken = true
    button.disabled = false
    say('This browser can install it. Press the button.')
  })

  window.addEventListener('appinstalled', () => {
    held = null
    spoken = true
    button.disabled = true
    button.hidden = true
    say('Installed. Open Fieldhand from the Start menu (or the home screen) and sign in.', true)
  })

  button.addEventListener('click', () => {
    const offer = held
    held = null
    if (offer) void install(offer)
    else say('The browser has not offered to install yet — use the menu steps below.')
  })

  setTimeout(() => {
    if (spoken) return
    const installs = 'chrome' in window && /Edg|Chrome/.test(navigator.userAgent) && !navigator.userAgent.includes('OPR')
    say(installs
      ? 'The browser has not offered to install on this load — use the menu steps below, or reload once.'
      : 'This browser does not install sites as apps. Use Microsoft Edge or Google Chrome, or the steps below.')
  }, 4000)
}

async function install(offer: InstallOffer): Promise<void> {
  button.disabled = true
  try {
    await offer.prompt()
    const { outcome } = await offer.userChoice
    if (outcome === 'accepted') return say('Installing…', true)
    say('Not installed. Press the button again, or use the menu steps below.')
  } catch {
    say('The browser refused the prompt — use the menu steps below.')
  }
  button.disabled = false
}

/** The row shows only where the package is really served, not a page in its place. */
async function offerPackage(): Promise<void> {
  try {
    const { ok, headers } = await fetch('runsheet.apk', { method: 'HEAD', cache: 'no-store' })
    $('apkRow').hidden = !ok || !/android|octet/i.test(headers.get('content-type') ?? '')
  } catch {
    // Nothing to offer.
  }
}

for (const place of document.querySelectorAll('.address')) place.textContent = new URL('.', location.href).href.replace(/\/$/, '')
markDevice()
void offerPackage()
if (isInstalled()) {
  button.hidden = true
  say('Fieldhand is already installed on this device — you are looking at the installed copy.', true)
} else {
  awaitOffer()
}
