// Who signs: the store's parts people to tap, and whoever is new among them.
import { rnCleanName, rnLoadSigners, rnRememberSigner, rnSignerNames, type Signer } from '../../data/index.ts'
import { boxOf, client } from '../../page/index.ts'
import { norm, rnSignerChips } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page, type Doc } from '../state.ts'

let SIGN_ROSTER: Signer[] = []
let asked = 0

export async function loadSignNames({ account_id }: Doc): Promise<void> {
  const mine = ++asked
  SIGN_ROSTER = []
  $('signPeople').hidden = true
  const roster = await rnLoadSigners(client, account_id)
  if (mine !== asked) return
  SIGN_ROSTER = roster
  rnSignerChips($('signPeople'), boxOf('signBy'), rnSignerNames(roster))
  $('signPeople').hidden = false
}

const sameName = (one: string | null, other: string) => norm(rnCleanName(one)) === norm(rnCleanName(other))

/** Answers what is to be said about it, if anything: the ink stands whatever comes of it. */
export async function rememberSigner({ account_id, distributor_id }: Doc, name: string): Promise<string> {
  if (SIGN_ROSTER.some(person => sameName(person.name, name))) return ''
  try {
    // The list may not have come, and somebody may have added the name since.
    const roster = await rnLoadSigners(client, account_id)
    const why = await rnRememberSigner(client, roster, account_id, distributor_id ?? page.ME!.distributor_id, name)
    return why === '' ? `${name} is now on this account's parts people.` : (why ?? '')
  } catch (error) {
    return `The name was not added to the parts people: ${error instanceof Error ? error.message : String(error)}`
  }
}
