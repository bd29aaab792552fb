-- Which of the values that a request would replace have changed since somebody has read them, with what they were then: "advisor $2.00". Null if none
-- has. `read`: the request with the values as they were read; `stands`: with the present ones.
create or replace function private.set_since(read rn_spiff_changes, stands rn_spiff_changes) returns text language plpgsql stable as $$
begin
  return private.joined(' · ',
    private.figure_kept('advisor', stands.new_advisor, stands.old_advisor, read.old_advisor),
    private.figure_kept('tech', stands.new_tech, stands.old_tech, read.old_tech),
    private.figure_kept('alt', stands.new_alt, stands.old_alt, read.old_alt));
end $$;
create or replace function private.set_since(read rn_token_changes, stands rn_token_changes) returns text language plpgsql stable as $$
begin
  return btrim(private.figure_kept('', stands.new_value, stands.old_value, read.old_value));
end $$;
create or replace function private.set_since(read rn_term_changes, stands rn_term_changes) returns text language plpgsql stable as $$
begin
  return case when coalesce(stands.old_terms, '') not in (coalesce(read.old_terms, ''), stands.new_terms)
    then coalesce(private.joined('', read.old_terms), '(none)') end;
end $$;
