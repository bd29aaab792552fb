import { expect, test } from 'vitest'
import { guidesFor, ownGuide } from '../../public/help/guides.ts'

test('each role reads its own guide, and trainers read all', () => {
  const own = (role: string | null) => [ownGuide(role), guidesFor(role).length]
  expect(['super_admin', 'sales_manager', 'fieldhand', 'driver', 'parts', 'somebody', null].map(own)).toEqual([
    ['distributor_admin', 6],
    ['sales_manager', 6],
    ['fieldhand', 1],
    ['driver', 1],
    ['manager', 1],
    [undefined, 0],
    [undefined, 0],
  ])
})
