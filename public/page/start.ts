// How a page begins: from the session to the screen of whoever has signed in.
import type { Session } from '@supabase/supabase-js'
import { rnWroteSince } from '../data/index.ts'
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
import { boxOf, pressed, tell, typedIn } from './controls.ts'
import { refocus } from './focus.ts'
import { isAnyTyped } from './forms.ts'
import { guard, holdsWork } from './leave.ts'
import { wireOwnLogin } from './own-login.ts'
import { followViews } from './titles.ts'

export interface Beginning {
  /** What the sign-in card calls the page; the home page's own card names none. */
  name?: string
  /** The page's record, which holds whoever is in. */
  page: { ME: Partial<Profile> | null }
  /** Draws the page for the person who has come in. */
  open: (me: Partial<Profile>, session: Session) => unknown
  /** Something else has to be done first, and says so itself. */
  isBarred?: () => boolean
}

/** Starts the page. Answers what builds it anew for whoever is signed in by then. */
export function startPage({ name, page, open, isBarred }: Beginning): () => Promise<void> {
  const card = rnSessionGuard(client, () => !!page.ME)

  async function comeIn(): Promise<void> {
    const login = async () => (await client.auth.getSession()).data.session
    const session = await login()
    const { data, error } = session ? await rnProfile(client, session) : {}
    // The server may know this login no more, however much of its time is left.
    if (!session || (error && !(await login()))) {
      forgetHeader()
      card.showLogin()
      return
    }
    page.ME = data ?? { id: session.user.id }
    card.hideLogin()
    document.querySelector('header')!.classList.remove('out')
    draw($('who'), html`<b>${session.user.email}</b>${rnRoleLabel(page.ME.role)}`)
    if (error) return startLater('who you are', error.message)
    await open(page.ME, session)
    sayArrival()
    // The page shows first: a focus has the browser lay out all of it at once.
    afterPaint(() => refocus())
    // Nothing takes the focus while a page that slides in is held back.
    addEventListener('rn-arrived', () => refocus(), { once: true })
  }

  async function boot(): Promise<void> {
    // That card stands where the views were: only a fresh page has them.
    if (document.getElementById('noAccess')) return location.reload()
    rnLoading(true)
    try {
      if (isBarred?.()) forgetHeader()
      else await comeIn()
    } finally {
      rnLoading(false)
    }
  }

  async function signIn(): Promise<void> {
    tell('loginMsg', '')
    // Who had no access here may have been given some since: there is nothing on their page to carry on with.
    const wasIn = document.getElementById('noAccess') ? null : page.ME?.id
    const problem = await pressed('signin', null, () =>
      rnSignIn(client, typedIn('email'), boxOf('pass').value, wasIn, card.hideLogin, () => void boot()),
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
  $('signout').addEventListener('click', () => void rnSignOut(client))
  wireOwnLogin()
  followViews()
  guard({ isDirty: isAnyTyped })
  renewLate()
  void boot()
  return boot
}

/** A page that outlives what it says is read anew. What somebody has typed stays. */
function renewLate(): void {
  const day = rnToday()
  const renew = () => {
    if (!holdsWork() && !document.querySelector('dialog[open]')) location.reload()
  }
  // Brought back as it was left, it would still ask for a signature that was given since.
  addEventListener('pageshow', event => {
    if (event.persisted && rnWroteSince()) renew()
  })
  // A tablet sleeps with the page open, and wakes on another day.
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && rnToday() !== day) renew()
  })
}

/** What the page before left to be said, where this one has no place of its own for it. */
function sayArrival(): void {
  const message = rnTakeArrivalMessage()
  const view = document.querySelector('.view.on') ?? document.querySelector('.wrap')
  if (message) view?.prepend(element(html`<p class="msg ok arrived" role="status">${message}</p>`))
}

/** The header came over from the page before, and with it whoever has just signed out. */
function forgetHeader(): void {
  document.querySelector('nav')!.replaceChildren()
  document.querySelector('header')!.classList.add('out')
  $('who').replaceChildren()
}

/** What the whole page stands on could not be read. That is no answer: it begins anew as soon as there is one. */
export function startLater(what: string, why: string): void {
  noAccess(
    html`<p>Could not read ${what}: ${why}</p><p class="muted">The page opens by itself as soon as Fieldhand answers again.</p>`,
    'Not loaded yet',
  )
  addEventListener('rn-data-again', () => location.reload(), { once: true })
}

/** Says in place of the page's content that this login has no business here, and where it has. */
export function noAccess(words: Markup, title = 'No access'): void {
  draw(document.querySelector('.wrap')!, html`<div id="noAccess" class="card"><h1>${title}</h1>${words}</div>`)
}
