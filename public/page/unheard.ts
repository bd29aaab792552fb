// Acts that make something new and were sent without an answer yet. Their ids stay on the device, so that a press after a reload, or in another
// tab, is the same act.
import { isHeard } from '../data/index.ts'
import { device } from '../theme/index.ts'

/** For a device that keeps nothing. */
const here = new Map<string, string>()
const keyOf = (act: string) => `rn.unheard.${act}`

/** Why an act did not happen, after the words of whoever sent it; or that nobody knows. */
export const whyNot = (
  failed: string,
  { status, error }: { status: number; error: { message: string } | null },
): string =>
  status
    ? `${failed}: ${error!.message}`
    : 'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.'

export const unheard = {
  /** The id that was sent, while nobody has heard what became of it. */
  id: (act: string): string | null => device.read(keyOf(act)) ?? here.get(keyOf(act)) ?? null,
  /** Those of all acts whose names begin so. */
  ids: (begin: string): string[] => [
    ...new Set(
      [...here.keys(), ...device.keys()]
        .filter(key => key.startsWith(keyOf(begin)))
        .map(key => device.read(key) ?? here.get(key)!),
    ),
  ],
  heard(act: string): void {
    here.delete(keyOf(act))
    device.remove(keyOf(act))
  },
  /** Noted before it leaves: the page may be closed by then. */
  async send<A extends { status: number }>(
    act: string,
    request: (id: string) => PromiseLike<A>,
    id = unheard.id(act) ?? crypto.randomUUID(),
  ): Promise<A> {
    here.set(keyOf(act), id)
    device.write(keyOf(act), id)
    const answer = await request(id)
    if (isHeard(answer)) unheard.heard(act)
    return answer
  },
}
