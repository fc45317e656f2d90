import { basename } from 'node:path'
import { contractMetadataForQuickImport } from '@shared/reference-library/route'
import { extractReferenceNovelContextFromText } from './analysis/reference-context'
import { readReferenceNovelTextFromFile } from './reading/read-text'

/** The text of a file and what can be said of it without a model. */
export async function readReferenceSource(filePath: string) {
  const { text, fileType } = await readReferenceNovelTextFromFile(filePath)
  const source = { fileName: basename(filePath), fileType }
  // The samples for a model are as large as the book, and stay in the worker.
  const { analysisChunks, analysisSample, ...context } = await extractReferenceNovelContextFromText(text, source)
  return { text, context, contract: contractMetadataForQuickImport(text) }
}

export type ReferenceSourceText = Awaited<ReturnType<typeof readReferenceSource>>
