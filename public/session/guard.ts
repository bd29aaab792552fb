// Watches who is signed in for as long as a page lives: the same person carries on, anybody else gets the page built anew.
import type { Session } from '@supabase/supabase-js'
import type { Client, Row } from '../data/index.ts'
import { device, parsed } from '../theme/index.ts'
import { rnEyes } from './eyes.ts'

/** The page was opened from a password-reset link. Noted before any client exists: making one takes the fragment away. */
export const RN_RECOVERY_LINK = location.hash.includes('type=recovery')

/** Whom this page was drawn for. */
export let RN_SEEN_UID: string | null = null

export const RN_ME_FACTS = ['role', 'territory_id', 'distributor_id', 'dealer_id', 'retired_at', 'name', 'email'] as const

export type Profile = Row<'profiles'>

export interface Guard {
  showLogin(why?: string): void
  hideLogin(): void
}

const part = <E extends HTMLElement>(id: string) => document.getElementById(id) as E | null

export const rnSessionSwapped = (seen: string | null | undefined, incoming: string | null | undefined): boolean =>
  !!seen && !!incoming && seen !== incoming

export function rnSessionGuard(client: Client, alreadyIn: () => boolean): Guard {
  rnEyes()
  const guard = { showLogin, hideLogin }
  client.auth.onAuthStateChange((event, session) => {
    if (event === 'SIGNED_OUT' || (!session && alreadyIn())) {
      return showLogin('Your session timed out. Sign in to carry on — nothing on screen has been lost.')
    }
    if (session) void arrived(session.user.id)
  })
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState !== 'visible' || !alreadyIn()) return
    void client.auth.getSession().then(({ data }) => {
      if (!data.session) showLogin('Your session timed out while this was in the background. Sign in to carry on — nothing on screen has been lost.')
    })
  })
  return guard
}

async function arrived(id: string): Promise<void> {
  const swapped = rnSessionSwapped(RN_SEEN_UID ?? device.read('rn.lastUid'), id)
  const recovering = RN_RECOVERY_LINK && RN_SEEN_UID === null
  if (!swapped || recovering) RN_SEEN_UID = id
  // An old name that cannot be replaced would look like a swap at every load: better none at all.
  if (!device.write('rn.lastUid', id)) device.remove('rn.lastUid')
  if (!swapped) return
  // What the last person read must not be served to this one.
  await window.RN_DATA?.forget()
  if (recovering || rnSessionSwapped(device.read('rn.lastUid'), id)) return
  const query = new URLSearchParams(location.search)
  if (!query.has('t')) return location.reload()
  query.delete('t')
  const rest = query.toString()
  const address = location.pathname + (rest && `?${rest}`)
  // A new address that differs in nothing but its fragment would not load anything.
  location.replace(address + location.hash)
}

function showLogin(why?: string): void {
  const card = part('login')
  if (!card || card.style.display === 'flex') return
  card.style.display = 'flex'
  const message = part('loginMsg')
  if (why && message) {
    message.textContent = why
    message.className = 'msg ok'
  }
  const email = part<HTMLInputElement>('email')
  if (email && !email.value) email.value = lastEmail() ?? ''
  part('pass')?.focus()
}

function hideLogin(): void {
  const card = part('login')
  if (card) card.style.display = 'none'
  const password = part<HTMLInputElement>('pass')
  if (password) password.value = ''
  const message = part('loginMsg')
  if (message) {
    message.textContent = ''
    message.className = 'msg'
  }
}

const sessionKeys = () => device.keys().filter(key => key.endsWith('-auth-token'))

function lastEmail(): string | undefined {
  const [key] = sessionKeys()
  const email = key && parsed<{ user?: { email?: unknown } }>(device.read(key))?.user?.email
  return typeof email === 'string' ? email : undefined
}

/** The signed-in person's profile: at once from the device when it is theirs, with the real read behind it. */
export async function rnProfile(client: Client, session: Session) {
  const read = () => client.from('profiles').select('*').eq('id', session.user.id).maybeSingle()
  const copy = parsed<Profile>(device.read('rn.me'))
  if (copy?.id !== session.user.id) {
    const answer = await read()
    if (answer.data?.id) keepProfile(answer.data)
    return answer
  }
  void read().then(({ data, error }) => {
    if (error || !data) return
    const kept = keepProfile(data)
    if (kept && RN_ME_FACTS.some(fact => (data[fact] ?? null) !== (copy[fact] ?? null))) location.reload()
  }, () => {})
  return { data: copy, error: null, count: null, status: 200, statusText: 'cached' }
}

/** False when the old copy could neither be replaced nor removed: a reload would then find it again, and reload again. */
function keepProfile(profile: Profile): boolean {
  if (!device.write('rn.me', JSON.stringify(profile))) device.remove('rn.me')
  const now = device.read('rn.me')
  return now === null || now === JSON.stringify(profile)
}

export async function rnSignIn(
  client: Client, email: string, password: string, wasUserId: string | null | undefined, carryOn: () => void, rebuild: () => void,
): Promise<{ message: string } | null> {
  const { data, error } = await client.auth.signInWithPassword({ email, password })
  if (error) return error
  if (wasUserId && wasUserId === data.user.id) carryOn()
  else rebuild()
  return null
}

export async function rnSignOut(client: Client): Promise<void> {
  try {
    await client.auth.signOut()
  } catch {
    // Signed out here all the same.
  }
  // Without signal the client keeps its session, and the next page would open as the same person.
  for (const key of sessionKeys()) device.remove(key)
  location.replace('app.html')
}
