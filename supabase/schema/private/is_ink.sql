-- Refuses a signature that isn't an image in the row itself. An image that lies elsewhere could be replaced after somebody has signed.
create or replace function private.is_ink(image text) returns boolean language plpgsql parallel safe as $$
begin
  return private.check(starts_with(image, 'data:image/') is not false, 'A signature has to be drawn.');
end $$;
