// Finds the sheets in a workbook's archive, and has the spreadsheet program calculate the workbook again.
import { attribute } from './cells.ts'
import { entryText, readZip, type Archive, type Replaced } from './zip.ts'

/** The names of files in a workbook's archive. `chainPart` is its list of formulas. */
const workbookPart = 'xl/workbook.xml'
const relationsPart = 'xl/_rels/workbook.xml.rels'
const typesPart = '[Content_Types].xml'
const chainPart = 'xl/calcChain.xml'

/** The opening tags of all elements with this name. */
const elements = (text: string, name: string) => text.match(new RegExp(`<${name}\\s[^>]*>`, 'g')) ?? []

/** The name of the file, inside the workbook's archive, that holds the sheet `sheetName`; null if there is none. */
export async function sheetPart(bytes: Uint8Array<ArrayBuffer>, sheetName: string): Promise<string | null> {
  const archive = readZip(bytes)
  const [workbookXml, relations] = [await entryText(archive, workbookPart), await entryText(archive, relationsPart)]
  if (workbookXml === null || relations === null) return null
  const sheet = elements(workbookXml, 'sheet').find(tag => attribute(tag, 'name') === sheetName)
  const id = sheet && attribute(sheet, 'r:id')
  const relation = id && elements(relations, 'Relationship').find(tag => attribute(tag, 'Id') === id)
  const target = relation && attribute(relation, 'Target')
  if (!target) return null
  return target.startsWith('/') ? target.slice(1) : `xl/${target}`
}

export const runsheetPart = (bytes: Uint8Array<ArrayBuffer>): Promise<string | null> => sheetPart(bytes, 'Runsheet')

/** What may follow `calcPr`, the settings of the calculation: the order of these elements is fixed. */
const afterCalculation =
  /<(oleSize|customWorkbookViews|pivotCaches|smartTagPr|smartTagTypes|webPublishing|fileRecoveryPr|webPublishObjects|extLst)[\s>/]|<\/workbook>/

/**
 * Takes out the workbook's list of formulas, and has the spreadsheet program calculate the workbook when it is opened. The program then makes a new
 * list. With the old list, it would offer to repair the workbook if a figure has taken the place of a formula.
 */
export async function recalculation(archive: Archive): Promise<Replaced> {
  const replaced: Replaced = new Map()
  if (archive.entries.some(({ name }) => name === chainPart)) {
    replaced.set(chainPart, null)
    for (const [part, mention] of [
      [typesPart, /<Override\s[^>]*PartName\s*=\s*["']\/xl\/calcChain\.xml["'][^>]*\/>/],
      [relationsPart, /<Relationship\s[^>]*Target\s*=\s*["'](\/xl\/)?calcChain\.xml["'][^>]*\/>/],
    ] as const) {
      const text = (await entryText(archive, part))?.replace(mention, '')
      if (text?.includes('calcChain.xml')) throw new Error(`its list of formulas can't be taken out of ${part}`)
      if (text !== undefined) replaced.set(part, text)
    }
  }
  const workbookXml = await entryText(archive, workbookPart)
  if (workbookXml && !workbookXml.includes('fullCalcOnLoad')) {
    const calculateOnOpen = '<calcPr fullCalcOnLoad="1"'
    replaced.set(
      workbookPart,
      /<calcPr[\s/>]/.test(workbookXml)
        ? workbookXml.replace(/<calcPr(?=[\s/>])/, calculateOnOpen)
        : workbookXml.replace(afterCalculation, next => `${calculateOnOpen}/>${next}`),
    )
  }
  return replaced
}
