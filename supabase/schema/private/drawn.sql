create or replace function private.drawn(image text) returns text language plpgsql immutable strict as $$
begin
  return md5(coalesce(private.points(image), convert_to(image, 'UTF8')));
end $$;
