-- A hash of a signature: of its points or, if the application's own pad hasn't made the image, of the whole image.
create or replace function private.drawn(image text) returns text language plpgsql immutable strict as $$
begin
  return md5(coalesce(private.points(image), convert_to(image, 'UTF8')));
end $$;
