// Makes a PNG of four shades from what was drawn on a pad. It is packed in a simple way, so that the database can read the drawing. The file has a
// tenth of the size that browsers' own PNGs have, which counts on a weak line.

/** The codes by which DEFLATE repeats the last byte: the shortest length of each, and how many bits it adds for longer ones. */
const repeatCodes = [
  ...Array.from({ length: 8 }, (_, i) => [i + 3, 0]),
  ...Array.from({ length: 20 }, (_, i) => {
    const bits = (i >> 2) + 1
    return [((4 + (i & 3)) << bits) + 3, bits]
  }),
  [258, 0],
] as [number, number][]

/** Packs bytes with DEFLATE's fixed codes. Only runs of the same byte are shortened. */
function pack(bytes: Uint8Array): number[] {
  const packed: number[] = []
  /** How many bits are packed so far. */
  let bits = 0
  const putBit = (bit: number) => {
    if (bits % 8 === 0) packed.push(0)
    packed[bits >> 3]! |= bit << (bits & 7)
    bits += 1
  }
  /** In DEFLATE, a code begins with its highest bit, and a number with its lowest. */
  const putCode = (value: number, size: number) => {
    for (let i = size - 1; i >= 0; i--) putBit((value >> i) & 1)
  }
  const putFigure = (value: number, size: number) => {
    for (let i = 0; i < size; i++) putBit((value >> i) & 1)
  }
  const putByte = (byte: number) => (byte < 144 ? putCode(48 + byte, 8) : putCode(256 + byte, 9))
  /** Repeats the last byte up to so many times. Answers how often it was repeated, because one code has a limit. */
  const putRepeat = (times: number) => {
    const nth = repeatCodes.findLastIndex(([from]) => from <= times)
    const [from, size] = repeatCodes[nth]!
    const repeated = Math.min(times, from + 2 ** size - 1)
    if (nth < 23) putCode(nth + 1, 7)
    else putCode(169 + nth, 8)
    putFigure(repeated - from, size)
    putCode(0, 5)
    return repeated
  }

  putFigure(0b011, 3)
  for (let at = 0; at < bytes.length;) {
    const byte = bytes[at]!
    let end = at + 1
    while (bytes[end] === byte) end += 1
    putByte(byte)
    for (at += 1; at < end;) {
      if (end - at >= 3) at += putRepeat(end - at)
      else putByte(bytes[at++]!)
    }
  }
  putCode(0, 7)
  return packed
}

/** The checksum of a section of the PNG file. */
function crcOf(bytes: number[]): number {
  let crc = -1
  for (const byte of bytes) {
    crc ^= byte
    for (let i = 0; i < 8; i++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0)
  }
  return ~crc
}

const fourBytes = (value: number) => [24, 16, 8, 0].map(by => (value >>> by) & 255)
/** A section of the PNG file, with its length before it and its checksum behind it. */
const chunk = (name: string, bytes: number[]) => {
  const named = [...Array.from(name, sign => sign.charCodeAt(0)), ...bytes]
  return [...fourBytes(bytes.length), ...named, ...fourBytes(crcOf(named))]
}

/** The checksum that stands behind the packed data (Adler-32). */
function checksumOf(bytes: Uint8Array): number {
  let [a, b] = [1, 0]
  for (const byte of bytes) {
    a = (a + byte) % 65521
    b = (b + a) % 65521
  }
  return b * 65536 + a
}

/** Makes the image, as a data address. `opacity`: how much ink is on each point, row by row, from 0 to 255. */
export function inkImage(opacity: ArrayLike<number>, width: number, height: number): string {
  /** How many bytes a row of the image takes: one at its start, then one for every four points. */
  const row = 1 + Math.ceil(width / 4)
  const bytes = new Uint8Array(row * height)
  for (let i = 0; i < width * height; i++) {
    const x = i % width
    bytes[Math.floor(i / width) * row + 1 + (x >> 2)]! |= Math.round(opacity[i]! / 85) << (6 - 2 * (x & 3))
  }
  const file = [
    [137, 80, 78, 71, 13, 10, 26, 10],
    chunk('IHDR', [...fourBytes(width), ...fourBytes(height), 2, 3, 0, 0, 0]),
    chunk('PLTE', Array<number>(12).fill(0x11)),
    chunk('tRNS', [0, 85, 170, 255]),
    chunk('IDAT', [0x78, 0x01, ...pack(bytes), ...fourBytes(checksumOf(bytes))]),
    chunk('IEND', []),
  ].flat()
  let text = ''
  for (const byte of file) text += String.fromCharCode(byte)
  return `data:image/png;base64,${btoa(text)}`
}
