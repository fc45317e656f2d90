import { basename } from 'node:path'
import { splitReferenceTextForPlotGroups } from '@shared/reference-library/plot-text'
import { contractMetadataForQuickImport } from '@shared/reference-library/route'
import { spreadTabbedRows } from '@shared/transfer/outline-tables'
import { extractReferenceNovelContextFromText } from './analysis/reference-context'
import { readReferenceNovelTextFromFile } from './reading/read-text'

/** The text of a file and what can be said of it without a model. The tables of an outline are told unit by unit. */
export async function readReferenceSource(filePath: string, isOutline = false) {
  const file = await readReferenceNovelTextFromFile(filePath, 'short-drama', isOutline)
  const { fileType, extraction } = file
  const text = isOutline ? spreadTabbedRows(file.text, 'short-drama') : file.text
  const source = { fileName: basename(filePath), fileType }
  // The samples for a model are as large as the book, and stay in the worker.
  const { analysisChunks, analysisSample, ...context } = await extractReferenceNovelContextFromText(text, source)
  const contract = contractMetadataForQuickImport(text)
  // The author is told as many chapters as there will be plot nodes.
  const { units, hasBoundaries } = splitReferenceTextForPlotGroups(text, contract)
  const chapterCount = hasBoundaries ? units.length : context.chapterCount
  return {
    text,
    context: { ...context, chapterCount },
    contract,
    failedDocuments: extraction?.failedDocuments ?? [],
  }
}

export type ReferenceSourceText = Awaited<ReturnType<typeof readReferenceSource>>
