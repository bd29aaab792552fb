// The pad on which somebody signs with finger, pen or mouse. Its image has the strokes alone, without the white ground and the line to write on.
import { assign } from '../../theme/index.ts'
import { inkImage } from './ink.ts'

export interface SignPad {
  wipe: () => void
  isInked: () => boolean
  /** The drawn strokes as a PNG in a data address, on a transparent background. */
  image: () => string
  /** Puts back strokes that `image` has answered before. */
  putBack: (image: string) => Promise<void>
}

interface Point {
  x: number
  y: number
}

export function rnSignPad(canvas: HTMLCanvasElement): SignPad {
  assign(canvas, { width: 1040, height: 300 })
  const pen = canvas.getContext('2d')!
  assign(pen, { lineWidth: 3.5, lineCap: 'round', lineJoin: 'round', strokeStyle: '#111' })
  let inked = false
  /** The last point of each finger or pen, by its pointer's id. With one point for all, a line would join the pen to a hand that rests on the pad. */
  const strokes = new Map<number, Point>()

  function pointOf({ clientX, clientY }: PointerEvent): Point {
    const { left, top, width, height } = canvas.getBoundingClientRect()
    return { x: ((clientX - left) * canvas.width) / width, y: ((clientY - top) * canvas.height) / height }
  }

  canvas.addEventListener('pointerdown', event => {
    event.preventDefault()
    canvas.setPointerCapture(event.pointerId)
    strokes.set(event.pointerId, pointOf(event))
  })
  canvas.addEventListener('pointermove', event => {
    const from = strokes.get(event.pointerId)
    const to = pointOf(event)
    // Browsers also report a move when a finger only presses harder.
    if (!from || (from.x === to.x && from.y === to.y)) return
    pen.beginPath()
    pen.moveTo(from.x, from.y)
    pen.lineTo(to.x, to.y)
    pen.stroke()
    strokes.set(event.pointerId, to)
    inked = true
  })
  for (const end of ['pointerup', 'pointercancel'] as const)
    canvas.addEventListener(end, event => strokes.delete(event.pointerId))

  return {
    wipe() {
      pen.clearRect(0, 0, canvas.width, canvas.height)
      strokes.clear()
      inked = false
    },
    isInked: () => inked,
    image() {
      const { data, width, height } = pen.getImageData(0, 0, canvas.width, canvas.height)
      return inkImage(
        data.filter((_, i) => i % 4 === 3),
        width,
        height,
      )
    },
    async putBack(image) {
      const drawing = new Image()
      drawing.src = image
      await drawing.decode()
      pen.drawImage(drawing, 0, 0)
      inked = true
    },
  }
}
