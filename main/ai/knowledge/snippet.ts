import { toldChapters } from '@shared/knowledge/lent-documents'
import { isFingerprintDocument, isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { cutText } from '@shared/values'

export const MAX_ITEM_KEYWORDS = 8

export const shortSnippet = (text: string) => cutText(text, 320, '…')

function referenceSnippetLength(document: KnowledgeDocument): number {
  if (isFingerprintDocument(document) || toldChapters(document)) return 3600
  return document.sourceType === 'reference-summary' || document.sourceType === 'reference-contract' ? 2400 : 1400
}

/** What a model gets to see of a document: the text of a reference, the summary of anything else. */
export function buildKnowledgeSnippet(document: KnowledgeDocument): string {
  const content = document.content.trim()
  const summary = document.summary.trim()
  if (!isReferenceDocument(document)) return shortSnippet(summary || content)
  return cutText(content || summary, referenceSnippetLength(document), '…')
}
