import { html } from '../../theme/index.ts'
import type { Guide } from '../guide.ts'

export const driver: Guide = {
  name: 'Driver',
  intro:
    'Your round is a list of stores. At each one you hand over the boxes, have it signed for, and complete the delivery.',
  sections: [
    {
      id: 'round',
      img: 'wh-delivery',
      cap: 'One stop of the round.',
      h: 'Work your round, stop by stop',
      page: 'warehouse.html',
      tab: 'Warehouse › Deliveries',
      steps: [
        html`Open <b>Deliveries</b>, tap a store and check the boxes against its lines. If the warehouse has not done so, press <kbd>Mark pulled</kbd>. A store that gets OEM parts, too, is on the list twice: have both signed, and complete both.`,
        html`At the counter, type the number into <b>Customer PO</b> if they hand you one.`,
        html`Press <kbd>Take signature</kbd>, enter the name at the counter and let them sign. If they signed the printed copy in ink, press <kbd>Signed on paper</kbd> instead.`,
        html`Press <kbd>Save signature</kbd>, then <kbd>Complete delivery</kbd>. Only that marks it delivered.`,
        html`If the store wants a copy, press <kbd>Print</kbd>. Is it grey? Then your distributor keeps prices off your screen, and the office prints the copy ahead of the run.`,
      ],
      know: [
        'Signing and completing need signal. Without it the signature stays in its box: press Save signature again when the signal is back.',
        'A PO that comes after Complete delivery is typed in on the Invoices page, by the office or a rep who may.',
        'You see prices only where your distributor lets drivers see them.',
        'Once it is signed for, the quantities stay as they are. Is something missing? Press Short pick before the signature. Where you see no prices, call the warehouse instead, and open the delivery again before the store signs: a signature for the old quantities is refused.',
        'They don’t take everything? Press Short pick before the signature, enter what they keep, and say that the rest comes back to the warehouse.',
        'They take nothing at all? Take the boxes back, press Not pulled after all, and call the territory’s rep. Unless the delivery is voided, the warehouse packs it again.',
        'A stop that the rep has taken over stays on your list until the next working day: its boxes go back to the warehouse.',
        'Signed for the wrong delivery? Don’t complete it: the territory’s rep or your distributor admin clears the signature, on the Invoices page.',
        'Change the password that you were given: tap your name at the top.',
      ],
    },
  ],
}
