-- The points of a signature, unpacked from the PNG that the application's own pad makes. Signatures are compared by their points (`private.drawn`),
-- because the same drawing can be packed into different files. The pad packs them with DEFLATE's fixed codes, and shortens only runs of the same
-- byte. Null for an image that was made in any other way.
create or replace function private.points(image text) returns bytea language plpgsql immutable strict as $$
declare
  file constant bytea := case when image ~ '^data:image/png;base64,([A-Za-z0-9+/]{4})+([A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$'
    then decode(substr(image, 23), 'base64') else '' end;
  -- How the pad's files begin: with the size of the image, its shades, and the length of its packed points.
  head constant bytea := '\x89504e470d0a1a0a0000000d49484452000004100000012c0203000000078ba8120000000c504c5445111111111111111111111111966102760000000474524e530055aaffa00e312f' || int4send(length(file) - 97);
  repeats constant integer[] := '{3,4,5,6,7,8,9,10,11,13,15,17,19,23,27,31,35,43,51,59,67,83,99,115,131,163,195,227,258}';
  points bytea := '';
  byte text;
  code integer;
  times integer;
  more integer;
  -- The place in the file that is read next, in bits.
  at integer := 83 * 8 + 3;
begin
  if length(file) < 120 or substr(file, 1, 77) <> head or get_byte(file, 83) & 7 <> 3 then return null; end if;
  while at < (length(file) - 20) * 8 and length(points) <= 261 * 300 loop
    code := get_bit(file, at) * 64 + get_bit(file, at + 1) * 32 + get_bit(file, at + 2) * 16 + get_bit(file, at + 3) * 8
      + get_bit(file, at + 4) * 4 + get_bit(file, at + 5) * 2 + get_bit(file, at + 6);
    at := at + 7;
    exit when code = 0;
    if code >= 24 then
      code := code * 2 + get_bit(file, at);
      at := at + 1;
      if code not between 192 and 197 then
        if code > 197 then
          code := code * 2 + get_bit(file, at) - 208;
          at := at + 1;
        end if;
        byte := lpad(to_hex(code - 48), 2, '0');
        points := points || decode(byte, 'hex');
        continue;
      end if;
      code := code - 168;
    end if;
    times := repeats[code];
    more := case when code between 9 and 28 then (code - 5) / 4 else 0 end;
    for bit in 0 .. more - 1 loop times := times + (get_bit(file, at + bit) << bit); end loop;
    at := at + more + 5;
    -- The pad repeats only the byte before. If anything further back is repeated, something else has made the image.
    if byte is null or get_bit(file, at - 5) + get_bit(file, at - 4) + get_bit(file, at - 3) + get_bit(file, at - 2) + get_bit(file, at - 1) > 0 then
      return null;
    end if;
    points := points || decode(repeat(byte, times), 'hex');
  end loop;
  return case when code = 0 and (at + 7) / 8 + 20 = length(file) and length(points) = 261 * 300
    and not exists (select from generate_series(0, 299) line where get_byte(points, line * 261) <> 0) then points end;
end $$;
