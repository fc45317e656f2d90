import { collapseWhitespace } from '@shared/text/plain-text'
import { cachedFor, finiteNumber, trimmedText } from '@shared/values'
import { isProjectKnowledgeSource } from './documents'
import { formatKnowledgeDateTime, resolveKnowledgeSourceTypeLabel } from './labels'
import type { KnowledgeDocument } from './types'

/** A document as the library shows it. */
export interface KnowledgeDocumentView {
  document: KnowledgeDocument
  sourceScope: 'project' | 'reference'
  sourceScopeLabel: string
  sourceTypeLabel: string
  sourceLabelText: string
  preview: string
  updatedAtLabel: string
  /** This and the next are empty when it belongs to no such group. */
  duplicateGroupId: string
  conflictGroupId: string
}

const PREVIEW_LENGTH = 160
const MARKDOWN_MARKS = /^ {0,3}(?:#{1,6}|[-*+>])\s+|\*\*|__|`/gm

/** 0 for a missing or unreadable time, which sorts it as the oldest. */
export function instantOf(time: string | undefined): number {
  return Date.parse(time ?? '') || 0
}

/** The instants of a document, which sorting asks for again and again. */
export const documentInstants = cachedFor(({ createdAt, updatedAt }: KnowledgeDocument) => ({
  created: instantOf(createdAt),
  updated: instantOf(updatedAt),
}))

const compareText = (a: string, b: string) => (a < b ? -1 : Number(a > b))

/** Newest first. */
export function compareKnowledgeDocuments(a: KnowledgeDocument, b: KnowledgeDocument): number {
  const [left, right] = [documentInstants(a), documentInstants(b)]
  return right.updated - left.updated || right.created - left.created || compareText(b.id, a.id)
}

const KIND_PRIORITIES: Partial<Record<KnowledgeDocument['sourceType'], number>> = {
  'reference-contract': 0,
  'reference-style-profile': 1,
  'reference-emotion-module': 2,
  'reference-rhythm-index': 3,
  'reference-summary': 4,
  'reference-beat-unit': 5,
}
const kindPriority = ({ sourceType }: KnowledgeDocument) => KIND_PRIORITIES[sourceType] ?? 10
const chunkOrder = ({ metadata }: KnowledgeDocument) => finiteNumber(metadata.chunkOrder) ?? 0

/** What sums up a work first, then its parts in reading order. */
export function compareReferenceAssetDocuments(a: KnowledgeDocument, b: KnowledgeDocument): number {
  return (
    kindPriority(a) - kindPriority(b) ||
    chunkOrder(a) - chunkOrder(b) ||
    documentInstants(a).created - documentInstants(b).created ||
    compareText(a.id, b.id)
  )
}

/** The view of a document that belongs to no group. */
export const viewKnowledgeDocument = cachedFor((document: KnowledgeDocument): KnowledgeDocumentView => {
  const isOfProject = isProjectKnowledgeSource(document.sourceType)
  const text = (document.summary.trim() || document.content).slice(0, PREVIEW_LENGTH * 2)
  return {
    document,
    sourceScope: isOfProject ? 'project' : 'reference',
    sourceScopeLabel: isOfProject ? '项目知识' : '拆书知识',
    sourceTypeLabel: resolveKnowledgeSourceTypeLabel(document.sourceType),
    sourceLabelText: document.sourceLabel.trim() || trimmedText(document.metadata.sourceTitle) || '未标注来源',
    preview: collapseWhitespace(text.replace(MARKDOWN_MARKS, '')).slice(0, PREVIEW_LENGTH),
    updatedAtLabel: formatKnowledgeDateTime(document.updatedAt),
    duplicateGroupId: '',
    conflictGroupId: '',
  }
})
