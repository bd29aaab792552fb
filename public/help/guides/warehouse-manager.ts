import { html } from '../../theme/index.ts'
import type { Guide } from '../guide.ts'

export const warehouseManager: Guide = {
  name: 'Warehouse manager',
  intro:
    'Reps ask for loads, stores wait for deliveries, and the building has to know what it holds. Everything you need is on the Warehouse tab.',
  sections: [
    {
      id: 'loads',
      img: 'wh-queue',
      cap: 'Loads to pull, and the deliveries under them.',
      h: 'Pull a rep’s load',
      page: 'warehouse.html',
      tab: 'Warehouse',
      steps: [
        html`Open <b>Loads to pull</b> and tap a load. <kbd>Print</kbd> gives you its sheet to carry along the shelves.`,
        html`Type what you really pulled where it differs. <kbd>Save and stop</kbd> keeps your numbers until you come back; <kbd>Mark pulled</kbd> tells the rep that it is ready.`,
        html`Something more goes along? Type the part and how many beside <b>Additions to Load</b> and press <kbd>Add to this load</kbd>. What was added, by you or because a special order came in, is listed below the sheet until you press <kbd>Mark these pulled</kbd>.`,
        html`Somebody else goes over it and presses <kbd>Verify</kbd>. That puts it on the rep’s van.`,
      ],
      know: [
        'Nobody verifies their own pull. If you are alone in the warehouse, your distributor admin does, on the same tab.',
        'A load marked “discard asked” is one that its rep no longer wants: open it, press “Discard this load” and put back what was pulled.',
        'Once a load is on the van, it is off the building’s stock and folds away under its date. Until then you can still correct what you pulled.',
        'Where your distributor has reps check their loads in, a verified load is on the van when its rep has received it.',
        'By keyboard, press Tab for the next box in a list, and Alt with the Down key for the buttons beside a box.',
        'Change the password that you were given: tap your name at the top.',
      ],
    },
    {
      id: 'deliveries',
      h: 'Pull a delivery',
      page: 'warehouse.html',
      tab: 'Warehouse',
      steps: [
        html`Open <b>Deliveries</b>, tap a store and pull what its document lists.`,
        html`Not enough on the shelf? Press <kbd>Short pick</kbd>, enter what there is and press <kbd>Record it</kbd>. The invoice follows.`,
        html`Press <kbd>Mark pulled</kbd>. The delivery is now on the driver’s round, and <kbd>Print</kbd> gives you its sheet. Pressed by mistake? <kbd>Not pulled after all</kbd> takes it back.`,
      ],
      know: ['Deliveries that ride on a rep’s load are on that load’s sheet, each boxed for its store.'],
    },
    {
      id: 'whstock',
      h: 'Count the building and receive what comes in',
      page: 'warehouse.html',
      tab: 'Warehouse › Warehouse stock',
      steps: [
        html`Press <kbd>Open the warehouse's stock</kbd>. “Count inventory” there is for the shelves: type what you find, leave blank what you didn’t count, and post it.`,
        html`An order from the supplier has come? On the same page press “Receive it” beside the order, correct what came up short, and post it. Special orders that came with it go onto their rep’s load by themselves.`,
        html`Press <kbd>Build a stock order</kbd> for what to buy: the loads and deliveries of the coming weeks and the special orders, less what the building has to spare. It doesn’t count what is already on its way. “Copy” the list for your supplier: “Place the order” sends nothing.`,
      ],
      know: [
        'Count the building before its first load, or its stock goes below zero.',
        'Loads come off the building’s stock by themselves once they are on a van. Deliveries come off once they are completed: one that is “signed, not completed” still waits for the driver to press Complete delivery.',
      ],
    },
  ],
}
