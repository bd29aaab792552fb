-- The columns that all tables of requests have. Each of these tables is made with `like private.request`. Only `private.request_stamp` writes
-- `status`: it follows from the times.
create table private.request (
  id uuid not null default gen_random_uuid() primary key,
  status text not null default 'requested' check (status in ('requested', 'approved', 'declined', 'fulfilled', 'revoked')),
  requested_by uuid not null,
  raised_by uuid,
  requested_at timestamptz not null default now(),
  approved_at timestamptz,
  approved_by uuid,
  declined_at timestamptz,
  declined_by uuid,
  decline_reason text,
  revoked_at timestamptz,
  revoked_by uuid,
  revoke_reason text,
  updated_at timestamptz not null default now()
);
