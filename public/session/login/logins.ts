// Logins are issued and changed by the edge function `admin-users` alone. Pages call it only through this file.
import type { Client } from '../../data/index.ts'
import { html, type Markup } from '../../theme/index.ts'

/** A role that the person who is signed in may give to a new login. */
export interface GrantableRole {
  role: string
  label: string
  /** Whether somebody with this role works for the whole distributor, for one territory or for one store. */
  scope_kind: 'distributor' | 'territory' | 'account'
  /** The more senior the role, the higher its rank. */
  rank: number
}

export interface AdminAnswer {
  error?: string
  /** The reason for a refusal, as a code that pages can act on. After `approval_required`, for instance, the person may request the login. */
  code?: string
  /** The roles that the person who is signed in may give to new logins. Only the action `grantable` answers them. */
  roles?: GrantableRole[]
  /** The id of the login that was made. */
  userId?: string
  /** The password that the edge function has set. It may be another than the one that was typed. */
  tempPassword?: string
}

/** What the edge function is asked to do with a login. `grantable` only asks which roles the person who is signed in may give to new logins. */
export interface AdminRequest {
  action: 'grantable' | 'create' | 'approve' | 'reset' | 'email' | 'delete'
  [field: string]: string | string[] | null
}

/** Asks the edge function `admin-users`. Never throws: what went wrong is the answer's `error`, in the edge function's own words if it gave any. */
export async function callAdmin(client: Client, body: AdminRequest): Promise<AdminAnswer> {
  const { data, error } = await client.functions.invoke<AdminAnswer>('admin-users', { body })
  if (!error) return data?.error ? { error: data.error, code: data.code } : (data ?? {})
  const { context, message } = error as Error & { context?: unknown }
  /** What the edge function itself has said of the error, if it answered. */
  const said = context instanceof Response ? ((await context.json().catch(() => null)) as AdminAnswer | null) : null
  if (typeof said?.error === 'string') return { error: said.error, code: said.code }
  return { error: context instanceof Error ? `${context.name}: ${context.message}` : message }
}

/** Whether the edge function has set another password than the one it was sent. */
export const isOtherPassword = (typed: string, { tempPassword }: AdminAnswer): boolean =>
  !!typed && !!tempPassword && typed !== tempPassword

/** What is wrong with a password that was typed for somebody else's login, or null. If it is empty, the edge function makes one. */
export const issuedPasswordProblem = (typed: string): string | null =>
  typed && typed.length < 6 ? 'A password must be at least 6 characters.' : null

const passwordCharacters = '23456789abcdefghjkmnpqrstuvwxyz'

/** Makes a password for somebody else's login. It is easy to read out, and has no characters that look alike. */
export function suggestPw(): string {
  let made = ''
  while (made.length < 8) {
    const [byte] = crypto.getRandomValues(new Uint8Array(1))
    // The 256 values of a byte can't be shared out evenly. The last few are left out, or the first characters would come up more often.
    if (byte! < 256 - (256 % passwordCharacters.length)) made += passwordCharacters[byte! % passwordCharacters.length]
  }
  return `${made.slice(0, 4)}-${made.slice(4)}`
}

export const pwCopyHtml = (password: string): Markup =>
  html`<b class="mono pw">${password}</b> <button type="button" class="btn sm" data-copy="${password}">Copy</button>`

/** Makes the Copy buttons within `host` work, however often they are redrawn. */
export function wireCopy(host: HTMLElement): void {
  host.addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLElement>('[data-copy]')
    if (button) void copyFrom(button)
  })
}

async function copyFrom(button: HTMLElement): Promise<void> {
  const copied = await Promise.resolve()
    .then(() => navigator.clipboard.writeText(button.dataset.copy!))
    .then(
      () => true,
      () => false,
    )
  button.textContent = copied ? 'Copied' : 'Select it'
  setTimeout(() => {
    button.textContent = 'Copy'
  }, 1600)
}
