import { expect, test } from 'vitest'
import { gate, hasLeft } from '../../backend/gate.ts'

/** Work that notes when it begins, and ends when it is told to. */
function works() {
  const begun: string[] = []
  const ends: (() => void)[] = []
  const work = (name: string) => () =>
    new Promise<void>(end => {
      begun.push(name)
      ends.push(end)
    })
  const endOne = async () => {
    ends.shift()!()
    await new Promise(setImmediate)
  }
  return { begun, work, endOne }
}

test('each asker has a turn after the other, however much one of them asks', async () => {
  const { begun, work, endOne } = works()
  const { run, waiting } = gate(1)
  for (const name of ['a1', 'a2', 'a3', 'b1', 'a4', 'c1']) void run({ who: name[0]! }, work(name))
  expect([waiting(), waiting('a')]).toEqual([5, 3])
  for (let i = 0; i < 5; i++) await endOne()
  expect(begun).toEqual(['a1', 'a2', 'b1', 'c1', 'a3', 'a4'])
})

test('who has left takes no turn, and is told so; what has begun ends', async () => {
  const { begun, work, endOne } = works()
  const { run, waiting } = gate(1)
  let isGone = false
  const asker = { who: 'a', isLeft: () => isGone }
  const first = run(asker, work('first'))
  const second = run(asker, work('second')).catch(hasLeft)
  void run({ who: 'b' }, work('third'))
  isGone = true
  expect([waiting(), waiting('a')]).toEqual([1, 0])
  await endOne()
  expect([await first, await second, begun]).toEqual([undefined, true, ['first', 'third']])
  await endOne()
  void run({ who: 'c' }, work('fourth'))
  expect(begun).toHaveLength(3)
})
