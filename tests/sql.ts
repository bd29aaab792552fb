// Prints functions, views and triggers as all migrations together leave them: `npm run sql -- rn_sign`.
import { basename } from 'node:path'
import { migrations } from '../backend/migrate.ts'
import { freshEngine } from './backend/kit.ts'

const engine = await freshEngine()
/**
 * A view without options still prints, because format() turns the null from the concatenation into
 * an empty string. Aggregates are left out because pg_get_functiondef raises an error on them.
 * `rights` lists only direct grants to authenticated, and is null when there are none or when the
 * acl itself is null.
 */
const { rows: all } = await engine.pool.query<{ space: string; name: string; rights: string | null; text: string }>(`
  with ours as (select oid as space, nspname from pg_namespace where nspname in ('public', 'private', 'auth')),
  made as (
    select space, proname as name, proacl as acl, pg_get_functiondef(oid) as text from pg_proc join ours on space = pronamespace where prokind <> 'a'
    union all
    select space, relname, relacl, format(e'create or replace view %s%s as\\n%s', oid::regclass, ' with (' || array_to_string(reloptions, ', ') || ')',
      rtrim(pg_get_viewdef(oid, true), ';')) from pg_class join ours on space = relnamespace where relkind = 'v'
    union all
    select space, tgname, null, pg_get_triggerdef(t.oid, true) from pg_trigger t join pg_class c on c.oid = tgrelid join ours on space = relnamespace
    where not tgisinternal)
  select nspname as space, name, text, (
    select string_agg(lower(privilege_type), ', ') from aclexplode(acl) where grantee = 'authenticated'::regrole) as rights
  from made join ours using (space)`)
await engine.close()

/** The file that wrote it last, and what is said there above it. Where that is nothing, or "As before", earlier files have said more. */
function source(name: string): string {
  // Captures the unbroken run of `--` lines directly above the create. A blank line between them
  // leaves the capture empty, not undefined.
  const made = new RegExp(`((?:^--.*\\n)*)^create (?:or replace )?\\w+ (?:\\w+\\.)?${name}\\b`, 'gm')
  const found = migrations().flatMap(({ file, text }) =>
    [...text.matchAll(made)].map(([, said]) => [basename(file), said!] as const),
  )
  // With "-- Signs.", "" and "-- As before, but" in turn, this finds index 0 and all three are
  // printed. At -1 only the last definition is.
  const whole = found.findLastIndex(([, said]) => said && !said.startsWith('-- As before'))
  const told = whole < 0 ? found.slice(-1) : found.slice(whole)
  return told.map(([file, said]) => `-- ${file}\n${said}`).join('') || '-- made by another function\n'
}

/**
 * The last two pieces are shorter: "sign" gives sig, ign, gn and n.
 */
const pieces = (name: string) => new Set(Array.from(name, (_, i) => name.slice(i, i + 3)))
function likeness(one: string, other: string): number {
  const [a, b] = [pieces(one), pieces(other)]
  // Shared pieces over all distinct ones: "sign" and "signs" share 2 of 7.
  return [...a].filter(piece => b.has(piece)).length / new Set([...a, ...b]).size
}

for (const asked of process.argv.slice(2)) {
  const wanted = asked.toLowerCase().replace(/\(.*/, '')
  // Overloads, or one name in several schemas, give several rows, and each is printed.
  const found = all.filter(({ space, name }) => [name, `${space}.${name}`].includes(wanted))
  for (const { name, rights, text } of found)
    console.log(`${source(name)}${rights ? `-- Who is signed in may: ${rights}\n` : ''}${text.trim()};\n`)
  if (found.length) continue
  const bare = wanted.replace(/^.*\./, '')
  const near = [...new Set(all.map(({ name }) => name))].sort((a, b) => likeness(b, bare) - likeness(a, bare))
  console.error(`There is no function, view or trigger "${asked}". Near it: ${near.slice(0, 8).join(', ')}.`)
  // Setting the code instead of exiting lets the remaining names still be looked up.
  process.exitCode = 1
}
