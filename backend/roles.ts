// Makes and checks the database roles under which requests run. If one is missing or has no rights, all requests would be refused, so nothing is
// started.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type pg from 'pg'
import { isOutage, transaction } from './engine.ts'
import { stopWith } from './settings.ts'

const roles = ['anon', 'authenticated', 'service_role']

/** Makes the roles where they are missing, or says who can. */
export async function ensureRoles(pool: pg.Pool): Promise<void> {
  const { rows } = await pool.query<{ me: string }>('select quote_ident(current_user) as me')
  const stopRefused = (error: Error) => {
    if (isOutage(error)) throw error
    stopWith(
      `The user in DATABASE_URL can't act for those who send requests: ${error.message}. An administrator of that server ` +
        `runs backend/roles.sql there, and then: grant ${roles.join(', ')} to ${rows[0]!.me};`,
    )
  }
  await pool.query(readFileSync(join(import.meta.dirname, 'roles.sql'), 'utf8')).catch(stopRefused)
  await transaction(pool, async client => {
    for (const role of roles) await client.query(`set local role ${role}`)
  }).catch(stopRefused)
}

/**
 * Ends the start if the roles have lost their rights: a dump loses them when it is restored before the roles exist, or by another user. They also seem
 * to be lost if DATABASE_URL names another user than before.
 */
export async function checkRights(pool: pg.Pool): Promise<void> {
  const {
    rows: [found],
  } = await pool.query(`
    select has_table_privilege('authenticated', 'public.distributors', 'select')
       and exists (select from pg_default_acl where defaclrole = current_user::regrole) as whole,
      (select tableowner from pg_tables where schemaname = 'public' and tablename = 'distributors' and tableowner <> current_user) as owner`)
  if (!found.whole)
    stopWith(
      found.owner
        ? `This database belongs to ${found.owner}. Name that user in DATABASE_URL.`
        : 'This database was put back without the rights of those who send requests. Put the dump back once more, into an empty ' +
            'database: after backend/roles.sql, and as a user of the same name as before.',
    )
}
