// Short walks that once led to a fault, one for each cause. When `npm run soak` finds a new fault, it prints its walk in this form.
import type { Walk } from './walk.ts'

export const known: Record<string, Walk> = {
  'a finished call opened without signal, right after its signature': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'FEW', n: 2 },
      { do: 'raise', lost: true },
      { do: 'signSubmit', n: 1 },
      { do: 'away' },
      { do: 'noSale' },
      { do: 'back' },
      { do: 'reload' },
    ],
  },
  'a call saved after its held documents were submitted': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'B', n: 3 },
      { do: 'raise', unheard: true },
      { do: 'order', part: 'B', n: 2 },
      { do: 'raise', unheard: true },
      { do: 'signSubmit', n: 0, other: true },
      { do: 'save' },
      { do: 'reload' },
    ],
  },
  'an order typed after held documents were submitted, when their count was sent already': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'B', n: 3 },
      { do: 'raise', lost: true, unheard: true },
      { do: 'save', other: true },
      { do: 'raise', lost: true },
      { do: 'signSubmit', n: 0 },
      { do: 'order', part: 'B', n: 5 },
      { do: 'reload' },
    ],
  },
  'a call cancelled after its held documents were submitted': {
    store: 'cod',
    acts: [
      { do: 'order', part: '0470', n: 3 },
      { do: 'order', part: '470', n: 5 },
      { do: 'raise', lost: true, unheard: true },
      { do: 'signSubmit', n: 1, other: true },
      { do: 'discard' },
      { do: 'reload' },
    ],
  },
  'a special order that arrived before its call was billed again': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'PROMO', n: 2 },
      { do: 'order', part: 'SPECIAL', n: 3 },
      { do: 'raise' },
      { do: 'signSubmit', other: true },
      { do: 'arrive', other: true },
      { do: 'past', lost: true },
    ],
  },
  'more ordered on a call that was billed twice on purpose': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'raise' },
      { do: 'signSubmit' },
      { do: 'past' },
      { do: 'order', part: 'A', n: 3 },
      { do: 'raise' },
    ],
  },
  'a special order taken back on the sheet': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'SPECIAL', n: 3 },
      { do: 'raise' },
      { do: 'order', part: 'SPECIAL', n: 0 },
      { do: 'save' },
    ],
  },
  'typed under one of two spellings of a part': {
    store: 'plain',
    acts: [{ do: 'order', part: '0470', n: 3 }, { do: 'save' }, { do: 'order', part: '0470', n: -2 }, { do: 'reload' }],
  },
  'typed under both spellings of a part': {
    store: 'plain',
    acts: [
      { do: 'order', part: '0470', n: 2 },
      { do: 'order', part: '470', n: 3 },
      { do: 'reload' },
      { do: 'save' },
      { do: 'reload' },
    ],
  },
  'a draft deleted for its new price, as the page advises': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'OEM', n: 12 },
      { do: 'raise' },
      { do: 'signSubmit', n: 1, other: true },
      { do: 'price', part: 'A', n: 2 },
      { do: 'save' },
      { do: 'deleteDraft' },
    ],
  },
  'one of two signed documents voided': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'OEM', n: 12 },
      { do: 'raise' },
      { do: 'signSubmit' },
      { do: 'void' },
    ],
  },
  'more ordered on a call with a signed document': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'OEM', n: 12 },
      { do: 'raise' },
      { do: 'signSubmit', other: true },
      { do: 'order', part: 'A', n: 5 },
      { do: 'raise' },
      { do: 'signSubmit' },
    ],
  },
  'a special order withdrawn': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'SPECIAL', n: 2 },
      { do: 'raise' },
      { do: 'withdraw' },
      { do: 'signSubmit' },
    ],
  },
  'a special order taken without signal': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'SPECIAL', n: 2 },
      { do: 'away' },
      { do: 'raise' },
      { do: 'signSubmit' },
      { do: 'back' },
    ],
  },
  'the OEM slip signed before the invoice at a COD store': {
    store: 'cod',
    acts: [
      { do: 'order', part: 'OEM', n: 12 },
      { do: 'raise' },
      { do: 'order', part: 'A', n: 3 },
      { do: 'raise' },
      { do: 'raise' },
      { do: 'signSubmit' },
    ],
  },
  'no sale where something was sold': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'B', n: -1 },
      { do: 'raise' },
      { do: 'signSubmit', other: true },
      { do: 'order', part: 'A', n: 0 },
      { do: 'noSale' },
    ],
  },
  'an order lowered below its signed document, then billed': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'SPECIAL', n: 1 },
      { do: 'raise' },
      { do: 'sign' },
      { do: 'order', part: 'A', n: 0 },
      { do: 'raise' },
    ],
  },
  'goods of another kind on a throw-away call': {
    store: 'throw',
    acts: [
      { do: 'order', part: 'PROMO', n: 3 },
      { do: 'raise' },
      { do: 'order', part: 'A', n: 2 },
      { do: 'raise' },
      { do: 'signSubmit' },
    ],
  },
  'a call discarded after its special order was requested': {
    store: 'plain',
    acts: [{ do: 'order', part: 'SPECIAL', n: 2 }, { do: 'raise' }, { do: 'discard' }],
  },
  'an order set to 0 and back on a call with a signed document': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'OEM', n: 12 },
      { do: 'raise' },
      { do: 'signSubmit', other: true },
      { do: 'order', part: 'A', n: 5 },
      { do: 'save' },
      { do: 'signSubmit' },
      { do: 'past' },
      { do: 'order', part: 'A', n: 0 },
      { do: 'save' },
      { do: 'order', part: 'A', n: 5 },
      { do: 'save' },
    ],
  },
  'calls merged after a special order was requested': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'SPECIAL', n: 2 },
      { do: 'raise' },
      { do: 'another', part: 'A', n: 1 },
      { do: 'merge' },
      { do: 'raise' },
    ],
  },
  'more of a special order than was requested': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 1 },
      { do: 'order', part: 'SPECIAL', n: 2 },
      { do: 'raise' },
      { do: 'order', part: 'SPECIAL', n: 8 },
      { do: 'order', part: 'B', n: -1 },
      { do: 'raise' },
      { do: 'signSubmit' },
    ],
  },
  'a draft deleted beside a signed document': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'OEM', n: 12 },
      { do: 'raise' },
      { do: 'signSubmit', other: true },
      { do: 'deleteDraft' },
    ],
  },
  'a special order requested on a finished call': {
    store: 'plain',
    acts: [
      { do: 'order', part: 'A', n: 2 },
      { do: 'order', part: 'SPECIAL', n: 2 },
      { do: 'raise' },
      { do: 'withdraw' },
      { do: 'signSubmit' },
      { do: 'past' },
    ],
  },
}
