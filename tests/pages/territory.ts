// What the calendar tests work on: territory 32 on Monday 9/28, whose weeks end on Friday, and its rep Rae.
import type { Page } from 'playwright-core'
import { beforeEach } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { words, type Device, type Frame } from './frame.ts'

export const now = '2026-09-28T09:00'

export const onDay = (page: Page, day: string) => words(page, `[data-day="2026-${day}"] .body`)

/** Each test gets a territory and a rep of its own. */
export function onTerritory({ site, open }: Frame) {
  const here = { territory: {} as Row, rep: {} as Login }

  beforeEach(async () => {
    const { id: distributor_id } = await aDistributor(site.backend)
    here.territory = await aTerritory(site.backend, distributor_id, { name: '32' })
    here.rep = await site.backend.login({
      role: 'fieldhand',
      distributor_id,
      territory_id: here.territory.id,
      name: 'Rae',
    })
  })

  return Object.assign(here, {
    planned: ({ id: account_id, distributor_id }: Row, planned_on: string, values: Row = {}) =>
      aRow(site.backend, 'rn_planned_calls', {
        distributor_id,
        territory_id: here.territory.id,
        account_id,
        planned_on,
        ...values,
      }),

    /** A store called every so many weeks, from a Monday on. */
    repeating: async (
      name: string,
      call_frequency_weeks: number | null,
      call_anchor: string | null = null,
    ): Promise<Row> => {
      const store = await aStore(site.backend, here.territory, { name })
      const { id: account_id, distributor_id } = store
      await aRow(site.backend, 'rn_account_settings', {
        distributor_id,
        account_id,
        call_frequency_weeks,
        call_anchor,
        call_dow: call_anchor && 1,
      })
      return store
    },

    calendar: (query = '', device: Device = {}) => open(`calendar.html${query}`, { who: here.rep, now, ...device }),

    plan: async () =>
      (
        await site.backend.sql(
          `select to_char(planned_on, 'MM-DD') as day, status from rn_planned_calls where territory_id = $1 order by planned_on`,
          [here.territory.id],
        )
      ).map(({ day, status }) => (status === 'planned' ? day : `${day} ${status}`)),

    /** Collects what pages write from now on, as the method and path of each request. */
    writes: (): string[] => {
      const seen: string[] = []
      site.line.by((call, pass) => {
        if (!['GET', 'OPTIONS', 'HEAD'].includes(call.method)) seen.push(`${call.method} ${call.path.split('?')[0]}`)
        return pass()
      })
      return seen
    },
  })
}
