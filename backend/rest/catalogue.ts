// What requests can ask for: the tables, views, columns, keys and functions of the schema `public`, as the database has them.
import type pg from 'pg'

/** A table or a view. */
export interface Relation {
  name: string
  /** The columns by name, each with the SQL of its default; null if it has none. */
  columns: Map<string, string | null>
  /** The columns of the primary key. */
  key: string[]
}

/** A foreign key: `columns` of `from` point to `targets` of `to`. */
export interface Link {
  name: string
  from: string
  to: string
  columns: string[]
  /** The columns of `to` that the foreign key points to. */
  targets: string[]
}

/** A function of the database. */
export interface Routine {
  name: string
  /** The arguments. One that is not `needed` has a default. */
  takes: { name: string; type: string; needed: boolean }[]
  /** Whether the function only reads. */
  reads: boolean
  /** What the function answers: nothing, one value, or rows with these columns. */
  answers: 'nothing' | 'value' | string[]
}

/** All that requests may ask for. Tables, views and functions are listed by name; several functions may have the same name. */
export interface Catalogue {
  /** The value of `newestId` when this catalogue was read. */
  mark: string
  relations: Map<string, Relation>
  links: Link[]
  routines: Map<string, Routine[]>
}

/** The highest id of a function, a constraint or a default. One counter numbers all three, so a new one of any kind changes it. */
export const newestId = `greatest((select max(oid) from pg_proc), (select max(oid) from pg_constraint), (select max(oid) from pg_attrdef))`

/** Reads all tables and views, each as a `Relation`. */
const relationsSql = `
  select c.relname as name,
    (select json_agg(json_build_array(a.attname, case when a.attgenerated = '' then pg_get_expr(d.adbin, d.adrelid) end) order by a.attnum)
      from pg_attribute a left join pg_attrdef d on d.adrelid = a.attrelid and d.adnum = a.attnum
      where a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped) as columns,
    array(select a.attname::text from pg_constraint k join pg_attribute a on a.attrelid = k.conrelid and a.attnum = any (k.conkey)
      where k.conrelid = c.oid and k.contype = 'p' order by array_position(k.conkey, a.attnum)) as key
  from pg_class c
  where c.relnamespace = 'public'::regnamespace and c.relkind in ('r', 'p', 'v', 'm')`

/** Reads all foreign keys, each as a `Link`. */
const linksSql = `
  select k.conname as name, f.relname as from, t.relname as to,
    array(select attname::text from unnest(k.conkey) with ordinality as n (num, i)
      join pg_attribute on attrelid = k.conrelid and attnum = num order by i) as columns,
    array(select attname::text from unnest(k.confkey) with ordinality as n (num, i)
      join pg_attribute on attrelid = k.confrelid and attnum = num order by i) as targets
  from pg_constraint k join pg_class f on f.oid = k.conrelid join pg_class t on t.oid = k.confrelid
  where k.contype = 'f' and k.conparentid = 0
    and f.relnamespace = 'public'::regnamespace and t.relnamespace = 'public'::regnamespace`

/** Reads all functions that requests may call, each as a `Routine`. */
const routinesSql = `
  select p.proname as name, coalesce(input.list, '[]') as takes, p.provolatile <> 'v' as reads,
    case when p.prorettype = 'void'::regtype then to_json('nothing'::text)
      when not p.proretset then to_json('value'::text)
      else coalesce(output.list, (select json_agg(attname order by attnum) from pg_attribute
        where attrelid = t.typrelid and attnum > 0 and not attisdropped)) end as answers
  from pg_proc p
  join pg_type t on t.oid = p.prorettype
  cross join lateral (
    select json_agg(json_build_object('name', name, 'type', type, 'needed', place <= p.pronargs - p.pronargdefaults) order by place) as list
    from (select name, format_type(type, null) as type, row_number() over (order by i) as place
      from unnest(p.proargnames, coalesce(p.proallargtypes, p.proargtypes::oid[]), p.proargmodes) with ordinality as a (name, type, mode, i)
      where coalesce(mode, 'i') in ('i', 'b')) a) input
  cross join lateral (
    select json_agg(name order by i) as list from unnest(p.proargnames, p.proargmodes) with ordinality as a (name, mode, i)
    where mode in ('o', 'b', 't')) output
  where p.pronamespace = 'public'::regnamespace and p.prokind = 'f' and p.provariadic = 0
    and p.prorettype not in ('trigger'::regtype, 'event_trigger'::regtype)
    -- Requests name the arguments, so they need names. A function that returns a set has to return rows.
    and (p.pronargs = 0 or p.proargnames is not null)
    and (not p.proretset or t.typrelid <> 0 or output.list is not null)`

export async function readCatalogue(pool: pg.Pool): Promise<Catalogue> {
  const {
    rows: [row],
  } = await pool.query(`select ${newestId}::text as mark,
    (select coalesce(json_agg(r), '[]') from (${relationsSql}) r) as relations,
    (select coalesce(json_agg(l), '[]') from (${linksSql}) l) as links,
    (select coalesce(json_agg(f), '[]') from (${routinesSql}) f) as routines`)
  /**
   * `mark`: the value of `newestId`, which tells later whether this list is out of date. In `relations`, each column comes with its default, and
   * `key` has the columns of the primary key.
   */
  const found = row as {
    mark: string
    links: Link[]
    routines: Routine[]
    relations: { name: string; columns: [string, string | null][]; key: string[] }[]
  }
  const byName = new Map<string, Routine[]>()
  for (const routine of found.routines) byName.set(routine.name, [...(byName.get(routine.name) ?? []), routine])
  return {
    mark: found.mark,
    links: found.links,
    routines: byName,
    relations: new Map(
      found.relations.map(({ name, columns, key }) => [name, { name, key, columns: new Map(columns) }]),
    ),
  }
}
