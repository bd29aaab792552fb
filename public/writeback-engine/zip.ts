// Reads and writes ZIP archives, such as workbooks. Entries that aren't replaced are copied as they were packed, so a workbook keeps them unchanged.
import { crc32 } from '../session/index.ts'

/** A file in the archive. */
interface Entry {
  name: string
  /** The entry's name, byte for byte: not every program writes names in UTF-8. */
  nameBytes: Uint8Array
  /** Bits that tell how the entry is written: `descriptorFlag`, for instance. */
  flags: number
  /** How the file is packed: `deflateMethod`, or 0 if it is not. */
  method: number
  /** When the file was changed: the time and the day, as archives write them. */
  mtime: number
  mdate: number
  /** A checksum of the file's content. */
  crc: number
  /** The file's size in bytes: packed, and unpacked. */
  csize: number
  usize: number
  /** The file's rights and attributes, as its system keeps them. */
  extAttr: number
  /** Where the entry's packed bytes begin in the archive. */
  dataOff: number
}

export interface Archive {
  /** All bytes of the archive. */
  u8: Uint8Array<ArrayBuffer>
  entries: Entry[]
}

/** New texts for files in an archive, by the files' names; null takes a file out. */
export type Replaced = Map<string, string | null>

/** The numbers that mark the end of the archive's directory, an entry of the directory, and the header before an entry's bytes. */
const SIG_EOCD = 0x06054b50
const SIG_CEN = 0x02014b50
const SIG_LOC = 0x04034b50

/** Marks entries whose size is only told after their bytes. In entries that are written here, the size stands before the bytes. */
const descriptorFlag = 8
/** The usual way to pack. The only other one that is read is 0: not packed. */
const deflateMethod = 8

export function readZip(u8: Uint8Array<ArrayBuffer>): Archive {
  const view = new DataView(u8.buffer, u8.byteOffset, u8.byteLength)
  const uint16At = (at: number) => view.getUint16(at, true)
  const uint32At = (at: number) => view.getUint32(at, true)
  // The end of the archive's directory is looked for from the last byte backwards. Only a comment, of 64 KB at most, may follow it.
  const farthest = Math.max(0, u8.length - 66_000)
  let endRecordAt = u8.length - 22
  while (endRecordAt >= farthest && uint32At(endRecordAt) !== SIG_EOCD) endRecordAt--
  if (endRecordAt < farthest) throw new Error('not a zip file (no end-of-central-directory record)')

  const entries: Entry[] = []
  for (let count = uint16At(endRecordAt + 10), at = uint32At(endRecordAt + 16); count > 0; count--) {
    if (at + 46 > u8.length || uint32At(at) !== SIG_CEN) throw new Error('bad central directory')
    const nameBytes = u8.subarray(at + 46, at + 46 + uint16At(at + 28))
    const name = new TextDecoder().decode(nameBytes)
    const headerAt = uint32At(at + 42)
    if (headerAt + 30 > u8.length || uint32At(headerAt) !== SIG_LOC) throw new Error(`bad local header for ${name}`)
    const entry = {
      name,
      nameBytes,
      flags: uint16At(at + 8),
      method: uint16At(at + 10),
      mtime: uint16At(at + 12),
      mdate: uint16At(at + 14),
      crc: uint32At(at + 16),
      csize: uint32At(at + 20),
      usize: uint32At(at + 24),
      extAttr: uint32At(at + 38),
      dataOff: headerAt + 30 + uint16At(headerAt + 26) + uint16At(headerAt + 28),
    }
    if (entry.dataOff + entry.csize > u8.length) throw new Error(`${name} is not whole`)
    entries.push(entry)
    at += 46 + uint16At(at + 28) + uint16At(at + 30) + uint16At(at + 32)
  }
  return { u8, entries }
}

/** The bytes, packed or unpacked. */
const converted = async (bytes: Uint8Array<ArrayBuffer>, way: CompressionStream | DecompressionStream) =>
  new Uint8Array(await new Response(new Blob([bytes]).stream().pipeThrough(way)).arrayBuffer())

/** The text of a file in the archive; null if there is no such file. */
export async function entryText({ u8, entries }: Archive, name: string): Promise<string | null> {
  const entry = entries.find(each => each.name === name)
  if (!entry) return null
  const { method, dataOff, csize, crc } = entry
  if (method !== 0 && method !== deflateMethod) throw new Error(`unsupported compression on ${name}`)
  const packed = u8.subarray(dataOff, dataOff + csize)
  const content = method === 0 ? packed : await converted(packed, new DecompressionStream('deflate-raw'))
  // A damaged text is refused. Packed again, it would pass for a whole one.
  if (crc32(content) !== crc) throw new Error(`${name} is damaged`)
  return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(content)
}

/** An entry with its bytes, as they are packed. */
interface Packed extends Entry {
  data: Uint8Array
}

async function pack(entry: Entry, text: string): Promise<Packed> {
  const content = new TextEncoder().encode(text)
  const data = await converted(content, new CompressionStream('deflate-raw'))
  return { ...entry, method: deflateMethod, crc: crc32(content), csize: data.length, usize: content.length, data }
}

/** The bytes of a new archive: the files of the old one, with some texts replaced. */
export async function writeZip({ u8, entries }: Archive, replaced: Replaced): Promise<Uint8Array<ArrayBuffer>> {
  /** The entries of the new archive. */
  const kept: Packed[] = []
  for (const entry of entries) {
    const text = replaced.get(entry.name)
    if (text === null) continue
    const { dataOff, csize } = entry
    kept.push(text === undefined ? { ...entry, data: u8.subarray(dataOff, dataOff + csize) } : await pack(entry, text))
  }

  const namesLength = kept.reduce((length, { nameBytes }) => length + nameBytes.length, 0)
  const directoryStart = kept.reduce((length, { data }) => length + 30 + data.length, namesLength)
  const directoryLength = namesLength + 46 * kept.length
  const archiveBytes = new Uint8Array(directoryStart + directoryLength + 22)
  const view = new DataView(archiveBytes.buffer)
  /** Where in the archive the next byte is written. */
  let at = 0
  const writeUint16 = (...values: number[]) => {
    for (const value of values) view.setUint16((at += 2) - 2, value, true)
  }
  const writeUint32 = (...values: number[]) => {
    for (const value of values) view.setUint32((at += 4) - 4, value, true)
  }
  const copy = (bytes: Uint8Array) => {
    archiveBytes.set(bytes, at)
    at += bytes.length
  }
  /** Writes the fields that both headers of an entry have: from the ZIP version that is needed to the length of the extra field. */
  const describe = ({ flags, method, mtime, mdate, crc, csize, usize, nameBytes }: Entry) => {
    writeUint16(20, flags & ~descriptorFlag, method, mtime, mdate)
    writeUint32(crc, csize, usize)
    writeUint16(nameBytes.length, 0)
  }

  /** Where the header of each entry begins. */
  const headers = kept.map(entry => {
    const header = at
    writeUint32(SIG_LOC)
    describe(entry)
    copy(entry.nameBytes)
    copy(entry.data)
    return header
  })
  for (const [i, entry] of kept.entries()) {
    writeUint32(SIG_CEN)
    writeUint16(20)
    describe(entry)
    writeUint16(0, 0, 0)
    writeUint32(entry.extAttr, headers[i]!)
    copy(entry.nameBytes)
  }
  writeUint32(SIG_EOCD)
  writeUint16(0, 0, kept.length, kept.length)
  writeUint32(directoryLength, directoryStart)
  writeUint16(0)
  return archiveBytes
}
