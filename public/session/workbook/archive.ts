// Unpacks zip archives, which workbooks are, and checks every entry. The spreadsheet library would read whatever a damaged file still has, and with
// some files it never ends.

/** How many bytes an archive may have once it is unpacked. Even a small file can unpack to any size. */
const maxUnpackedBytes = 200e6

const damagedError = () => new Error('This archive is damaged.')

const crcTable = Uint32Array.from({ length: 256 }, (_, n) => {
  for (let bit = 0; bit < 8; bit++) n = n & 1 ? 0xedb88320 ^ (n >>> 1) : n >>> 1
  return n
})

export function crc32(bytes: Uint8Array): number {
  let crc = -1
  for (const byte of bytes) crc = crcTable[(crc ^ byte) & 255]! ^ (crc >>> 8)
  return ~crc >>> 0
}

/** Unpacks one file of a zip archive. `size`: how many bytes it has to have once it is unpacked. */
async function inflate(packed: Uint8Array<ArrayBuffer>, size: number): Promise<Uint8Array> {
  const whole = new Uint8Array(size)
  const reader = new Blob([packed]).stream().pipeThrough(new DecompressionStream('deflate-raw')).getReader()
  let length = 0
  for (let { done, value } = await reader.read(); !done; { done, value } = await reader.read()) {
    // If the entry is longer than the archive says, the rest doesn't fit into `whole`, and `set` throws.
    whole.set(value!, length)
    length += value!.length
  }
  if (length !== size) throw damagedError()
  return whole
}

/** Unpacks the files of a zip archive whose names match `wanted`. Answers them by name, and throws unless every one of them is whole. */
export async function unpack(archive: ArrayBuffer, wanted: RegExp): Promise<Map<string, Uint8Array>> {
  const view = new DataView(archive)
  /** The number that begins at this byte, two bytes long or four. */
  const two = (at: number) => view.getUint16(at, true)
  const four = (at: number) => view.getUint32(at, true)
  // The end of the archive's directory is searched from the end of the file, because only a comment may stand behind it.
  let end = archive.byteLength - 22
  while (end >= 0 && four(end) !== 0x06054b50) end -= 1
  if (end < 0) throw damagedError()
  const entries = new Map<string, Uint8Array>()
  /** How many bytes the entries so far have, unpacked. */
  let total = 0
  for (let entriesLeft = two(end + 10), at = four(end + 16); entriesLeft > 0; entriesLeft--) {
    if (four(at) !== 0x02014b50) throw damagedError()
    /** `method`: how the entry is packed; 0 if it is not. `crc`: its checksum. `start`: where it begins in the archive. */
    const [method, crc, packedSize, size, nameLength, start] = [
      two(at + 10),
      four(at + 16),
      four(at + 20),
      four(at + 24),
      two(at + 28),
      four(at + 42),
    ]
    const name = new TextDecoder().decode(new Uint8Array(archive, at + 46, nameLength))
    at += 46 + nameLength + two(at + 30) + two(at + 32)
    if (!wanted.test(name)) continue
    total += size
    if (total > maxUnpackedBytes) throw new Error('This archive holds too much.')
    const packed = new Uint8Array(archive, start + 30 + two(start + 26) + two(start + 28), packedSize)
    const content = method === 0 ? packed : await inflate(packed, size)
    if (crc32(content) !== crc) throw damagedError()
    entries.set(name, content)
  }
  return entries
}
