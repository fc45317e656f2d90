// What a quick style analysis leaves behind: knowledge documents, a suggested writing style, and the chunk results
// as text for the analysis of the whole work.
// It has no caller in the studio: it stands ready for programs that build on the host.
import type { ReferenceNovelContext } from '@main/transfer/analysis/reference-context'
import type { ReferenceChunkAnalysis } from '@shared/ai/tasks/reference'
import type { KnowledgeDocument, ReferenceWorkAnalysis } from '@shared/knowledge/types'
import { contractMetadataForQuickImport } from '@shared/reference-library/route'
import { uniqueId, uniqueTrimmedList } from '@shared/values'

interface AnalysedChunk {
  label: string
  characterCount: number
  result: ReferenceChunkAnalysis
}

interface Owner {
  projectId?: string
  referenceWorkId?: string
}

const MISSING = '待补充'
const MAX_KEYWORDS = 20
/** Past this length a work is a long novel, whatever follows. */
const MAX_FILLER = 21_000

const CHUNK_LINES = [
  ['局部概括', 'overview'],
  ['桥段功能', 'plotFunction'],
  ['钩子设计', 'hookDesign'],
  ['信息释放', 'informationRelease'],
  ['人物位移', 'characterShift'],
  ['张力走势', 'tensionCurve'],
  ['句式特征', 'sentenceStyle'],
  ['对白职责', 'dialogueRatio'],
  ['节奏控制', 'pacingControl'],
  ['情绪表达', 'emotionExpression'],
] as const

const optionalList = (label: string, entries: readonly string[], separator: string): string[] =>
  entries.length ? [`${label}：${entries.join(separator)}`] : []

/** Stands for the length of the whole work without carrying its text. */
function routingSample({ analysisSample, excerpt, characterCount }: ReferenceNovelContext): string {
  const missing = Math.max(0, characterCount - analysisSample.length)
  return `${analysisSample || excerpt}\n${'字'.repeat(Math.min(missing, MAX_FILLER))}`
}

function summaryContent(title: string, context: ReferenceNovelContext, analysis: ReferenceWorkAnalysis): string {
  return [
    `作品：${title}`,
    `风格总述：${analysis.overview}`,
    `句式特征：${analysis.sentenceStyle}`,
    `对白策略：${analysis.dialogueRatio}`,
    `节奏控制：${analysis.pacingControl}`,
    `情绪表达：${analysis.emotionExpression}`,
    `叙事视角：${analysis.narrativePerspective}`,
    ...optionalList('关键词', context.topKeywords, '、'),
    ...optionalList('风格规则', analysis.styleRules, '；'),
    ...optionalList('避免照搬', analysis.avoidRules, '；'),
    `剧情骨架：${analysis.plotOutline}`,
    `仿写模板：${analysis.reusableStylePrompt}`,
  ].join('\n')
}

/** The summary of the work first, then one document for each chunk, analysed or not. */
export function buildImportedReferenceKnowledgeDocuments(
  title: string,
  context: ReferenceNovelContext,
  analysis: ReferenceWorkAnalysis,
  chunkResults: readonly Partial<AnalysedChunk>[],
  importedAt: string,
  owner: Owner = {},
): KnowledgeDocument[] {
  const { fileName, fileType } = context
  const projectId = owner.projectId?.trim() ?? ''
  const referenceWorkId = owner.referenceWorkId?.trim()
  const shared = { projectId, createdAt: importedAt, updatedAt: importedAt }
  const origin = {
    ...contractMetadataForQuickImport(routingSample(context)),
    ...(projectId && { projectId }),
    ...(referenceWorkId && { referenceWorkId }),
    sourceTitle: title,
    fileName,
    fileType,
  }
  const documentKey = (...parts: string[]) =>
    ['reference-quick', referenceWorkId || title || 'unknown-reference', ...parts].join('::')

  const summary: KnowledgeDocument = {
    ...shared,
    id: uniqueId('knowledge-reference-summary'),
    title: `${title}｜拆书总纲`,
    sourceType: 'reference-summary',
    sourceLabel: fileName,
    content: summaryContent(title, context, analysis),
    summary: analysis.overview,
    keywords: uniqueTrimmedList([...context.topKeywords, ...analysis.styleRules], { maxItems: MAX_KEYWORDS }),
    metadata: {
      ...origin,
      characterCount: context.characterCount,
      chapterCount: context.chapterCount,
      metrics: context.metrics,
      styleRules: analysis.styleRules,
      avoidRules: analysis.avoidRules,
      documentKey: documentKey('summary'),
    },
  }

  const chunks = context.analysisChunks.map((chunk, index): KnowledgeDocument => {
    const { id, label, order, text, characterCount, topKeywords, metrics } = chunk
    const result = chunkResults[index]?.result
    const styleRules = result?.styleRules ?? []
    const plotFunction = result?.plotFunction ?? ''
    return {
      ...shared,
      id: uniqueId('knowledge-reference-chunk'),
      title: `${title}｜${label}`,
      sourceType: 'reference-chunk',
      sourceLabel: `${fileName} / ${label}`,
      content: [
        `分块：${label}`,
        ...CHUNK_LINES.map(([name, key]) => `${name}：${result?.[key] || MISSING}`),
        ...optionalList('局部可复用规则', styleRules, '；'),
        ...optionalList('关键词', topKeywords, '、'),
      ].join('\n'),
      summary: `${label}｜${plotFunction || '局部风格分块'}｜${result?.overview || '待补充拆书结论'}`,
      keywords: uniqueTrimmedList([...topKeywords, plotFunction, ...styleRules], { maxItems: MAX_KEYWORDS }),
      metadata: {
        ...origin,
        chunkId: id,
        chunkLabel: label,
        chunkOrder: order,
        characterCount,
        metrics,
        rawText: text,
        ...Object.fromEntries(CHUNK_LINES.map(([, key]) => [key, result?.[key] ?? ''])),
        styleRules,
        documentKey: documentKey('chunk', id || `order-${order}`),
      },
    }
  })
  return [summary, ...chunks]
}

export function buildImportedReferenceStylePrompt(title: string, analysis: ReferenceWorkAnalysis): string {
  const { sentenceStyle, dialogueRatio, pacingControl, emotionExpression, narrativePerspective } = analysis
  return [
    `以下规则来自参考作品《${title}》的拆书结果，已做去具体化处理，只借鉴文笔和结构骨架，不复用专有设定：`,
    analysis.reusableStylePrompt,
    `补充校准：句式 ${sentenceStyle}；对白 ${dialogueRatio}；节奏 ${pacingControl}；情绪 ${emotionExpression}；视角 ${narrativePerspective}。`,
  ].join('\n')
}

export function formatReferenceChunkSummaries(chunkResults: readonly AnalysedChunk[]): string {
  return chunkResults
    .map(({ label, characterCount, result }, index) =>
      [
        `【分块 ${index + 1}｜${label}｜约 ${characterCount} 字】`,
        `局部概括：${result.overview}`,
        `句式：${result.sentenceStyle}`,
        `对白：${result.dialogueRatio}`,
        `节奏：${result.pacingControl}`,
        `情绪：${result.emotionExpression}`,
        `桥段功能：${result.plotFunction}`,
        `钩子设计：${result.hookDesign}`,
        `信息释放：${result.informationRelease}`,
        `人物位移：${result.characterShift}`,
        `张力走势：${result.tensionCurve}`,
        `局部规则：${result.styleRules.join('；')}`,
      ].join('\n'),
    )
    .join('\n\n')
}
