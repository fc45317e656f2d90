import type { ReferenceSourceText } from '@main/transfer/reference-source'
import { IMPORT_OVERVIEW } from '@shared/knowledge/reference-works'
import type { ReferenceWork } from '@shared/knowledge/types'
import type { ReferenceImportRequest } from '@shared/reference-library/import-types'
import { choice, nowIso, trimmedText } from '@shared/values'

export const resolvedTitle = ({ preferredTitle }: ReferenceImportRequest, { context }: ReferenceSourceText) =>
  trimmedText(preferredTitle) || context.title

/** The record of a work whose text is stored, and of which nothing has been taken apart yet. */
export function buildReferenceWorkFromImportedSource(
  id: string,
  request: ReferenceImportRequest,
  source: ReferenceSourceText,
): ReferenceWork {
  const { contract, context } = source
  const { fileName, fileType, characterCount, chapterCount, topKeywords, excerpt, metrics } = context
  const importedAt = nowIso()
  return {
    id,
    title: resolvedTitle(request, source),
    source: trimmedText(request.preferredSource) || fileType.toUpperCase(),
    notes: `已导入原文，尚未拆解。适配：${contract.workKind}`,
    fileName,
    metadata: {
      ...contract,
      primaryOutputs: { ...contract.primaryOutputs, styleProfile: false, beatUnits: false, originalText: true },
      importedOnly: true,
      importedAt,
      characterCount,
      chapterCount,
      topKeywords,
    },
    analysis: {
      createdAt: importedAt,
      fileName,
      // A stored analysis knows no other types.
      fileType: choice(fileType, ['md', 'docx'], 'txt'),
      characterCount,
      chapterCount,
      excerpt,
      topKeywords,
      metrics: [...metrics, { label: '拆解状态', value: '仅导入，待完整拆解或风格指纹' }],
      overview: IMPORT_OVERVIEW,
      sentenceStyle: '',
      dialogueRatio: '',
      pacingControl: '',
      emotionExpression: '',
      narrativePerspective: '',
      styleRules: [],
      plotOutline: '',
      reusableStylePrompt: '',
      avoidRules: [],
    },
  }
}
