import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { knowledgeDocumentCodec } from '@main/workspace/rows/library'
import { insertRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { KNOWLEDGE_DOCUMENT_SOURCE_TYPES, type KnowledgeDocument } from '@shared/knowledge/types'
import type { LongTextPublicationResult } from '@shared/long-text-decomposition/commands'
import { nowIso } from '@shared/values'
import { z } from 'zod'
import { hash } from '../hash'
import { publishedDocumentIds, readDocument } from './documents'

const MAX_REQUEST_BYTES = 32 * 1024 * 1024

const id = z.string().refine((text) => /^(?!\s)[^\0]{1,256}(?<!\s)$/.test(text), 'ID无效')

/** The request is hashed with its members in this order. */
const requestSchema = z.strictObject({
  projectId: id,
  jobId: id,
  resultId: id,
  publicationId: id,
  sourceHash: id,
  referenceWorkId: id,
  documents: z
    .array(
      z.strictObject({
        title: z.string().min(1).max(2000),
        sourceType: z.enum(KNOWLEDGE_DOCUMENT_SOURCE_TYPES.filter((type) => type.startsWith('reference-'))),
        sourceLabel: z.string().max(2000),
        content: z.string().min(1).max(10_000_000),
        summary: z.string().max(100_000).optional(),
        keywords: z.array(z.string().max(500)).max(500).optional(),
        metadata: z.record(z.string(), z.unknown()).optional(),
      }),
    )
    .min(1)
    .max(500),
})

type CheckedRequest = z.infer<typeof requestSchema>
export type PublicationRequest = Omit<CheckedRequest, 'documents'> & { documents: readonly unknown[] }

function toKnowledgeDocuments(request: CheckedRequest, committedAt: string): KnowledgeDocument[] {
  return request.documents.map(({ summary = '', keywords = [], metadata = {}, ...document }, ordinal) => {
    const documentId = `ltd-knowledge-${hash([request.publicationId, ordinal]).slice(0, 40)}`
    const { projectId: _projectId, contractStatus, ...own } = metadata
    return {
      ...document,
      id: documentId,
      projectId: '',
      summary,
      keywords,
      metadata: {
        ...own,
        referenceWorkId: request.referenceWorkId,
        documentKey: `long-text::${documentId}`,
        longTextPublicationId: request.publicationId,
        longTextJobId: request.jobId,
        longTextResultId: request.resultId,
        longTextSourceHash: request.sourceHash,
        reviewRequired: false,
        contractStatus: !contractStatus || contractStatus === 'complete' ? 'partial' : contractStatus,
      },
      createdAt: committedAt,
      updatedAt: committedAt,
    }
  })
}

function writePublication(db: SqliteDatabase, request: CheckedRequest, requestHash: string): string {
  const { publicationId, projectId, jobId, resultId, sourceHash, referenceWorkId } = request
  const committedAt = nowIso()
  statement(
    db,
    `INSERT INTO long_text_publications
      (publication_id, project_id, job_id, result_id, source_hash, reference_work_id, request_hash, committed_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(publicationId, projectId, jobId, resultId, sourceHash, referenceWorkId, requestHash, committedAt)
  const link = statement(db, 'INSERT INTO long_text_publication_documents VALUES (?, ?, ?)')
  for (const [ordinal, document] of toKnowledgeDocuments(request, committedAt).entries()) {
    if (readDocument(db, document.id)) throw new Error('发布目标ID与已有知识冲突，拒绝覆盖人工内容')
    insertRow(db, TABLES.knowledgeDocuments, knowledgeDocumentCodec.toRow(document))
    link.run(publicationId, document.id, ordinal)
  }
  return committedAt
}

/** All or nothing. A repeat answers the first outcome, and brings no deleted document back. */
export function publishReferenceDocuments(db: SqliteDatabase, input: PublicationRequest): LongTextPublicationResult {
  const parsed = requestSchema.safeParse(input)
  if (!parsed.success) throw new Error(`知识发布请求无效：${z.prettifyError(parsed.error)}`)
  const request = parsed.data
  const text = JSON.stringify(request)
  if (Buffer.byteLength(text) > MAX_REQUEST_BYTES) throw new Error('知识发布超过本次受控批次预算，请拆分结果')
  const requestHash = hash(text)
  const { publicationId, projectId, jobId, resultId, referenceWorkId } = request

  return inTransaction(db, () => {
    if (!statement(db, 'SELECT 1 FROM projects WHERE id = ?').get(projectId)) {
      throw new Error('项目不存在，不能发布过期结果')
    }
    if (!statement(db, 'SELECT 1 FROM reference_works WHERE id = ?').get(referenceWorkId)) {
      throw new Error('参考作品已删除或不存在，不能发布过期结果')
    }
    const earlier = statement(db, 'SELECT * FROM long_text_publications WHERE publication_id = ?').get(publicationId)
    if (earlier && earlier.request_hash !== requestHash) throw new Error('publicationId已对应不同结果／项目，拒绝覆盖')
    const committedAt = earlier ? String(earlier.committed_at) : writePublication(db, request, requestHash)

    const documentIds = publishedDocumentIds(db, publicationId)
    const documents = documentIds.flatMap((documentId) => readDocument(db, documentId) ?? [])
    const missingDocumentIds = documentIds.filter((documentId) => !documents.some((kept) => kept.id === documentId))
    const replayed = earlier !== undefined
    return {
      publicationId,
      projectId,
      jobId,
      resultId,
      referenceWorkId,
      committedAt,
      documents,
      missingDocumentIds,
      replayed,
    }
  })
}
