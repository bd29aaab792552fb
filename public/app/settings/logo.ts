// The logo for printed paper: any image, scaled down to the size in which it is printed.

/** The largest size in pixels, and the most characters that the logo's `data:` address may have. */
const largestLogo = { width: 900, height: 300, characters: 400 * 1024 }

/** The size that fits into the largest one allowed. An image keeps its proportions, and is never enlarged. */
export function logoSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, largestLogo.width / width, largestLogo.height / height)
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

const tooLarge =
  'That image is still very large after scaling — a simpler logo file ' +
  '(PNG or SVG export of the letterhead mark) will print just as well.'

/** The image as a PNG in a `data:` address, or why it can't be used. */
export async function readLogo(file: File): Promise<{ logo: string } | { why: string }> {
  const address = URL.createObjectURL(file)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    const canvas = Object.assign(document.createElement('canvas'), logoSize(image.naturalWidth, image.naturalHeight))
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height)
    const logo = canvas.toDataURL('image/png')
    return logo.length > largestLogo.characters ? { why: tooLarge } : { logo }
  } catch {
    return { why: 'Could not read that file as an image.' }
  } finally {
    URL.revokeObjectURL(address)
  }
}
