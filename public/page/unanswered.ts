// Acts that create something and had no answer yet. The device keeps their ids, so that pressing again creates nothing twice, also after a reload or
// in another tab.
import { tellsOutcome } from '../data/index.ts'
import { device } from '../theme/index.ts'

/** The ids of the acts that this page has sent, for a device that can't store anything. */
const idsOfPage = new Map<string, string>()
const deviceKey = (act: string) => `rn.unheard.${act}`

/** The acts that were sent and have had no answer. Each has a name (`act`), under which the device keeps its id. */
export const unanswered = {
  /** The id that an act was sent with, as long as it has had no answer; else null. */
  id: (act: string): string | null => device.read(deviceKey(act)) ?? idsOfPage.get(deviceKey(act)) ?? null,
  /** The ids of all unanswered acts whose names begin with `begin`. */
  ids: (begin: string): string[] => [
    ...new Set(
      [...idsOfPage.keys(), ...device.keys()]
        .filter(key => key.startsWith(deviceKey(begin)))
        .map(key => device.read(key) ?? idsOfPage.get(key)!),
    ),
  ],
  /** Notes the id of an act that was sent, or may have been. */
  note(act: string, id: string): void {
    idsOfPage.set(deviceKey(act), id)
    device.write(deviceKey(act), id)
  },
  /** Forgets the id of an act that has had its answer. */
  answered(act: string): void {
    idsOfPage.delete(deviceKey(act))
    device.remove(deviceKey(act))
  },
  /** Sends an act. Its id is noted first, because the page may be closed before the answer comes. */
  async send<A extends { status: number }>(
    act: string,
    request: (id: string) => PromiseLike<A>,
    id = unanswered.id(act) ?? crypto.randomUUID(),
  ): Promise<A> {
    unanswered.note(act, id)
    const answer = await request(id)
    if (tellsOutcome(answer)) unanswered.answered(act)
    return answer
  },
}
