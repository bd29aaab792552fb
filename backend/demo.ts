// The logins of the demonstration distributor all get the same password. It is made on first start, and kept in the data folder beside the keys.
import { randomInt } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import type pg from 'pg'
import { hashPassword, isPassword } from './auth/passwords.ts'
import { writeWhole } from './keys.ts'
import { seed } from './migrate.ts'

/** Letters and digits without those that look alike, such as 1 and l. */
const passwordLetters = '23456789abcdefghjkmnpqrstuvwxyz'
const fourLetters = () => Array.from({ length: 4 }, () => passwordLetters[randomInt(passwordLetters.length)]).join('')

/** Fills an empty database with the demonstration distributor; everybody in it signs in with the password in `file`. */
export async function fillDemonstration(pool: pg.Pool, file: string): Promise<void> {
  const {
    rows: [state],
  } = await pool.query('select not exists (select from distributors) as empty')
  if (state.empty) {
    console.log('Filling in the demonstration distributor …')
    // An existing password is kept, because another database that was made for the same data folder may use it.
    if (!existsSync(file)) writeWhole(file, `${fourLetters()}-${fourLetters()}\n`)
    await seed(pool, step => console.log(`  ${step}`))
  }
  // The first start may have ended before the people had their password, so every start looks for people without one. Only people of the
  // demonstration have an `instance_id`: other logins without a password wait for somebody to choose one.
  const lacksPassword = 'encrypted_password is null and instance_id is not null'
  const {
    rows: [left],
  } = await pool.query(`select exists (select from auth.users where ${lacksPassword}) as some`)
  if (left.some && existsSync(file)) {
    await pool.query(`update auth.users set encrypted_password = $1 where ${lacksPassword}`, [
      await hashPassword(readFileSync(file, 'utf8').trim()),
    ])
  }
}

/** Who can sign in to the demonstration, as lines for the console; none where there is no demonstration. */
export async function demonstrationLogins(pool: pg.Pool, file: string): Promise<string[]> {
  if (!existsSync(file)) return []
  const password = readFileSync(file, 'utf8').trim()
  // All people of the demonstration got the same hash. Somebody who has chosen a password of their own has another one.
  const { rows } = await pool.query<{ email: string; name: string; role: string; hash: string }>(`
    with shared as (select encrypted_password as hash from auth.users group by 1 having count(*) > 1 order by count(*) desc limit 1)
    select p.email, p.name, p.role, hash from shared join auth.users u on u.encrypted_password = hash join public.profiles p on p.id = u.id
    where p.email like '%@marsh.example' or p.email in ('bea@example.com', 'pat@example.com')
    order by array_position(array['distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver', 'manager', 'parts'], p.role), p.email`)
  if (!(await isPassword(password, rows[0]?.hash))) return []
  return [
    ...rows.map(({ email, name, role }) => `  ${email.padEnd(24)} ${name}, ${role.replaceAll('_', ' ')}`),
    `  password for all of them: ${password}`,
  ]
}
