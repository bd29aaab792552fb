// What is still to be billed or asked for of what a call has ordered. The database and the page each work it out, and are held to this one table. A
// is an ordinary part, S a special order, Q the manufacturer's.
export interface OwedCase {
  order: [part: string, qty: number][]
  /**
   * The call's paper, the oldest first. `free`: it is being written again, and its goods count as not billed. `again`: it bills the goods a second
   * time, by consent.
   */
  paper?: {
    kind?: string
    status?: string
    again?: boolean
    free?: boolean
    lines: [part: string, qty: number, asked?: number][]
  }[]
  /**
   * Special orders that this call has asked for. `billed`: on the call's first document. `away`: not on the van that makes the call. `unwanted`: the
   * store has turned them down since the call was saved. `kept`: the store had turned them down before the save, and that still waits for approval.
   * `sold since`, `sold before`: this call is finished and has asked for none of them. Another one has billed them since its last save, or before that.
   */
  requests?: [
    qty: number,
    status: string,
    lies?: 'billed' | 'away' | 'billed, away' | 'unwanted' | 'kept' | 'sold since' | 'sold before',
  ][]
  /** In words, such as `3 A, ask 2 S`: three are to be billed, and two to be requested. */
  owes: string
}

export const owedCases: Record<string, OwedCase> = {
  'all of it, without any paper': {
    order: [
      ['A', 5],
      ['Q', 12],
      ['A', -1],
    ],
    owes: '5 A, 12 Q, -1 A',
  },
  'the rest, beside what is signed': {
    order: [['A', 5]],
    paper: [{ lines: [['A', 2]] }, { lines: [['A', 1]] }],
    owes: '2 A',
  },
  'the rest of what went out in tenths': { order: [['A', 2]], paper: [{ lines: [['A', 1.1]] }], owes: '0.9 A' },
  'nothing below nothing, and other goods all the same': {
    order: [
      ['A', 1],
      ['B', 1],
    ],
    paper: [{ lines: [['A', 4]] }],
    owes: '1 B',
  },
  'no less of what goes out for what comes back': {
    order: [
      ['A', 2],
      ['B', -3],
    ],
    paper: [
      {
        kind: 'credit',
        lines: [
          ['A', -1],
          ['B', -1],
        ],
      },
    ],
    owes: '2 A, -2 B',
  },
  'what void paper billed': { order: [['A', 2]], paper: [{ status: 'void', lines: [['A', 2]] }], owes: '2 A' },
  'what is on paper that is written anew': {
    order: [['A', 5]],
    paper: [{ lines: [['A', 2]] }, { status: 'draft', free: true, lines: [['A', 3]] }],
    owes: '3 A',
  },
  'nothing of a pick that came out short': { order: [['A', 6]], paper: [{ lines: [['A', 4, 6]] }], owes: '' },
  'the rest, whatever was billed a second time by consent': {
    order: [['A', 5]],
    paper: [{ lines: [['A', 2]] }, { again: true, lines: [['A', 2]] }],
    owes: '3 A',
  },
  'less by a second bill once the first is void': {
    order: [['A', 5]],
    paper: [
      { status: 'void', lines: [['A', 2]] },
      { again: true, lines: [['A', 2]] },
    ],
    owes: '3 A',
  },
  'an order of what no van carries': { order: [['S', 2]], owes: 'ask 2 S' },
  'what is ordered beyond a request': { order: [['S', 8]], requests: [[2, 'requested']], owes: 'ask 6 S' },
  'nothing once the distributor has declined': { order: [['S', 8]], requests: [[2, 'declined']], owes: '' },
  'what is ordered beyond one that came and was billed here': {
    order: [['S', 5]],
    paper: [{ lines: [['S', 2]] }],
    requests: [[2, 'fulfilled', 'billed']],
    owes: 'ask 3 S',
  },
  'what is ordered beyond a request and what was billed before it': {
    order: [['S', 8]],
    paper: [{ lines: [['S', 3]] }],
    requests: [[2, 'requested']],
    owes: 'ask 3 S',
  },
  'what has arrived, and the rest of it to be asked for': {
    order: [['S', 5]],
    requests: [[2, 'fulfilled']],
    owes: '2 S, ask 3 S',
  },
  'what has arrived on several lines, in their order': {
    order: [
      ['S', 2],
      ['S', 3],
    ],
    requests: [
      [1, 'fulfilled'],
      [2, 'fulfilled'],
      [1, 'requested'],
    ],
    owes: '2 S, 1 S, ask 1 S',
  },
  'nothing of what has arrived and lies elsewhere': {
    order: [['S', 6]],
    requests: [[6, 'fulfilled', 'away']],
    owes: '',
  },
  'nothing of what its paper has taken some of, and lies elsewhere': {
    order: [['S', 6]],
    paper: [{ lines: [['S', 2]] }],
    requests: [[4, 'fulfilled', 'billed, away']],
    owes: 'ask 2 S',
  },
  'what has come since some of it was billed': {
    order: [['S', 5]],
    paper: [{ lines: [['S', 2]] }],
    requests: [
      [2, 'fulfilled', 'billed'],
      [3, 'fulfilled'],
    ],
    owes: '3 S',
  },
  'nothing of what its store has turned down, but what it orders beyond that': {
    order: [
      ['A', 2],
      ['S', 9],
    ],
    requests: [
      [3, 'fulfilled', 'unwanted'],
      [2, 'fulfilled'],
      [2, 'requested'],
    ],
    owes: '2 A, 2 S, ask 2 S',
  },
  'what was ordered all the same after it was turned down, where nothing else serves that': {
    order: [['S', 9]],
    requests: [
      [3, 'fulfilled', 'kept'],
      [2, 'fulfilled'],
      [2, 'requested'],
    ],
    owes: '5 S, ask 2 S',
  },
  'nothing of what is turned down while it has asked for its own': {
    order: [['S', 3]],
    requests: [
      [3, 'fulfilled', 'kept'],
      [3, 'requested'],
    ],
    owes: '',
  },
  'nothing of what another call has billed since it was finished': {
    order: [['S', 2]],
    requests: [[2, 'fulfilled', 'sold since']],
    owes: '',
  },
  'what another call had billed before it was finished': {
    order: [['S', 2]],
    requests: [[2, 'fulfilled', 'sold before']],
    owes: 'ask 2 S',
  },
  'nothing that has arrived before its second set of paper': {
    order: [
      ['A', 2],
      ['S', 3],
    ],
    paper: [{ lines: [['A', 2]] }, { status: 'draft', again: true, lines: [['A', 2]] }],
    requests: [[3, 'fulfilled']],
    owes: '',
  },
}
