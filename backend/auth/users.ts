// Reads and writes the logins in the database, and gives them the fields that clients expect.
import type pg from 'pg'
import type { Asker } from '../gate.ts'
import { hashPassword } from './passwords.ts'

/** A login, as the database has it. `encrypted_password` is null until somebody has chosen a password. */
export interface User {
  id: string
  email: string
  encrypted_password: string | null
  email_confirmed_at: Date | null
  last_sign_in_at: Date | null
  raw_app_meta_data: Record<string, unknown>
  raw_user_meta_data: Record<string, unknown>
  created_at: Date
  updated_at: Date
}

/** The login as clients get it, with the fields that they expect. */
export const userForClient = (user: User) => ({
  id: user.id,
  aud: 'authenticated',
  role: 'authenticated',
  email: user.email,
  email_confirmed_at: user.email_confirmed_at,
  last_sign_in_at: user.last_sign_in_at,
  app_metadata: user.raw_app_meta_data,
  user_metadata: user.raw_user_meta_data,
  identities: [],
  created_at: user.created_at,
  updated_at: user.updated_at,
  is_anonymous: false,
})

/** A pattern for one of the words between the dots of a domain. */
const domainLabel = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?'
/** The mail addresses that browsers and the hosted service accept. */
const emailPattern = new RegExp(`^[a-z0-9.!#$%&'*+/=?^_\`{|}~-]+@${domainLabel}(?:\\.${domainLabel})*$`)

/** The mail address as it is stored, or null if `value` can't be one. */
export function readEmail(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 254) return null
  const email = value.trim().toLowerCase()
  return emailPattern.test(email) ? email : null
}

export async function userByEmail(pool: pg.Pool, email: string): Promise<User | undefined> {
  return (await pool.query<User>('select * from auth.users where lower(email) = $1', [email])).rows[0]
}

export async function userById(pool: pg.Pool, id: string): Promise<User | undefined> {
  return (await pool.query<User>('select * from auth.users where id = $1', [id])).rows[0]
}

/** What to set on a login. Whatever is undefined stays. `confirmed`: true if the mail address counts as checked from now on. */
export interface LoginChanges {
  email?: string | undefined
  password?: string | undefined
  confirmed?: boolean
}

/** Makes a login. Answers null if another login has the mail address. */
export async function makeUser(
  pool: pg.Pool,
  id: string,
  { email, password, confirmed }: LoginChanges,
): Promise<User | null> {
  const {
    rows: [user],
  } = await pool.query<User>(
    `
    insert into auth.users (id, email, encrypted_password, email_confirmed_at)
    values ($1, $2, $3, case when $4 then now() end)
    on conflict do nothing returning *`,
    [id, email, password === undefined ? null : await hashPassword(password), confirmed ?? false],
  )
  return user ?? null
}

/**
 * Changes a login. A new password ends all of its sessions but `keptSession`, and any change ends the reset links that were mailed before. Answers
 * null if another login has the mail address, and undefined if there is no such login.
 */
export async function changeUser(
  pool: pg.Pool,
  id: string,
  changes: LoginChanges,
  keptSession: string | null = null,
  asker?: Asker,
): Promise<User | null | undefined> {
  const { email, password, confirmed } = changes
  const hash = password === undefined ? null : await hashPassword(password, asker)
  try {
    const {
      rows: [user],
    } = await pool.query<User>(
      `
      with
        ended as (delete from auth.sessions where user_id = $1 and $3::text is not null and id is distinct from $5::uuid),
        spent as (delete from auth.one_time_tokens where user_id = $1)
      update auth.users set
        email = coalesce($2, email),
        encrypted_password = coalesce($3, encrypted_password),
        email_confirmed_at = case when $4 then coalesce(email_confirmed_at, now()) else email_confirmed_at end,
        updated_at = now()
      where id = $1 returning *`,
      [id, email ?? null, hash, confirmed ?? false, keptSession],
    )
    return user
  } catch (error) {
    if ((error as pg.DatabaseError).code === '23505') return null
    throw error
  }
}
