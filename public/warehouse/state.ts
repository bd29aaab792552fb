// What the Warehouse page knows: who works here, the loads to pull, the driver's round, and the load or delivery that is on the screen.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import type { Letterhead } from '../paper/index.ts'
import type { Profile } from '../session/index.ts'
import type { PullLine } from './load/lines.ts'
import type { Rider } from './load/riders.ts'
import type { PriceBasis } from './load/value.ts'
import type { GoneDelivery } from './round/gone.ts'

/** A delivery as the driver's round lists it: without its signature, which is larger than everything else together. */
export type Delivery = Omit<Row<'rn_delivery_queue'>, 'signature' | 'mark' | 'pulled_lines'>
export type DeliveryLine = Row<'rn_delivery_queue_lines'>

/** A rep's load ticket, as the warehouse's list of loads has it. */
export type Load = Row<'rn_pull_queue'>
/** A rep's request that the warehouse discard a load: when it was made, and by whom. */
type DiscardRequest = Pick<Row<'rn_stock_docs'>, 'id' | 'discard_requested_at' | 'discard_requested_by_name'>

export const page = {
  /** The person who is signed in. */
  ME: null as Partial<Profile> | null,
  /** What this login may do: pull and verify loads, deliver, and pull deliveries (`pullOrders`). */
  CAN: { pull: false, verify: false, deliver: false, pullOrders: false },

  /** The reps' load tickets, also those that are finished. */
  QUEUE: [] as Load[],
  /** Why the last reading of `QUEUE` failed, if it did. `QUEUE` is then an earlier one. */
  UNREAD: '',
  /** Loads that their reps ask the warehouse to discard, by the load's id. */
  DISCARD_ASKS: new Map<string, DiscardRequest>(),
  /** Whether verifying a load also puts it on the van; null while that is not known. */
  POST_ON_VERIFY: null as boolean | null,

  /** The load whose sheet is open, its lines, and the deliveries that go out with it. */
  DOC: null as Load | null,
  LINES: [] as PullLine[],
  RIDERS: [] as Rider[],
  /** Why the last reading of `RIDERS` failed, if it did. */
  RIDERS_UNREAD: '',
  /** The prices for the value of the load; null until they were read. */
  PRICEBASIS: null as PriceBasis | null,

  /** The deliveries, also those that are completed. */
  ROUND: [] as Delivery[],
  /** Deliveries that were voided since the last working day, or that the rep has taken over. */
  GONE: [] as GoneDelivery[],
  /** Why the last reading of `ROUND` failed, if it did. `ROUND` is then an earlier one. */
  ROUND_UNREAD: '',
  /** Whether some deliveries have amounts that this login may see. */
  MONEY: false,
  /** The territories' names by their ids, as far as they were asked for. */
  TERRN: new Map<string, string>(),

  /** The delivery that is on the screen, and its lines. `mark` stands for the state that was read: if that has changed, a signature is refused. */
  DROP: null as (Delivery & Pick<Row<'rn_delivery_queue'>, 'signature' | 'mark'>) | null,
  DROPLINES: [] as DeliveryLine[],
  /** Why the last reading of the delivery on the screen failed, if it did. */
  DROP_UNREAD: '',

  /** What documents show of the distributor. */
  LETTERHEAD: null as Letterhead | null,
}

/**
 * The changes that the page reacts to. `queue`: the loads to pull, or the reps' requests to discard some of them; `load`: the load on the screen;
 * `round`: the list of deliveries; `drop`: the delivery on the screen.
 */
export const { changed, whenChanged } = changes<'queue' | 'load' | 'round' | 'drop'>()
