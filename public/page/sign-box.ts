// What every window to sign a document in has: the pad, the name, and whether there is anything to write yet.
import { rnSignPad, type SignPad } from '../session/index.ts'
import { $, rnConfirm } from '../theme/index.ts'
import { boxOf, tell, typedIn } from './controls.ts'

/** How somebody has signed: on the glass, or on the printed copy. */
export type Ink = { signature: string } | { signed_on_paper: true }

export interface SignBox {
  /** A clean pad, and whoever signed last. */
  wipe: (name: string | null) => void
  /** Null when something is missing: the window says what. */
  ink: (how: 'pad' | 'paper') => Ink | null
  /** Asks before a drawn signature goes. */
  mayLeave: (event: MouseEvent) => Promise<boolean>
}

/** Escape and Back press the button, too, and a hand that signs may brush the edge of the screen. */
export const mayDropInk = async (pad: SignPad, { isTrusted }: MouseEvent): Promise<boolean> =>
  isTrusted || !pad.isInked() || (await rnConfirm('Discard this signature?\n\nIt would have to be drawn again.'))

export function signBox(): SignBox {
  const pad: SignPad = rnSignPad($<HTMLCanvasElement>('signPad'))
  $('signWipe').addEventListener('click', pad.wipe)
  return {
    wipe(name) {
      pad.wipe()
      boxOf('signBy').value = name ?? ''
      tell('signMsg', '')
    },
    ink(how) {
      tell('signMsg', '')
      if (how === 'pad') {
        if (pad.isInked()) return { signature: pad.image() }
        tell('signMsg', 'Nothing signed yet.')
        return null
      }
      if (typedIn('signBy')) return { signed_on_paper: true }
      tell('signMsg', 'Who signed it? The paper is the evidence — this records who held the pen.')
      $('signBy').focus()
      return null
    },
    mayLeave: event => mayDropInk(pad, event),
  }
}
