import {
  asRecord,
  asText,
  choice,
  dropUndefined,
  isRecord,
  nowIso,
  numberInRange,
  recordList,
  scalarText,
  scalarTextList,
  storedId,
  trimmedText,
} from '@shared/values'
import type { ReferenceStyleAnalysis, ReferenceWork } from './types'

/** The overview of a work of which there is only the text. It stays there afterwards, and tells nothing of the work. */
export const IMPORT_OVERVIEW = '已导入原文，尚未进行完整拆解或风格指纹提取。'

export function normalizeReferenceStyleAnalysis(
  value: unknown,
  fallbackFileName = '',
): ReferenceStyleAnalysis | undefined {
  if (!isRecord(value)) return undefined
  return {
    createdAt: asText(value.createdAt) || nowIso(),
    fileName: trimmedText(value.fileName) || fallbackFileName,
    fileType: choice(value.fileType, ['md', 'docx'], 'txt'),
    characterCount: numberInRange(value.characterCount, 0) ?? 0,
    chapterCount: numberInRange(value.chapterCount, 0) ?? 0,
    excerpt: trimmedText(value.excerpt),
    topKeywords: scalarTextList(value.topKeywords, 10),
    metrics: recordList(value.metrics)
      .map((metric) => ({ label: scalarText(metric.label), value: scalarText(metric.value) }))
      .filter((metric) => metric.label || metric.value),
    overview: trimmedText(value.overview),
    sentenceStyle: trimmedText(value.sentenceStyle),
    dialogueRatio: trimmedText(value.dialogueRatio),
    pacingControl: trimmedText(value.pacingControl),
    emotionExpression: trimmedText(value.emotionExpression),
    narrativePerspective: trimmedText(value.narrativePerspective),
    styleRules: scalarTextList(value.styleRules, 6),
    plotOutline: trimmedText(value.plotOutline),
    reusableStylePrompt: trimmedText(value.reusableStylePrompt),
    avoidRules: scalarTextList(value.avoidRules, 6),
  }
}

export function normalizeReferenceWorks(value: unknown): ReferenceWork[] {
  return recordList(value).map((work) => {
    const fileName = trimmedText(work.fileName)
    return dropUndefined({
      ...work,
      id: storedId(work.id, 'reference'),
      title: trimmedText(work.title) || '未命名参考作品',
      source: trimmedText(work.source) || '未标注来源',
      notes: trimmedText(work.notes),
      fileName,
      metadata: { ...asRecord(work.metadata) },
      analysis: normalizeReferenceStyleAnalysis(work.analysis, fileName),
    })
  })
}
