// Decoding, unpacking and cutting a whole book takes seconds, in which the host must go on saving.
import { serveWorker } from '@main/support/workers'
import { buildBookExportText } from '@shared/transfer/book-text'
import { buildChapterDocx } from './chapter-docx'
import { previewChapterText, previewOutlineText } from './previews'
import { readReferenceSource } from './reference-source'

const operations = {
  previewChapterText,
  previewOutlineText,
  readReferenceSource,
  buildBookExportText,
  buildChapterDocx,
}

export type TransferOperations = typeof operations

serveWorker(operations)
