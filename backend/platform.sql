-- What the hosted service brings by itself, as far as the migrations, the seed and this stand-in rely on it.
-- Run once on an empty database, before the migrations.

create schema extensions;
create schema auth;
create schema supabase_migrations;
create table supabase_migrations.schema_migrations (version text primary key, name text, mark text);

grant usage on schema public, extensions to anon, authenticated, service_role;
-- As in projects made since May 2026, nobody gets access to new tables by default. What is left of `all` bypasses row rules: `truncate`, for one.
alter default privileges in schema public grant all on tables to anon, authenticated, service_role;
alter default privileges in schema public grant all on sequences to anon, authenticated, service_role;
alter default privileges in schema public revoke select, insert, update, delete on tables from anon, authenticated, service_role;
alter default privileges in schema public revoke usage, select on sequences from anon, authenticated, service_role;

create table auth.users (
  id uuid primary key default gen_random_uuid(),
  instance_id uuid,
  aud text default 'authenticated',
  role text default 'authenticated',
  email text,
  encrypted_password text,
  email_confirmed_at timestamptz,
  last_sign_in_at timestamptz,
  raw_app_meta_data jsonb not null default '{"provider": "email", "providers": ["email"]}',
  raw_user_meta_data jsonb not null default '{}',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index users_email on auth.users (lower(email));

-- A refresh token names its session and its count; the token itself is stored nowhere.
create table auth.sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  refresh_token_counter integer not null default 0,
  created_at timestamptz not null default now(),
  renewed_at timestamptz not null default now()
);
create index sessions_user on auth.sessions (user_id);

create table auth.one_time_tokens (
  token_hash text primary key,
  user_id uuid not null references auth.users on delete cascade,
  token_type text not null,
  created_at timestamptz not null default now()
);
create index one_time_tokens_user on auth.one_time_tokens (user_id);

grant usage on schema auth to anon, authenticated, service_role;

create function auth.jwt() returns jsonb language sql stable as $$
  select coalesce(nullif(current_setting('request.jwt.claims', true), ''), '{}')::jsonb $$;
create function auth.uid() returns uuid language sql stable as $$
  select nullif(coalesce(nullif(current_setting('request.jwt.claims', true), ''), '{}')::jsonb ->> 'sub', '')::uuid $$;
create function auth.role() returns text language sql stable as $$
  select coalesce(nullif(current_setting('request.jwt.claims', true), ''), '{}')::jsonb ->> 'role' $$;
