// Reads the settings for calls of the distributor and the territory, for instance whether drivers deliver and by how much the van may be short.
import { isLive, rnFallback, rnKeyFor } from '../data/index.ts'
import { client, readWarehouse } from '../page/index.ts'
import { assign } from '../theme/index.ts'
import { changed, page } from './state.ts'

/** Whether the settings for calls have come from the server, and whether those of the van have. */
let [areCallRulesRead, areVanRulesRead] = [false, false]
/** Whether all settings for calls came from the server, and none from the device's copy. If not, they are read again when the signal is back. */
export const areRulesRead = (): boolean => areCallRulesRead && areVanRulesRead

/**
 * Reads the settings for calls onto `page`. Those that can't be read stay as they were. `fromDevice`: the device's copy will do, if there is one; the
 * caller renews them later.
 */
export async function loadRules(territory_id: string, { fromDevice = false } = {}): Promise<void> {
  // Takes the device's copy of an answer if that will do, else the server's.
  const read = async <Answer>(table: string, asked: PromiseLike<Answer>): Promise<Answer> =>
    (fromDevice && ((await rnFallback(rnKeyFor(asked, table))) as Answer | null)) || asked
  // The settings of the territory and the distributor, and the stock locations of the van and the warehouse.
  const [territory, distributor, van, warehouse] = await Promise.all([
    read(
      'rn_territory_settings',
      client.from('rn_territory_settings').select('*').eq('territory_id', territory_id).maybeSingle(),
    ),
    read(
      'rn_distributor_settings',
      client
        .from('rn_distributor_settings')
        .select('oem_case_low, oem_case_high, short_van_allowance')
        .eq('distributor_id', page.ME?.distributor_id ?? '')
        .maybeSingle(),
    ),
    read(
      'rn_stock_locations',
      client
        .from('rn_stock_locations')
        .select('id')
        .eq('territory_id', territory_id)
        .eq('kind', 'territory')
        .maybeSingle(),
    ),
    read('rn_stock_locations', readWarehouse()),
  ])
  if (!territory.error) {
    const { salesperson = null, delivery_mode = 'none' } = territory.data ?? {}
    assign(page, { SALESPERSON: salesperson, DELIVERY: delivery_mode })
  }
  page.OEM_LOW = Number(distributor.data?.oem_case_low ?? page.OEM_LOW)
  page.OEM_HIGH = Number(distributor.data?.oem_case_high ?? page.OEM_HIGH)
  if (!distributor.error) page.ALLOW_SHORT = Number(distributor.data?.short_van_allowance ?? 0)
  if (!van.error) page.STOCK_LOC = van.data?.id ?? null
  if (!warehouse.error) page.HAS_WAREHOUSE = !!warehouse.data
  areCallRulesRead = [territory, distributor, van, warehouse].every(isLive)
}

/**
 * Reads what only paper needs: whether the van may be counted now, and its seal, by which paper made without signal names this van. No view waits for
 * that, so it is read last.
 */
export async function loadVanRules(territory_id: string): Promise<void> {
  const [openedCount, seal] = await Promise.all([
    client.from('rn_territory_counts').select('opened_at').eq('territory_id', territory_id).maybeSingle(),
    client.from('rn_van_seals').select('seal').eq('territory_id', territory_id).maybeSingle(),
  ])
  page.VAN_SEAL = seal.data?.seal ?? page.VAN_SEAL
  areVanRulesRead = isLive(openedCount) && isLive(seal)
  if (openedCount.error || page.MAY_COUNT === !!openedCount.data) return
  page.MAY_COUNT = !!openedCount.data
  void changed('rules')
}

/** The settings for calls, as text to compare. */
const rulesNow = () =>
  [page.DELIVERY, page.OEM_LOW, page.OEM_HIGH, page.ALLOW_SHORT, page.STOCK_LOC, page.HAS_WAREHOUSE].join()

/** Reads all settings for calls from the server. The page is told if any has changed. */
export async function renewRules(territory_id: string): Promise<void> {
  const before = rulesNow()
  await Promise.all([loadVanRules(territory_id), loadRules(territory_id)])
  if (rulesNow() !== before) void changed('rules')
}
