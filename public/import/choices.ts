// Which file is read, with its prices or without, and from which day these count.
import { boxOf } from '../page/index.ts'
import { loadXlsx, rnToday } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { dropReading, handleFile, readAgain } from './preview/file.ts'
import { showImpossible } from './preview/preview.ts'

const isTooEarly = () => boxOf('from').validity.rangeUnderflow

/** The date counts only with prices. */
function syncFrom(): void {
  const withPricing = boxOf('pricing').checked
  $('fromRow').hidden = !withPricing
  if (withPricing && (!boxOf('from').value || isTooEarly())) boxOf('from').value = rnToday()
}

export function wireChoices(): void {
  syncFrom()
  // A failure is told when a file comes that needs it.
  loadXlsx().catch(() => {})
  wireDrop()
  boxOf('pricing').addEventListener('change', () => {
    syncFrom()
    readAgain()
  })
  boxOf('from').addEventListener('change', () => {
    if (!isTooEarly()) return readAgain()
    dropReading()
    showImpossible('Prices cannot take effect before 1900-01-01.')
  })
  $('again').addEventListener('click', () => {
    dropReading()
    boxOf('file').value = ''
    $('preview').hidden = true
    $('drop').focus()
  })
}

function wireDrop(): void {
  const drop = $('drop')
  const picker = boxOf('file')
  const take = (file: File | undefined) => {
    if (file) void handleFile(file)
  }
  drop.addEventListener('click', () => {
    // The same file may be chosen again.
    picker.value = ''
    picker.click()
  })
  picker.addEventListener('change', () => take(picker.files?.[0]))
  // A file that misses the area would open in place of the page.
  for (const type of ['dragover', 'drop'] as const) document.addEventListener(type, event => event.preventDefault())
  document.addEventListener('dragover', event => drop.classList.toggle('over', drop.contains(event.target as Node)))
  document.addEventListener('drop', event => {
    drop.classList.remove('over')
    if (drop.contains(event.target as Node) && !drop.matches(':disabled')) take(event.dataTransfer?.files[0])
  })
}
