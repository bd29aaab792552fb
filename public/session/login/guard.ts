// Watches who is signed in while a page is open. Somebody who signs in again goes on where they were; for anybody else the page is loaded again.
import type { Session } from '@supabase/supabase-js'
import { RN_DATA, rnKeepStorage, rnProbe, rnReads, type Client, type Row } from '../../data/index.ts'
import { device, hideDialog, parsed, rnConfirm, showDialog, tab } from '../../theme/index.ts'
import { rnEyes } from './eyes.ts'
import { RN_RECOVERY_LINK } from './reset-link.ts'
import { noSignal } from '../figures.ts'

/** The id of the person whom this page was drawn for; null until that is known. */
let RN_SEEN_UID: string | null = null

/** Fields of a person's profile by which pages are drawn. If one of them has changed, the page is loaded again. */
const RN_ME_FACTS = ['role', 'territory_id', 'distributor_id', 'dealer_id', 'retired_at', 'name', 'email'] as const

export type Profile = Row<'profiles'>

/** What a page needs to show its sign-in card, with the reason (`why`), and to hide it. */
export interface Guard {
  showLogin: (why?: string) => void
  hideLogin: () => void
}

/** The keys under which the client library has stored a login. */
const sessionKeys = (store: typeof device) => store.keys().filter(key => key.endsWith('-auth-token'))

/** The people whose logins the device has stored. If the backend has moved to another address, the last login at the old one is still there. */
const storedUsers = () =>
  sessionKeys(device).flatMap(key => parsed<{ user?: { id?: unknown; email?: unknown } }>(device.read(key))?.user ?? [])

function storedEmail(): string | undefined {
  const email = storedUsers()[0]?.email
  return typeof email === 'string' ? email : undefined
}

/** The e-mail to fill into the sign-in form. It is kept here because the client deletes a refused login from the device before it says so. */
let lastEmail = storedEmail()

const elementWith = <E extends HTMLElement>(id: string) => document.getElementById(id) as E | null

/** Whether somebody else has signed in than the person who was seen here before. Both are ids of people. */
export const rnSessionSwapped = (seen: string | null | undefined, incoming: string | null | undefined): boolean =>
  !!seen && !!incoming && seen !== incoming

const timedOut = 'Your session timed out. Sign in to carry on — nothing on screen has been lost.'
const timedOutUnseen =
  'Your session timed out while this was in the background. Sign in to carry on — nothing on screen has been lost.'

/** Watches who is signed in, and shows the sign-in card when nobody is any more. `alreadyIn`: whether the page has been drawn for somebody. */
export function rnSessionGuard(client: Client, alreadyIn: () => boolean): Guard {
  rnEyes()
  // Without signal the client also reports no session when the login has only expired. `getSession` then still answers the login that the device has
  // stored.
  const checkSession = (why: string) =>
    void client.auth.getSession().then(({ data }) => {
      if (!data.session) showLogin(why)
    })
  client.auth.onAuthStateChange((event, session) => {
    lastEmail = session?.user.email ?? lastEmail
    if (event === 'SIGNED_OUT' && signingOut) return
    if (event === 'SIGNED_OUT') showLogin(timedOut)
    else if (session) {
      // Somebody who has signed in again in another tab doesn't have to do so here.
      if (session.user.id === RN_SEEN_UID && alreadyIn()) hideLogin()
      // If the page shows nothing but the sign-in form yet, it is loaded again: there is no work on it that could be lost.
      const reloads =
        event === 'SIGNED_IN' && !alreadyIn() && !signingIn && !RN_RECOVERY_LINK && isShown(elementWith('login'))
      void noteLogin(session.user.id).then(() => {
        if (reloads && !willReload) location.reload()
      })
    } else if (alreadyIn()) checkSession(timedOut)
  })
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible' && alreadyIn()) checkSession(timedOutUnseen)
  })
  // The client says nothing when the browser has cleared the device's storage, or another window has, so a refused request is the first sign.
  window.addEventListener('rn-login-gone', () => {
    if (alreadyIn() && !signingOut) checkSession(timedOut)
  })
  return { showLogin, hideLogin }
}

/** Whether the page is about to be loaded again, because somebody else has signed in. */
let willReload = false

/** Notes who is signed in. For somebody else than before, the device's copies are deleted, and the page is loaded again. */
async function noteLogin(id: string): Promise<void> {
  const lastId = device.read('rn.lastUid')
  // If somebody else was signed in meanwhile, the page may not have heard of it: browsers tell nothing to a page that Back brings from memory.
  if (willReload || (id === RN_SEEN_UID && !rnSessionSwapped(lastId, id))) return
  // A tab that wakes first hears of logins that are long over. They must not replace the note of the present one.
  const present = storedUsers()
  if (present.length && !present.some(user => user.id === id)) return
  /** The id of the person who was signed in before. */
  const seen = RN_SEEN_UID ?? lastId
  /** Whether the page was opened from a reset link. Such a link may belong to another person than the last one here. */
  const recovering = RN_RECOVERY_LINK && RN_SEEN_UID === null
  willReload = rnSessionSwapped(seen, id) && !recovering
  if (willReload) rnReads.stopKeeping()
  else {
    RN_SEEN_UID = id
    rnReads.keepFor(id)
  }
  // The device's copies of what somebody else has read must not be shown to this person. They are deleted before the new login is noted, because the
  // page may be closed in between. If another tab has noted it already, the copies are this person's own.
  if (lastId !== id) await RN_DATA.forget()
  // If the device can't note the new login, its note of the old one is deleted. Otherwise every load would find that somebody else has signed in.
  if (!device.write('rn.lastUid', id)) device.remove('rn.lastUid')
  if (!willReload || rnSessionSwapped(device.read('rn.lastUid'), id)) return
  const query = new URLSearchParams(location.search)
  if (!query.has('t')) return location.reload()
  query.delete('t')
  const rest = query.toString()
  location.replace(location.pathname + (rest && `?${rest}`) + location.hash)
}

const isShown = (card: HTMLElement | null) => card?.style.display === 'flex'

function showLogin(why?: string): void {
  const card = elementWith('login')
  if (!card || isShown(card)) return
  card.style.display = 'flex'
  const message = elementWith('loginMsg')
  if (why && message) {
    message.textContent = why
    message.className = 'msg ok'
  }
  const email = elementWith<HTMLInputElement>('email')
  if (email && !email.value) email.value = storedEmail() ?? lastEmail ?? ''
  if (card instanceof HTMLDialogElement)
    showDialog(card, { first: email?.value === '' ? email : elementWith('pass'), hasEntry: false })
}

function hideLogin(): void {
  const card = elementWith('login')
  if (card) card.style.display = 'none'
  if (card instanceof HTMLDialogElement) void hideDialog(card)
  const password = elementWith<HTMLInputElement>('pass')
  if (password) password.value = ''
  const message = elementWith('loginMsg')
  if (message) {
    message.textContent = ''
    message.className = 'msg'
  }
}

/** The signed-in person's profile. If the device has it, that copy is the answer, and the profile is read again in the background. */
export async function rnProfile(client: Client, session: Session) {
  const readProfile = () => client.from('profiles').select('*').eq('id', session.user.id).maybeSingle()
  const profileCopy = parsed<Profile>(device.read('rn.me'))
  if (profileCopy?.id !== session.user.id) {
    const answer = await readProfile()
    if (answer.data?.id) storeProfile(answer.data)
    return answer
  }
  void readProfile().then(
    ({ data, error, statusText }) => {
      if (error || !data || statusText === 'cached') return
      /** Whether the device no longer has the old profile. */
      const kept = storeProfile(data)
      if (kept && RN_ME_FACTS.some(fact => (data[fact] ?? null) !== (profileCopy[fact] ?? null))) location.reload()
    },
    () => {},
  )
  return { data: profileCopy, error: null, count: null, status: 200, statusText: 'cached' }
}

/**
 * Keeps the profile on the device. Answers false if an older copy could neither be replaced nor removed. The caller then must not reload the page: it
 * would find the old copy again, and reload for ever.
 */
function storeProfile(profile: Profile): boolean {
  if (!device.write('rn.me', JSON.stringify(profile))) device.remove('rn.me')
  const now = device.read('rn.me')
  return now === null || now === JSON.stringify(profile)
}

/**
 * Whether somebody is signing in on this page, or has done so. The page then goes on by itself and isn't loaded again, however long it takes to read
 * who they are.
 */
let signingIn = false

/**
 * Signs somebody in. Answers what went wrong, or null. `wasUserId`: whom the page was drawn for. If the same person is back, `carryOn` is called, and
 * `rebuild` for anybody else.
 */
export async function rnSignIn(
  client: Client,
  email: string,
  password: string,
  wasUserId: string | null | undefined,
  carryOn: () => void,
  rebuild: () => void,
): Promise<{ message: string } | null> {
  signingIn = true
  const { data, error } = await client.auth.signInWithPassword({ email, password })
  signingIn = !error
  if (error) return error.status === 0 ? { message: noSignal } : error
  rnKeepStorage()
  if (wasUserId && wasUserId === data.user.id) carryOn()
  else rebuild()
  return null
}

/** Whether somebody is signing out. The home page opens next, so nobody is asked to sign in here. */
let signingOut = false
// Runs before the page's own listeners, so that somebody who has agreed to leave isn't asked again.
globalThis.addEventListener?.('beforeunload', event => {
  if (signingOut) event.stopImmediatePropagation()
})

/** Asks about unsaved work before signing out. The browser would ask only as the page closes, when nobody is signed in any more to save it. */
const mayLeave = async (): Promise<boolean> =>
  dispatchEvent(new Event('beforeunload', { cancelable: true })) ||
  rnConfirm('Sign out without saving?\n\nWhat you typed on this page is not saved.', {
    ok: 'Sign out',
    cancel: 'Keep working',
    danger: true,
  })

/** Asks before somebody signs out without signal, because they couldn't sign in again. */
async function askOfflineSignOut(): Promise<boolean> {
  if (!RN_DATA.wasOffline) await rnProbe()
  return (
    !RN_DATA.wasOffline ||
    rnConfirm(
      'Sign out with no signal?\n\nNobody can sign in on this device again until the signal is back. What is saved here stays, and is sent once somebody has signed in.',
      { ok: 'Sign out', cancel: 'Stay signed in', danger: true, isCostly: true },
    )
  )
}

export async function rnSignOut(client: Client): Promise<void> {
  if (!(await mayLeave()) || !(await askOfflineSignOut())) return
  signingOut = true
  // The wifi of a store may take the request and never answer. After 8 seconds, the device is signed out all the same.
  const patience = new Promise(done => setTimeout(done, 8000))
  // `local`: the person's other devices stay signed in. A tablet without signal could not sign in again.
  await Promise.race([client.auth.signOut({ scope: 'local' }).catch(() => {}), patience])
  // Without signal the client keeps the login on the device, so it is removed here. Otherwise the next page would open as the same person.
  for (const store of [device, tab]) {
    for (const key of sessionKeys(store)) store.remove(key)
  }
  location.replace('app.html')
}
