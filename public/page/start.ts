// How a page begins: it finds out who is signed in, and opens what that person sees.
import type { Session } from '@supabase/supabase-js'
import { RN_DATA, rnWroteSince } from '../data/index.ts'
import {
  rnProfile,
  rnRoleLabel,
  rnSessionGuard,
  rnSignIn,
  rnSignOut,
  rnTakeArrivalMessage,
  rnToday,
  type Profile,
} from '../session/index.ts'
import { $, afterPaint, draw, element, html, rnLoading, type Markup } from '../theme/index.ts'
import { client } from './client.ts'
import { boxOf, tell, typedIn, wireCorrections, withButtonOff } from './controls.ts'
import { refocus } from './focus.ts'
import { isAnyTyped } from './forms.ts'
import { guardUnsavedWork, hasUnsavedWork } from './leave.ts'
import { wireOwnLogin } from './own-login.ts'
import { titleByView } from './titles.ts'

/** What `startPage` has to know of a page. */
export interface PageStart {
  /** What the sign-in card calls the page. Without a name, the card keeps the words that it has in the markup. */
  name?: string
  /** The page's record. `ME` is the person who is signed in. */
  page: { ME: Partial<Profile> | null }
  /** Draws the page for the person who has come in. */
  open: (me: Partial<Profile>, session: Session) => unknown
  /** Whether something else has to be done first, such as choosing a new password. That draws its own screen. */
  isBarred?: () => boolean
}

/** Starts the page. Answers a function that starts it again, for the person who is signed in at that time. */
export function startPage({ name, page, open, isBarred }: PageStart): () => Promise<void> {
  const loginCard = rnSessionGuard(client, () => !!page.ME)

  async function comeIn(): Promise<void> {
    const readSession = async () => (await client.auth.getSession()).data.session
    const session = await readSession()
    const { data, error } = session ? await rnProfile(client, session) : {}
    // The server may have ended the session, although by the device's clock it is still valid.
    if (!session || (error && !(await readSession()))) {
      emptyHeader()
      loginCard.showLogin()
      return
    }
    page.ME = data ?? { id: session.user.id }
    loginCard.hideLogin()
    document.querySelector('header')!.classList.remove('out')
    draw($('who'), html`<b>${session.user.email}</b>${rnRoleLabel(page.ME.role)}`)
    if (error) return startLater('who you are', error.message)
    await open(page.ME, session)
    showArrivalMessage()
    // After the page is painted: setting the focus makes the browser lay out all of it at once.
    afterPaint(() => refocus())
    // A page that slides in is hidden at first, and nothing in it can take the focus until it has arrived.
    addEventListener('rn-arrived', () => refocus(), { once: true })
  }

  async function boot(): Promise<void> {
    // The `noAccess` card has replaced the page's views: only a reload brings them back.
    if (document.getElementById('noAccess')) return location.reload()
    rnLoading(true)
    try {
      if (isBarred?.()) emptyHeader()
      else await comeIn()
    } finally {
      rnLoading(false)
    }
  }

  async function signIn(): Promise<void> {
    tell('loginMsg', '')
    // If the same person signs in again, they go on where they were. But if the card `noAccess` has refused them, there is nothing to go on with, and
    // they may have access now: so the page starts again.
    const idBefore = document.getElementById('noAccess') ? null : page.ME?.id
    const problem = await withButtonOff('signin', null, () =>
      rnSignIn(client, typedIn('email'), boxOf('pass').value, idBefore, loginCard.hideLogin, () => void boot()),
    )
    if (problem) tell('loginMsg', problem.message)
  }

  if (name) $('login').querySelector('.sub')!.textContent = `${name} · by Marrick Enterprises`
  $('signin')
    .closest('form')!
    .addEventListener('submit', event => {
      event.preventDefault()
      void signIn()
    })
  $('signout').addEventListener('click', () => void withButtonOff('signout', null, () => rnSignOut(client)))
  wireOwnLogin()
  wireCorrections()
  titleByView()
  guardUnsavedWork({ isDirty: isAnyTyped })
  reloadWhenOutdated()
  addEventListener('rn-data-again', () => {
    isSignalBack = true
  })
  void boot()
  return boot
}

/** Reloads a page that has become outdated, unless it holds unsaved work. */
function reloadWhenOutdated(): void {
  const dayOpened = rnToday()
  const reloadIfIdle = () => {
    if (!hasUnsavedWork() && !document.querySelector('dialog[open]')) location.reload()
  }
  // Back may show the page as it was left. If this tab has written something since, the page is outdated: it may ask for a signature that was given,
  // for instance.
  addEventListener('pageshow', event => {
    if (event.persisted && rnWroteSince()) reloadIfIdle()
  })
  // A tablet may sleep with the page open and wake on another day. The page is outdated then.
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && rnToday() !== dayOpened) reloadIfIdle()
  })
}

/** Shows the message that the previous page left for this one, if this page has no place of its own for it. */
function showArrivalMessage(): void {
  const message = rnTakeArrivalMessage()
  const view = document.querySelector('.view.on') ?? document.querySelector('.wrap')
  if (message) view?.prepend(element(html`<p class="msg ok arrived" role="status">${message}</p>`))
}

/** Empties the header: it was copied from the previous page, and still names the person who has signed out. */
function emptyHeader(): void {
  document.querySelector('nav')!.replaceChildren()
  document.querySelector('header')!.classList.add('out')
  $('who').replaceChildren()
}

/** Says that something the whole page needs could not be read, and reloads the page as soon as the backend answers. */
export function startLater(what: string, why: string): void {
  noAccess(
    html`<p>Could not read ${what}: ${why}</p><p class="muted">The page opens by itself as soon as Fieldhand answers again.</p>`,
    'Not loaded yet',
  )
  reloadWithSignal()
}

/** Whether the signal has come back since the page began to open. By now it may be gone again. */
let isSignalBack = false

/**
 * Reloads a page that could not read what it needs to open, as soon as the backend answers. It may do so already: while the page was waiting for its
 * other answers, the signal can have come back, and nothing reports that a second time.
 */
export function reloadWithSignal(): void {
  if (isSignalBack && !RN_DATA.wasOffline) location.reload()
  else addEventListener('rn-data-again', () => location.reload(), { once: true })
}

/** Replaces the page's content by a card that says why this person can't use it, and where to go. */
export function noAccess(words: Markup, title = 'No access'): void {
  draw(document.querySelector('.wrap')!, html`<div id="noAccess" class="card"><h1>${title}</h1>${words}</div>`)
}
