// Makes the first administrator and their distributor, whom two settings name. A link lets the administrator in.
import type pg from 'pg'
import { resetLink } from './auth/reset.ts'
import { transaction } from './engine.ts'
import { stopWith } from './settings.ts'

/** The first administrator's mail address, and the name of the distributor that they set up. */
export interface Founder {
  email: string
  distributor: string
}

/** The mail addresses of a distributor's administrators that have a password. They add its other logins. */
export async function administrators(pool: Pick<pg.Pool, 'query'>, distributor: string): Promise<string[]> {
  const { rows } = await pool.query<{ email: string }>(
    `
    select lower(p.email) as email from distributors d join profiles p on p.distributor_id = d.id join auth.users u on u.id = p.id
    where lower(d.name) = lower($1) and p.role in ('admin', 'super_admin', 'distributor_admin')
      and p.retired_at is null and u.encrypted_password is not null
    order by 1`,
    [distributor],
  )
  return rows.map(({ email }) => email)
}

/**
 * A link to choose a password, good for an hour: for a login that the distributor has already, or for its first administrator, who is made here.
 * Null if the login is new and the distributor has administrators: they add it.
 */
export async function passwordLinkFor(
  pool: pg.Pool,
  { email, distributor }: Founder,
  backendUrl: string,
  app: string,
): Promise<string | null> {
  const user = await transaction(pool, async client => {
    const firstRow = async (sql: string, ...values: string[]) =>
      (await client.query<{ id: string; name: string }>(sql, values)).rows[0]
    const knownLogin = await firstRow(
      `
      select p.id from distributors d join profiles p on p.distributor_id = d.id join auth.users u on u.id = p.id
      where lower(d.name) = lower($1) and lower(p.email) = $2`,
      distributor,
      email,
    )
    if (knownLogin) return knownLogin
    if ((await administrators(client, distributor)).length) return null
    // An earlier start may have made the distributor already, if its link was not used in time, or ADMIN_EMAIL was wrong.
    const distributorRow =
      (await firstRow('select id from distributors where lower(name) = lower($1)', distributor)) ??
      (await firstRow('insert into distributors (name) values ($1) returning id', distributor))
    await firstRow(
      'insert into auth.users (email, email_confirmed_at) values ($1, now()) on conflict do nothing',
      email,
    )
    await firstRow(
      `
      insert into profiles (id, email, role, distributor_id)
      select id, email, 'distributor_admin', $2 from auth.users where lower(email) = $1
      on conflict do nothing`,
      email,
      distributorRow!.id,
    )
    const newLogin = await firstRow(
      'select id from profiles where email = $1 and distributor_id = $2',
      email,
      distributorRow!.id,
    )
    if (newLogin) return newLogin
    const theirDistributor = await firstRow(
      'select name from distributors where id = (select distributor_id from profiles where lower(email) = $1)',
      email,
    )
    return stopWith(
      `${email} is a login of ${theirDistributor?.name ?? 'another distributor'}. Name that in DISTRIBUTOR, or another address in ADMIN_EMAIL.`,
    )
  })
  return user && resetLink({ pool, url: backendUrl, returnTo: [app] }, user.id, new URL('app.html', app).href)
}
