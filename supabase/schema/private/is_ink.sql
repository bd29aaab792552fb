-- Ink is in the row: an image that lies elsewhere could be exchanged for another afterwards.
create or replace function private.is_ink(image text) returns boolean language plpgsql parallel safe as $$
begin
  return private.check(starts_with(image, 'data:image/') is not false, 'A signature has to be drawn.');
end $$;
