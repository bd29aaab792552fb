import { expect, test, vi } from 'vitest'
import { changesOf, inDoubt, type Client } from '../../public/data/index.ts'
import { tooLargeMessage } from '../../public/data/too-large.ts'

type Form = Record<string, unknown>
interface Sent {
  changes?: Form
  seen: Form[]
}

/** A phone number on file that two people can change, each on a form in a tab of their own. */
async function aPhone() {
  const file: Form = { phone: '1', Ann: 0, Bo: 0 }
  /** Whether the next request arrives, and whether its answer does. */
  let line = { arrives: true, answers: true }
  const write = ({ changes = {}, seen }: Sent) => {
    const others = Object.keys(changes)
      .filter(field => file[field] !== changes[field] && !seen.some(one => one[field] === file[field]))
      .map(field => ({ key: { id: 'a' }, field, stands: file[field] }))
    if (!others.length) Object.assign(file, changes)
    return others.length ? { others } : { rows: [{ ...file }] }
  }
  const client = {
    rpc: (_: string, { p_rows }: { p_rows: Sent[] }) => {
      const data = line.arrives ? write(p_rows[0]!) : null
      return line.answers ? { data, error: null, status: 200 } : { data: null, error: { message: '' }, status: 0 }
    },
  } as unknown as Client

  async function somebody(name: string) {
    vi.resetModules()
    const { saveRows } = await import('../../public/data/save-rows.ts')
    let [now, known]: Form[] = []
    const read = () => {
      now = { phone: file.phone, [name]: file[name] }
      known = now
    }
    read()
    return async (act: string) => {
      if (act === 'reads') return read()
      if (Number(act)) return void (now = { ...now, phone: act })
      line = { arrives: act !== 'cut', answers: act === 'saves' }
      // Each save also changes a field that only this person uses.
      now = { ...now, [name]: Number(now![name]) + 1 }
      const { error, others } = await saveRows(client, 'accounts', [{ key: { id: 'a' }, now, known } as never])
      known = error ? inDoubt(known, now) : now
      return others?.map(({ stands }) => `${name} hears ${String(stands)}`).join()
    }
  }
  const people: Record<string, (act: string) => Promise<string | void>> = {
    Ann: await somebody('Ann'),
    Bo: await somebody('Bo'),
  }
  return async (acts: string) => {
    const heard: string[] = []
    for (const act of acts.split(', ')) {
      const [who, what] = act.split(' ') as [string, string]
      heard.push((await people[who]!(what)) ?? '')
    }
    return [...heard.filter(Boolean), file.phone].join(', ')
  }
}

// A number is typed. "Lost" is a save whose answer gets lost, "cut" one that never arrives.
test.each([
  ['typed back before it was saved', 'Ann 2, Bo 3, Bo saves, Ann 1, Ann saves', '3'],
  ['typed back once it was saved', 'Ann 2, Ann saves, Ann 1, Ann saves', '1'],
  ['told, and saved again', 'Ann 2, Bo 3, Bo saves, Ann saves, Ann saves', 'Ann hears 3, 2'],
  ['told, and typed back', 'Ann 2, Bo 3, Bo saves, Ann saves, Ann 1, Ann saves, Ann saves', 'Ann hears 3, 3'],
  [
    'told, typed back, and typed anew',
    'Ann 2, Bo 3, Bo saves, Ann saves, Ann 1, Ann saves, Ann 4, Ann saves',
    'Ann hears 3, 4',
  ],
  [
    'told of one, and there is another',
    'Ann 2, Bo 3, Bo saves, Ann saves, Bo 4, Bo saves, Ann saves',
    'Ann hears 3, Ann hears 4, 4',
  ],
  [
    'told of one, and the first is back',
    'Ann 2, Bo 3, Bo saves, Ann saves, Bo 1, Bo saves, Ann saves',
    'Ann hears 3, Ann hears 1, 1',
  ],
  [
    'told, then read anew',
    'Ann 2, Bo 3, Bo saves, Ann saves, Bo 4, Bo saves, Ann reads, Bo 3, Bo saves, Ann 5, Ann saves',
    'Ann hears 3, Ann hears 3, 3',
  ],
  ['landed unheard, and typed back', 'Ann 2, Ann lost, Ann 1, Ann saves', '1'],
  ['never arrived, and typed back', 'Ann 2, Ann cut, Ann 1, Ann saves', '1'],
  [
    'landed unheard, and a colleague goes over it',
    'Ann 2, Ann lost, Bo reads, Bo 3, Bo saves, Ann saves, Ann 1, Ann saves',
    'Ann hears 3, 3',
  ],
  [
    'never arrived, and a colleague was there',
    'Ann 2, Ann cut, Bo 3, Bo saves, Ann 1, Ann saves, Ann saves',
    'Ann hears 3, 3',
  ],
  ['unheard, then read anew', 'Ann 2, Ann lost, Ann reads, Bo reads, Bo 3, Bo saves, Ann saves', '3'],
  [
    'told, gone over it unheard, and typed back',
    'Ann 2, Bo 3, Bo saves, Ann saves, Ann lost, Ann 1, Ann saves',
    'Ann hears 3, 3',
  ],
  [
    'told, never gone over it, and typed back',
    'Ann 2, Bo 3, Bo saves, Ann saves, Ann cut, Ann 1, Ann saves',
    'Ann hears 3, 3',
  ],
  ['both without an answer', 'Ann 2, Bo 3, Ann lost, Bo cut, Bo saves, Bo 1, Bo saves, Ann saves', 'Bo hears 2, 2'],
])('%s: %s', async (_, acts, becomes) => {
  expect(await (await aPhone())(acts)).toBe(becomes)
})

test('whatever was sent without an answer differs from anything typed next, and the rest does not', () => {
  const was = {
    name: 'Acme',
    phone: '1',
    people: [
      { id: 'a', name: 'Ann', email: null },
      { id: 'b', name: 'Bo', email: null },
    ],
  }
  const sent = {
    ...was,
    phone: '2',
    people: [
      { ...was.people[0]!, name: 'Anna' },
      { id: 'c', name: 'Cy', email: null },
    ],
  }
  const known = inDoubt(was, sent)
  for (const typed of [was, sent, { ...was, phone: '3' }])
    expect(Object.keys(changesOf(typed, known))).toEqual(['phone', 'people'])
  const [ann, cy, bo] = known.people
  expect(changesOf(was.people[0]!, ann)).toEqual({ name: 'Ann' })
  // Bo may still be in the database, and Cy may be there already. Each of them is deleted if the form lacks them.
  expect([bo, changesOf(sent.people[1]!, cy)]).toEqual([was.people[1], { name: 'Cy' }])
  // After two saves without an answer, the number in the database may be any of three.
  expect(inDoubt(known, { ...sent, phone: '1' }).phone).toEqual({ oneOf: ['1', '2'] })
  expect(inDoubt(known, { ...sent, phone: '3' }).phone).toEqual({ oneOf: ['1', '2', '3'] })
})

test('of a figure that is too large for the database the box is named, and the part', () => {
  const sent = {
    p_visit: { phone: '8015550110' },
    p_lines: [
      { part_no: 'K7', qty: 2 },
      { part_no: 'B7', qty_asked: 5e10 },
    ],
  }
  expect(tooLargeMessage(sent)).toBe('Quantity asked of B7 is too large: 50000000000.')
  expect(tooLargeMessage(undefined)).toBe('One of the figures is too large.')
})
