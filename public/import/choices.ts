// Which file is read, with its prices or without, and from which day these count.
import { boxOf, takesFiles } from '../page/index.ts'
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
  takesFiles($('drop'), boxOf('file'), ([file]) => handleFile(file!))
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
