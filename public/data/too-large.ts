// The database says that a figure is too large, but not which one. This finds the first figure in the request that is too large for any box.
const largestFigure = 999_999_999

/** A figure that is too large, the name of its field, and the part number of its line. */
type Found = [box: string, figure: number, part?: string]

/** Searches all that was sent, however deep it lies. `part`: the part number of the line in which the figure stands. */
function findTooLarge(sent: unknown): Found | undefined {
  for (const [name, value] of Object.entries((typeof sent === 'object' && sent) || {})) {
    if (typeof value === 'number' && Math.abs(value) > largestFigure)
      return [name, value, (sent as { part_no?: string }).part_no]
    const within = findTooLarge(value)
    if (within) return within
  }
  return undefined
}

export function tooLargeMessage(sent: unknown): string {
  const [box, figure, part] = findTooLarge(sent) ?? []
  if (!box || !figure) return 'One of the figures is too large.'
  const words = box.replace(/^p_/, '').replace('qty', 'quantity').replaceAll('_', ' ')
  return `${words[0]!.toUpperCase()}${words.slice(1)}${part ? ` of ${part}` : ''} is too large: ${figure}.`
}
