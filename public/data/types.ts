// The client and its rows, as the database has them.
import type { SupabaseClient } from '@supabase/supabase-js'
import type { Database } from './database.ts'

export type Client = SupabaseClient<Database>

type Public = Database['public']
export type Row<Name extends keyof (Public['Tables'] & Public['Views'])> = (Public['Tables'] &
  Public['Views'])[Name]['Row']
export type Insert<Name extends keyof Public['Tables']> = Public['Tables'][Name]['Insert']

/** What a function takes as JSON, whose type says nothing of what is in it. */
export const asJson = (value: unknown) => value as never
