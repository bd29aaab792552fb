// The database as all migrations together leave it, to be read and compared: a file for each table, view and function.
import type pg from 'pg'
import { migrate } from './migrate.ts'

/**
 * Records every statement that makes or changes something in the database, with the comment above it. If a function has run the statement, that
 * statement is recorded, and not the call of the function.
 */
const recordStatements = `
  create schema written;
  create table written.statements (place integer generated always as identity, class oid, id oid, name text, text text);
  create function written.keep() returns event_trigger language plpgsql as $$
  declare
    stack text;
    -- What the migration has above this statement. Here that is in another file, so a comment that refers to it gets its name.
    above constant text := (select regexp_replace(name, '^(.* on )?(public\\.)?', '') from written.statements order by place desc limit 1);
  begin
    get diagnostics stack = pg_context;
    insert into written.statements (class, id, name, text)
    select classid, objid, split_part(object_identity, '(', 1), regexp_replace(
      coalesce(substring(stack from '\\nSQL statement "(.*?)"\\nPL/pgSQL'), current_query()),
      '^(\\s*-- )The same (?=of|for|by)', format('\\1As \`%s\`, ', above))
    from pg_event_trigger_ddl_commands() where objid is not null;
  end $$;
  create event trigger written on ddl_command_end execute function written.keep();`

/**
 * SQL for the name of the file for a table, view or function: in a folder for the schema `private`, in none for `public`, and null for any other
 * schema.
 */
const fileSql = (space: string, name: string) =>
  `case ${space} when 'public'::regnamespace then '' when 'private'::regnamespace then 'private/' end || ${name} || '.sql'`

/** Reads tables and types. Each column, and each constraint on several columns, is read by itself: later migrations may have added it. */
const tablesSql = `
  select ${fileSql('relnamespace', 'relname')} as file, c.oid::regclass::text as name, relkind = 'r' as is_table, (
      select json_agg(text order by place) from written.statements where id in (c.oid, c.reltype)) as texts, (
      select json_agg(concat_ws(' ', quote_ident(attname), format_type(atttypid, atttypmod), case when attnotnull then 'not null' end,
        case when attidentity <> '' then 'generated always as identity' when attgenerated <> '' then format('generated always as (%s) stored', value)
             else 'default ' || value end, rules) order by attnum)
      from pg_attribute
      left join lateral (select pg_get_expr(adbin, adrelid, true) as value from pg_attrdef where adrelid = attrelid and adnum = attnum) d on true
      left join lateral (
        select string_agg(regexp_replace(pg_get_constraintdef(oid, true), '^(FOREIGN KEY (?=.)|(PRIMARY KEY|UNIQUE) )\\(\\w+\\) ?', '\\2'), ' ' order by conname) as rules
        from pg_constraint where conrelid = attrelid and conkey = array[attnum] and contype not in ('n', 't') and conname <> 'figures') r on true
      where attrelid = c.oid and attnum > 0 and not attisdropped) as columns, (
      select coalesce(json_agg(pg_get_constraintdef(oid, true) order by contype = 'f', contype = 'c', conname), '[]')
      from pg_constraint where conrelid = c.oid and array_length(conkey, 1) > 1 and conname <> 'figures') as rules,
    exists (select from pg_constraint where conrelid = c.oid and conname = 'figures') as is_guarded
  from pg_class c where relkind in ('r', 'c') and ${fileSql('relnamespace', 'relname')} is not null`

/**
 * Reads functions, views, row rules, indexes and triggers. A migration that changes one of these writes all of it anew. Row rules, indexes and
 * triggers are put below their table, triggers in the order in which they fire.
 */
const thingsSql = `
  with statement as materialized (
    -- If something was dropped and made anew, its earlier statements count, too.
    select *, (pg_identify_object(class, id, 0)).identity is null as is_gone from written.statements
  ), thing as (
    select 'pg_proc'::regclass as class, oid as id, ${fileSql('pronamespace', 'proname')} as file, 0 as part, '' as turn, null as calls from pg_proc
    union all select 'pg_class', oid, ${fileSql('relnamespace', 'relname')}, 0, '', null from pg_class where relkind = 'v'
    union all select 'pg_class', indexrelid, ${fileSql('relnamespace', 'relname')}, 2, '', null from pg_index join pg_class c on c.oid = indrelid
    where not exists (select from pg_constraint where conindid = indexrelid)
    union all select 'pg_policy', p.oid, ${fileSql('relnamespace', 'relname')}, 1, '', null from pg_policy p join pg_class c on c.oid = polrelid
    -- Before the statement, before each row, after each row, after the statement, at the end.
    union all select 'pg_trigger', t.oid, ${fileSql('relnamespace', 'relname')}, 3,
      concat(tgdeferrable, case tgtype & 3 when 2 then 0 when 3 then 1 when 1 then 2 else 3 end, tgname), ${fileSql('pronamespace', 'proname')}
    from pg_trigger t join pg_class c on c.oid = tgrelid join pg_proc p on p.oid = tgfoid where not tgisinternal
  )
  select file, json_agg(json_build_object('texts', texts, 'calls', calls) order by turn collate "C", since) as things
  from thing t
  cross join lateral (select name from statement where class = t.class and id = t.id limit 1) n
  cross join lateral (
    select json_agg(text order by place) as texts, min(place) as since from statement s
    where class = t.class and (id = t.id or is_gone and s.name = n.name)) s
  where file is not null
  group by file, part order by part`

/** What people who are signed in may do with a table, a view or a function, if that differs from what they usually may. */
const rightsSql = `
  select file, string_agg(may, ', ' order by may) as may
  from (
    select file, usual, lower(privilege_type) || coalesce(' (' || string_agg(part, ', ' order by part) || ')', '') as may
    from (
      select ${fileSql('relnamespace', 'relname')} as file, null as part, relacl as acl,
             case relnamespace when 'public'::regnamespace then 'delete, insert, select, update' end as usual
      from pg_class where relkind in ('r', 'v')
      union all select ${fileSql('relnamespace', 'relname')}, attname, attacl, null from pg_attribute join pg_class c on c.oid = attrelid
      where attacl is not null
      union all select ${fileSql('pronamespace', 'proname')}, null, proacl, 'execute' from pg_proc) t
    left join lateral (select privilege_type from aclexplode(acl) where grantee = 'authenticated'::regrole) a on true
    group by file, usual, privilege_type) r
  where file is not null
  group by file having string_agg(may, ', ' order by may) is distinct from max(usual)`

/**
 * The SQL that made a table, a function or the like the last time, and changed it since, with the comment above it. If that comment is missing, or
 * begins with "As before", the comments of earlier statements come first.
 */
function asWritten(texts: string[]): { note: string; text: string } {
  /** Each statement, split into the comment above it and the SQL. */
  const all = texts.map(text => /((?:^--.*\n)*)^ *(\w[^]*)/m.exec(text)!)
  const lastCreated = all.findLastIndex(([, , text]) => text!.startsWith('create'))
  const lastCommented = all.findLastIndex(([, note]) => note && !note.startsWith('-- As before'))
  const text = all.slice(lastCreated).map(([, , text]) => `${text!.trim()};\n`)
  return {
    note: all
      .slice(Math.max(lastCommented, 0))
      .map(([, note]) =>
        note!.replace(/^-- As before[^\w`]+(?:and )?([\w`]?)/, (_, first) => first && `-- ${first.toUpperCase()}`),
      )
      .join(''),
    // People copy this text into a new migration and change it, so it has to replace what the database has.
    text: text.join('').replace(/^create (?=function|procedure|view)/, 'create or replace '),
  }
}

/** Writes the SQL of a column or a constraint as people do, because Postgres has a wording of its own. */
const inPlainSql = (rule: string) =>
  rule
    .replace(/'(?:''|[^'])*'|[A-Z]{2,}/g, word => (word.startsWith("'") ? word : word.toLowerCase()))
    .replace(/(?<='|\d)::(?:text|numeric|integer|date|jsonb|interval)\b(?:\[\])?/g, '')
    .replace(/= any \(array\[(.*?)\]\)/g, 'in ($1)')
    .replace(/(?<=references \S+)\(id\)/g, '')
    .replace(/timestamp with time zone/g, 'timestamptz')
    .replace(/\s+/g, ' ')

/**
 * The comment that the migrations have above a column or a constraint of a table; empty if there is none. `line`: the column or constraint. `texts`:
 * the statements that made and changed the table.
 */
function commentOn(line: string, texts: string[]): string {
  /** What the SQL of `line` begins with in a migration: the column's name, or the whole constraint. */
  const start = /^\w+ (?!\()/.exec(line)?.[0] ?? line
  /** A comment in a statement, with the column or constraint below it. */
  const noted = /((?:^ *--.*\n)+)^ *(?:alter table \S+ )?(?:add (?:column )?)?(.*)/gm
  const note = texts.flatMap(text => [...text.matchAll(noted)]).findLast(([, , under]) => under!.startsWith(start))
  return note?.[1]!.replace(/^ */gm, '  ').replace(/ +$/, '') ?? ''
}

/** A table or a type. */
interface Table {
  name: string
  is_table: boolean
  /** The statements that have made and changed the table. */
  texts: string[]
  /** The columns, each as a line of SQL. */
  columns: string[]
  /** The constraints on several columns. */
  rules: string[]
  /** Whether `private.guard_figures` was called for the table. */
  is_guarded: boolean
}

function tableText({ name, is_table, texts, columns, rules, is_guarded }: Table): string {
  const lines = [...columns, ...rules].map(inPlainSql).map(line => `${commentOn(line, texts)}  ${line}`)
  /** The last statement that has turned row rules on or off for the table. */
  const rowSecurity = texts
    .filter(text => /row level security\s*$/.test(text))
    .map(text => asWritten([text]))
    .at(-1)
  return [
    `${asWritten(texts.slice(0, 1)).note}create ${is_table ? 'table' : 'type'} ${name}${is_table ? '' : ' as'} (\n${lines.join(',\n')}\n);\n`,
    is_guarded ? `call private.guard_figures('${name}');\n` : '',
    rowSecurity ? `${rowSecurity.note && '\n'}${rowSecurity.note}${rowSecurity.text}` : '',
  ].join('')
}

/** Brings an empty database up to date, and answers the text of each file of `supabase/schema/` by the file's name. */
export async function schemaOf(pool: pg.Pool): Promise<Map<string, string>> {
  await pool.query(recordStatements)
  await migrate(pool)
  /** The text of each file of `supabase/schema/`, by the file's name. */
  const files = new Map<string, string>()
  /** Runs a query. What `write` makes of a row is added to the file that the row names. */
  const read = async <Row extends { file: string }>(query: string, write: (row: Row) => string) => {
    for (const row of (await pool.query<Row>(query)).rows) {
      const before = files.get(row.file)
      files.set(row.file, `${before ? `${before}\n` : ''}${write(row)}`)
    }
  }
  await read<Table & { file: string }>(tablesSql, tableText)
  /** `texts`: the statements that made a function, a trigger or the like. `calls`: the file of the function that a trigger calls. */
  await read<{ file: string; things: { texts: string[]; calls: string | null }[] }>(thingsSql, ({ things }) => {
    let paragraph = ''
    for (const { texts, calls } of things) {
      const { note, text } = asWritten(texts)
      // A trigger without a comment gets the one of its function.
      const [functionComment = ''] = /^(?:--.*\n)+/.exec((calls && files.get(calls)) || '') ?? []
      const comment = note || (paragraph.includes(functionComment) ? '' : functionComment)
      paragraph += `${paragraph && comment && '\n'}${comment}${text}`
    }
    return paragraph
  })
  await read<{ file: string; may: string | null }>(
    rightsSql,
    ({ may }) => `-- Who is signed in may: ${may ?? 'nothing'}\n`,
  )
  await pool.query('drop schema written cascade')
  return files
}
