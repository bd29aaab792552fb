-- The hosted service also keeps how each login signs in, and cannot read a login whose unused tokens are null.
do $$ begin
  if to_regclass('auth.identities') is not null then
    execute $hosted$
      insert into auth.identities (provider_id, user_id, identity_data, provider, last_sign_in_at, created_at, updated_at)
      select id::text, id, jsonb_build_object('sub', id, 'email', email, 'email_verified', true), 'email', now(), now(), now() from profiles
      where distributor_id in (seed.id(1), seed.id(2)) $hosted$;
    execute $hosted$
      update auth.users set confirmation_token = '', recovery_token = '', email_change = '', email_change_token_new = ''
      where id in (select id from profiles where distributor_id in (seed.id(1), seed.id(2))) $hosted$;
  end if;
end $$;

drop schema seed cascade;
analyze;
