// The button that installs the application, if the browser can do that.
import { $ } from '../theme/index.ts'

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

const isInstalled = () =>
  matchMedia('(display-mode: standalone)').matches || (navigator as { standalone?: boolean }).standalone === true

function awaitOffer(): void {
  let offerKept: InstallOffer | null = null
  /** Whether the browser has offered to install, or has installed, since the page was loaded. */
  let hasSpoken = false

  window.addEventListener('beforeinstallprompt', event => {
    event.preventDefault()
    offerKept = event as InstallOffer
    hasSpoken = true
    button.disabled = false
    say('This browser can install it. Press the button.')
  })

  window.addEventListener('appinstalled', () => {
    offerKept = null
    hasSpoken = true
    button.disabled = true
    button.hidden = true
    say('Installed. Open Fieldhand from the Start menu (or the home screen) and sign in.', true)
  })

  button.addEventListener('click', () => {
    const offer = offerKept
    offerKept = null
    if (offer) void install(offer)
    else say('The browser has not offered to install yet — use the menu steps below.')
  })

  setTimeout(() => {
    if (hasSpoken) return
    const installs =
      'chrome' in window && /Edg|Chrome/.test(navigator.userAgent) && !navigator.userAgent.includes('OPR')
    say(
      installs
        ? 'The browser has not offered to install on this load — use the menu steps below, or reload once.'
        : 'This browser does not install sites as apps. Use Microsoft Edge or Google Chrome, or the steps below.',
    )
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

export function wireOffer(): void {
  if (!isInstalled()) return awaitOffer()
  button.hidden = true
  say('Fieldhand is already installed on this device — you are looking at the installed copy.', true)
}
