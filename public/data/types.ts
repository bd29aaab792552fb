// Types of the backend's client, and of the rows in its tables and views.
import type { SupabaseClient } from '@supabase/supabase-js'
import type { Database, Json } from './database.ts'

export type Client = SupabaseClient<Database>

type Public = Database['public']
/** A row of a table or a view, as it is read. */
export type Row<Name extends keyof (Public['Tables'] & Public['Views'])> = (Public['Tables'] &
  Public['Views'])[Name]['Row']
export type Tables = Public['Tables']
/** A row as it is written. Columns that the database fills in by itself may be missing. */
export type Insert<Name extends keyof Tables> = Tables[Name]['Insert']

/** Casts a value to the type that JSON arguments of the database's functions have. */
export const asJson = (value: unknown): Json => value as Json
