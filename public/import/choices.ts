// The controls with which a person chooses what is imported: the file, whether its prices are read, and from which day they count.
import { acceptFiles, boxOf } from '../page/index.ts'
import { loadXlsx, rnToday } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { dropReading, handleFile, readAgain } from './preview/file.ts'
import { showImpossible } from './preview/preview.ts'

/** Says beside the box for the day whether that is today. An empty box means today, too. */
function noteToday(): void {
  $('isToday').hidden = ![rnToday(), ''].includes(boxOf('from').value)
}

const isTooEarly = () => boxOf('from').validity.rangeUnderflow

/** Shows the box for the day from which prices count only if prices are imported. Sets it to today if the day is missing or too early. */
function syncFrom(): void {
  const withPricing = boxOf('pricing').checked
  $('fromRow').hidden = !withPricing
  if (withPricing && (!boxOf('from').value || isTooEarly())) boxOf('from').value = rnToday()
  noteToday()
}

export function wireChoices(): void {
  syncFrom()
  // Fetches the spreadsheet library ahead of the first file. If that fails, the reading of the file says so.
  loadXlsx().catch(() => {})
  acceptFiles($('drop'), boxOf('file'), ([file]) => handleFile(file!))
  boxOf('pricing').addEventListener('change', () => {
    syncFrom()
    readAgain()
  })
  boxOf('from').addEventListener('change', () => {
    noteToday()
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
