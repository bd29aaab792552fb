// What every window to sign in has: the pad, who held the pen, the store's people to tap, and whether there is anything to write yet. Its
// markup holds the part `sign`.
import { rnCleanName, rnLoadSigners, rnRememberSigner, rnSignerNames, type Signer } from '../data/index.ts'
import { mayLeave, norm, rnSignerChips, rnSignPad } from '../session/index.ts'
import { rnConfirm } from '../theme/index.ts'
import { client } from './client.ts'
import { tell } from './controls.ts'

type Drawn = { signature: string } | { signed_on_paper: true }

export interface SignBox {
  /** A clean pad, whoever signed last, and the parts people of the store where they may be read. */
  begin: (name: string | null, account?: string) => void
  /** Who held the pen, as it stands in the box. */
  signer: () => string | null
  /** Null when something is missing: the window says what. */
  ink: (how: 'pad' | 'paper') => Drawn | null
  /** Asks before a drawn signature goes: Escape and Back lead out, too, and a hand that signs may brush the edge of the screen. */
  mayLeave: typeof mayLeave
  /** Puts a new name among the store's parts people. Answers what is to be said about it, if anything: the ink stands whatever comes of it. */
  remember: (account: string, distributor: string, name: string) => Promise<string>
}

const sameName = (one: string | null, other: string) => norm(rnCleanName(one)) === norm(rnCleanName(other))

export function signBox(root: HTMLElement, unsigned = 'Nothing signed yet.'): SignBox {
  const part = <E extends HTMLElement>(selector: string) => root.querySelector<E>(selector)!
  const pad = rnSignPad(part<HTMLCanvasElement>('.signpad'))
  const [by, people, message] = [
    part<HTMLInputElement>('[name=signer-search]'),
    part('[data-signers]'),
    part('.box > .msg'),
  ]
  let roster: Signer[] = []
  let asked = 0
  part('[data-wipe]').addEventListener('click', pad.wipe)

  async function offer(account?: string): Promise<void> {
    const mine = ++asked
    roster = []
    people.hidden = true
    if (!account) return
    const read = await rnLoadSigners(client, account)
    if (mine !== asked) return
    roster = read
    rnSignerChips(people, by, rnSignerNames(roster))
    people.hidden = false
  }

  return {
    begin(name, account) {
      pad.wipe()
      by.value = name ?? ''
      tell(message, '')
      void offer(account)
    },
    signer: () => by.value.trim() || null,
    ink(how) {
      tell(message, '')
      if (how === 'pad') {
        if (pad.isInked()) return { signature: pad.image() }
        tell(message, unsigned)
        return null
      }
      if (by.value.trim()) return { signed_on_paper: true }
      tell(message, 'Who signed it? The paper is the evidence — this records who held the pen.')
      by.focus()
      return null
    },
    mayLeave(window) {
      const goes = mayLeave(window)
      if (!pad.isInked()) return goes
      return Promise.resolve(goes).then(
        yes => yes && rnConfirm('Discard this signature?\n\nIt would have to be drawn again.'),
      )
    },
    async remember(account, distributor, name) {
      if (roster.some(person => sameName(person.name, name))) return ''
      try {
        // The list may not have come, and somebody may have added the name since.
        const now = await rnLoadSigners(client, account)
        const why = await rnRememberSigner(client, now, account, distributor, name)
        return why === '' ? `${name} is now on this account's parts people.` : (why ?? '')
      } catch (error) {
        return `The name was not added to the parts people: ${error instanceof Error ? error.message : String(error)}`
      }
    },
  }
}
