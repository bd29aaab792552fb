// Types of the backend's client, and of the rows in its tables and views.
import type { SupabaseClient } from '@supabase/supabase-js'
import type { Database, Json } from './database.ts'

export type Client = SupabaseClient<Database>

type Public = Database['public']
export type Row<Name extends keyof (Public['Tables'] & Public['Views'])> = (Public['Tables'] &
  Public['Views'])[Name]['Row']
export type Tables = Public['Tables']
export type Insert<Name extends keyof Tables> = Tables[Name]['Insert']

/** Casts a value to the type that JSON arguments of the database's functions have. */
export const asJson = (value: unknown): Json => value as Json
