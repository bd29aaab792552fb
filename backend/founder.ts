// The first administrator: made with its distributor from two settings, and let in by a link.
import type pg from 'pg'
import { resetLink } from './auth/reset.ts'
import { transaction } from './engine.ts'
import { stopWith } from './settings.ts'

export interface Founder {
  email: string
  distributor: string
}

/** A link to choose the password, good for an hour. Null once somebody of the distributor has one: they add the others. */
export async function welcome(
  pool: pg.Pool,
  { email, distributor }: Founder,
  backendUrl: string,
  app: string,
): Promise<string | null> {
  const user = await transaction(pool, async client => {
    const one = async (sql: string, ...values: string[]) => (await client.query<{ id: string }>(sql, values)).rows[0]
    const settled = await one(
      `
      select d.id from distributors d join profiles p on p.distributor_id = d.id join auth.users u on u.id = p.id
      where lower(d.name) = lower($1) and u.encrypted_password is not null`,
      distributor,
    )
    if (settled) return null
    // An earlier start may have made them already: its link was not used in time, or the address was wrong.
    const firm =
      (await one('select id from distributors where lower(name) = lower($1)', distributor)) ??
      (await one('insert into distributors (name) values ($1) returning id', distributor))
    await one('insert into auth.users (email, email_confirmed_at) values ($1, now()) on conflict do nothing', email)
    await one(
      `
      insert into profiles (id, email, role, distributor_id)
      select id, email, 'distributor_admin', $2 from auth.users where lower(email) = $1
      on conflict do nothing`,
      email,
      firm!.id,
    )
    return (
      (await one('select id from profiles where email = $1 and distributor_id = $2', email, firm!.id)) ??
      stopWith(`${email} is a login of another distributor. Name another address in ADMIN_EMAIL.`)
    )
  })
  return user && resetLink({ pool, url: backendUrl, returnTo: [app] }, user.id, new URL('app.html', app).href)
}
