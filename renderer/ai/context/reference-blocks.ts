// What one reference work contributes to a prompt: its style, or its plot functions.
import { evenLimit } from '@shared/ai/context-budget'
import { BEAT_TYPES, READING_LABELS, STYLE_TYPES } from '@shared/knowledge/labels'
import { type PlaceInPlan, toldChapters, withLatestStyle, withPlotAtPlace } from '@shared/knowledge/lent-documents'
import { isFinalContract } from '@shared/knowledge/primary-style'
import { isStyleFingerprintKnowledgeDocument } from '@shared/knowledge/reference-documents'
import { IMPORT_OVERVIEW } from '@shared/knowledge/reference-works'
import type { KnowledgeDocument, KnowledgeSourceType, ReferenceWork } from '@shared/knowledge/types'
import { cutText, trimmedText, uniqueBy } from '@shared/values'

type Documents = readonly KnowledgeDocument[]
type AnalysisLine = [label: string, text: string | undefined]

const SNIPPET_LABELS: Partial<Record<KnowledgeSourceType, string>> = {
  ...READING_LABELS,
  'reference-contract': '完整契约',
}

function dedupeReferenceDocs(documents: Documents): KnowledgeDocument[] {
  return uniqueBy(
    documents,
    ({ id, metadata, sourceType, title, content }) =>
      id || trimmedText(metadata.documentKey) || `${sourceType}:${title}:${content.slice(0, 120)}`,
  )
}

function selectReferenceDocs(
  documents: Documents,
  allowedTypes: readonly KnowledgeSourceType[],
  maxCount: number,
  { preferStyleFingerprint = false } = {},
): KnowledgeDocument[] {
  return documents
    .filter(({ sourceType }) => allowedTypes.includes(sourceType))
    .map((document) => {
      const isPreferred = preferStyleFingerprint && isStyleFingerprintKnowledgeDocument(document)
      return { document, rank: isPreferred ? -1 : allowedTypes.indexOf(document.sourceType) }
    })
    .sort((a, b) => a.rank - b.rank)
    .slice(0, maxCount)
    .map(({ document }) => document)
}

function documentText(document: KnowledgeDocument): string {
  return (document.summary || document.content).trim()
}

function formatReferenceDocSnippet(documents: Documents, maxChars: number): string {
  const blocks: string[] = []
  let budget = maxChars
  // The two documents of a fingerprint tell different things.
  const fingerprints = documents.filter(isStyleFingerprintKnowledgeDocument)
  const fingerprintCap = Math.min(1600, evenLimit(fingerprints.map(documentText), maxChars))
  for (const document of documents) {
    if (budget <= 0) break
    const isFingerprint = isStyleFingerprintKnowledgeDocument(document)
    const cap = Math.min(budget, isFingerprint ? fingerprintCap : 700)
    const snippet = documentText(document).slice(0, cap).trim()
    if (!snippet) continue
    const label = isFingerprint ? '风格指纹' : (SNIPPET_LABELS[document.sourceType] ?? '旧版拆书')
    blocks.push(`【${label}｜${document.title}】\n${snippet}`)
    budget -= snippet.length
  }
  return blocks.join('\n\n')
}

function analysisText(lines: AnalysisLine[]): string {
  return lines.flatMap(([label, text]) => (text ? [`${label}：${text}`] : [])).join('\n')
}

function firstSummaryText(documents: Documents): string {
  const summary = documents.find(({ sourceType }) => sourceType === 'reference-summary')
  return summary ? documentText(summary).slice(0, 600).trim() : ''
}

function workBlock(work: ReferenceWork, text: string): string {
  return text && `【${work.title}】\n${text}`
}

export function formatReferenceWorkStyle(work: ReferenceWork, documents: Documents): string {
  const finished = withLatestStyle(dedupeReferenceDocs(documents).filter(isFinalContract))
  const selected = selectReferenceDocs(finished, STYLE_TYPES, 2, { preferStyleFingerprint: true })
  const { analysis } = work
  const fromAnalysis = analysisText([
    ['风格总述', analysis?.overview.replace(IMPORT_OVERVIEW, '')],
    ['句式特征', analysis?.sentenceStyle],
    ['对白策略', analysis?.dialogueRatio],
    ['节奏控制', analysis?.pacingControl],
    ['情绪表达', analysis?.emotionExpression],
    ['叙事视角', analysis?.narrativePerspective],
    ['风格规则', analysis?.styleRules.join('；')],
    ['仿写模板', analysis?.reusableStylePrompt],
    ['避免照搬', analysis?.avoidRules.join('；')],
  ])
  return workBlock(work, formatReferenceDocSnippet(selected, 1800) || fromAnalysis || firstSummaryText(finished))
}

/** The nodes of a plot, whole: the finest first, then the summaries of longer stretches for which there is room. */
function formatNodes(nodes: Documents, maxChars: number): string {
  const spanOf = (document: KnowledgeDocument) => {
    const { start = 0, end = 0 } = toldChapters(document) ?? {}
    return end - start
  }
  let room = maxChars
  return nodes
    .toSorted((a, b) => spanOf(a) - spanOf(b))
    .flatMap(({ title, content }, index) => {
      const block = `【${SNIPPET_LABELS['reference-beat-unit']}｜${title}】\n${content.trim()}`
      if (index > 0 && block.length > room) return []
      room -= block.length
      return cutText(block, maxChars, '…')
    })
    .join('\n\n')
}

export function formatReferenceWorkBeatPool(
  work: ReferenceWork,
  documents: Documents,
  { place, room }: { place?: PlaceInPlan; room: number },
): string {
  const plotDocuments = dedupeReferenceDocs(documents).filter((each) => !isStyleFingerprintKnowledgeDocument(each))
  const serving = withPlotAtPlace(plotDocuments, place)
  const nodes = place ? serving.filter(toldChapters) : []
  const told = formatNodes(nodes, room)
  const others = selectReferenceDocs(
    serving.filter((document) => !nodes.includes(document)),
    BEAT_TYPES,
    4,
  )
  const snippets = [told, formatReferenceDocSnippet(others, Math.min(1500, room - told.length))]
  const { analysis } = work
  const fromAnalysis = analysisText([
    ['桥段骨架', analysis?.plotOutline],
    ['节奏功能', analysis?.pacingControl],
    ['对白功能', analysis?.dialogueRatio],
    ['情绪推进', analysis?.emotionExpression],
    ['避免照搬', analysis?.avoidRules.join('；')],
  ])
  return workBlock(work, snippets.filter(Boolean).join('\n\n') || fromAnalysis || firstSummaryText(plotDocuments))
}
