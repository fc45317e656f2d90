/*
 * Lets accounts publish, list, fetch and take down packages of analysed books on one shared shelf.
 * A submission is parsed only to check it and to derive its catalogue entry; the shelf gets the
 * uploaded bytes as they came. The original text is an optional second part of the form and has
 * its own route for reading.
 */
import { isAdaptationRunDocument } from '@shared/adaptation/run-document'
import { compareReferenceAssetDocuments, viewKnowledgeDocument } from '@shared/knowledge/document-view'
import { normalizeKnowledgeDocuments } from '@shared/knowledge/documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { DeconstructionCatalogEntry } from '@shared/reference-library/cloud-types'
import { asRecord, nowIso, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import type { BookShelf } from '../deconstruction/shelf'
import { Refusal } from '../http'
import { type Route, route } from '../route'

const ROOT = '/api/deconstruction'

/**
 * Gives undefined for a part that is absent or sent as plain text, so the caller can demand the
 * package and leave the original optional.
 */
async function bytesOf(form: FormData, part: string): Promise<Buffer | undefined> {
  const file = form.get(part)
  return file instanceof Blob ? Buffer.from(await file.arrayBuffer()) : undefined
}

/** The book as the catalogue lists it. Everything is taken from the package. */
function describe(pack: UnknownRecord, packageSize: number): DeconstructionCatalogEntry {
  // The normalised list can be empty, so `work` may be undefined and is read with `?.` below.
  const [work] = normalizeReferenceWorks([pack.referenceWork])
  const documents = normalizeKnowledgeDocuments(pack.knowledgeDocuments)
  // The work's own overview may still say that it was only imported.
  const [leading] = documents.toSorted(compareReferenceAssetDocuments)
  // The work may stand beside it as a book without an adaptation.
  const adaptation = documents.find(isAdaptationRunDocument)
  // The summary is the first of four candidates that is not empty; `||` lets an empty text fall
  // through where `??` would keep it. `documentCount` includes the chunks: 12 documents of which
  // 10 are chunks give 12 and 10.
  return {
    cloudBookId: trimmedText(pack.cloudBookId),
    title: work?.title,
    source: work?.source,
    fileName: work?.fileName,
    status: 'published',
    summary:
      adaptation?.summary ||
      (leading && viewKnowledgeDocument(leading).preview) ||
      work?.analysis?.overview ||
      work?.notes,
    hasFingerprint: work?.metadata.hasFingerprint === true,
    documentCount: documents.length,
    chunkCount: documents.filter(({ sourceType }) => sourceType === 'reference-chunk').length,
    characterCount: work?.analysis?.characterCount ?? 0,
    packageSize,
    originalAttachment: { exists: asRecord(pack.originalAttachment).exists === true },
    updatedAt: nowIso(),
  }
}

/** The library of taken-apart works, which is the same for all accounts. */
export function deconstructionRoutes(shelf: BookShelf): Route[] {
  return [
    route('GET', `${ROOT}/catalog`, ({ answer }, account) => answer.json({ catalog: shelf.list(account.id) })),
    route('POST', `${ROOT}/submissions`, async ({ request: { form }, answer }, account) => {
      const bytes = await bytesOf(form, 'package')
      const pack = asRecord(parseJson(bytes?.toString()))
      // One test turns away both a form without a package and a package that names no book, before
      // anything reaches the shelf.
      if (!bytes || !trimmedText(pack.cloudBookId)) throw new Refusal(400, '上传内容不是拆书包')
      const original = await bytesOf(form, 'original')
      const entry = describe(pack, bytes.length)
      await shelf.publish(account.id, { entry, package: bytes, original })
      const { cloudBookId } = entry
      // `contentHash` is repeated from the package, not computed here.
      await answer.json({ cloudBookId, contentHash: pack.contentHash, originalUploaded: original !== undefined })
    }),
    route('GET', `${ROOT}/books/:id/package`, async ({ params: { id = '' }, answer }) => {
      const bytes = await shelf.readPackage(id)
      if (!bytes) throw new Refusal(404, '拆书包文件已丢失')
      await answer.send(200, 'application/json; charset=utf-8', bytes)
    }),
    route('POST', `${ROOT}/books/:id/original-token`, async ({ params: { id = '' }, answer }) => {
      const bytes = await shelf.readOriginal(id)
      if (!bytes) throw new Refusal(404, '这个拆书包没有附带原文')
      // Despite the path, the answer holds no token but the whole original, decoded as UTF-8.
      await answer.json({ content: bytes.toString() })
    }),
    route('DELETE', `/api/admin/deconstruction/books/:id`, async ({ params: { id = '' }, answer }, account) => {
      await shelf.takeDown(account.id, id)
      await answer.json({ success: true })
    }),
  ]
}
