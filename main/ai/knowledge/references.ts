// The reference works that a project has chosen: one guides the style, the others lend plot beats.
import type { AiTaskContext, RetrievedKnowledgeItem } from '@shared/ai/types'
import { documentsByWork } from '@shared/knowledge/document-owners'
import { ORIGINAL_LABEL } from '@shared/knowledge/knowledge-block'
import { BEAT_TYPES, READING_LABELS, STYLE_TYPES } from '@shared/knowledge/labels'
import { isLentTo, withLatestStyle, withPlotAtPlace } from '@shared/knowledge/lent-documents'
import { isFinalContract } from '@shared/knowledge/primary-style'
import { isFingerprintDocument, ownerIdOf } from '@shared/knowledge/reference-documents'
import { IMPORT_OVERVIEW } from '@shared/knowledge/reference-works'
import type { KnowledgeDocument, KnowledgeLibrary, KnowledgeSourceType } from '@shared/knowledge/types'
import { asRecord, recordList, scalarText, scalarTextList, trimmedText, type UnknownRecord } from '@shared/values'
import { buildKnowledgeSnippet } from './snippet'

const MAX_SELECTED_WORKS = 4
const MAX_ANALYSIS_LENGTH = 1800

const DOCUMENT_LABELS: Partial<Record<KnowledgeSourceType, string>> = {
  ...READING_LABELS,
  'reference-contract': '完整契约',
  'reference-summary': '旧版总纲',
  'reference-chunk': '旧版分块',
}

const ANALYSIS_LABELS = {
  overview: '风格总述',
  sentenceStyle: '句式特征',
  dialogueRatio: '对白策略',
  pacingControl: '节奏控制',
  emotionExpression: '情绪表达',
  narrativePerspective: '叙事视角',
  reusableStylePrompt: '仿写模板',
  plotOutline: '桥段功能',
  styleRules: '风格规则',
  avoidRules: '避免照搬',
}

const NOVEL_FOR_DRAMA =
  '跨形态参考：这是小说素材，用于短剧时只可借鉴结构功能、人物功能和反转机制，不得沿用它的叙述文风，也不得据此决定剧本格式。'
const SCRIPT_FOR_NOVEL =
  '跨形态参考：这是剧本素材，用于小说时只可借鉴冲突功能、节奏和人物功能，不得沿用剧本格式或台词的排版方式。'

interface Role {
  label: string
  maxDocuments: number
  /** The best ones first. */
  types: readonly KnowledgeSourceType[]
  isFit(document: KnowledgeDocument): boolean
}

const MAIN_STYLE: Role = {
  label: '主文风参考',
  maxDocuments: 2,
  types: STYLE_TYPES,
  isFit: isFinalContract,
}

const BEAT_POOL: Role = {
  label: '桥段池参考',
  maxDocuments: 3,
  types: BEAT_TYPES,
  isFit: (document) => !isFingerprintDocument(document),
}

/** What an adaptation retells: who is in it, and what happens. */
const ORIGINAL: Role = { ...BEAT_POOL, label: ORIGINAL_LABEL }
const ROLES: Record<string, Role> = { 'main-style': MAIN_STYLE, original: ORIGINAL }

const labelOf = (document: KnowledgeDocument) =>
  isFingerprintDocument(document) ? '风格指纹' : (DOCUMENT_LABELS[document.sourceType] ?? document.sourceType)

/** Of those of the work, which may have been filed under any project: the library is shared. */
function bestDocuments(documents: readonly KnowledgeDocument[], role: Role, projectId: string) {
  return documents
    .filter(role.isFit)
    .map((document) => ({
      document,
      style: Number(isFingerprintDocument(document)),
      tied: Number(ownerIdOf(document) !== ''),
      own: Number(projectId !== '' && document.projectId === projectId),
      rank: role.types.indexOf(document.sourceType),
      time: document.updatedAt || document.createdAt,
    }))
    .filter(({ rank }) => rank >= 0)
    .sort(
      (a, b) =>
        b.style - a.style ||
        b.tied - a.tied ||
        b.own - a.own ||
        (a.style ? 0 : a.rank - b.rank) ||
        b.time.localeCompare(a.time),
    )
    .slice(0, role.maxDocuments)
    .map(({ document }) => document)
}

function buildCrossFormWarning(context: AiTaskContext, kept: KnowledgeDocument[], work: UnknownRecord): string {
  const projectKind = trimmedText(context.projectKind)
  const forms = [...kept.map(({ metadata }) => metadata), work].map(({ sourceForm }) => trimmedText(sourceForm))
  if (projectKind === 'short-drama') return forms.includes('prose') ? NOVEL_FOR_DRAMA : ''
  return projectKind && forms.includes('screenplay') ? SCRIPT_FOR_NOVEL : ''
}

function buildReferenceAnalysisSnippet(work: UnknownRecord): string {
  const analysis = asRecord(work.analysis)
  return Object.entries(ANALYSIS_LABELS)
    .flatMap(([field, label]) => {
      const text = scalarTextList([analysis[field]].flat()).join('；')
      return text && text !== IMPORT_OVERVIEW ? `${label}：${text}` : []
    })
    .join('\n')
    .slice(0, MAX_ANALYSIS_LENGTH)
}

/** One item for each selected work, in their order. */
export function buildSelectedReferenceKnowledge(
  context: AiTaskContext,
  { referenceWorks, knowledgeDocuments }: KnowledgeLibrary,
  projectId: string,
): RetrievedKnowledgeItem[] {
  const byWork = documentsByWork(referenceWorks, knowledgeDocuments)
  const { chapter = 0, planned = 0 } = asRecord(context.placeInPlan)
  const place = Number(chapter) > 0 ? { chapter: Number(chapter), planned: Number(planned) } : undefined
  const works = recordList(context.selectedReferenceWorks).filter(({ title }) => trimmedText(title))
  return works.slice(0, MAX_SELECTED_WORKS).map((work, position) => {
    const title = trimmedText(work.title)
    const roleName = trimmedText(work.referenceRole) || (position === 0 ? 'main-style' : 'beat-pool')
    const role = ROLES[roleName] ?? BEAT_POOL
    const documents = (byWork.get(scalarText(work.id)) ?? []).filter(isLentTo(trimmedText(work.adaptationRunId)))
    const serving = role === MAIN_STYLE ? withLatestStyle(documents) : withPlotAtPlace(documents, place)
    const kept = bestDocuments(serving, role, projectId)
    const body =
      kept.map((document) => `【${labelOf(document)}】\n${buildKnowledgeSnippet(document)}`).join('\n\n') ||
      buildReferenceAnalysisSnippet(work) ||
      `参考资产《${title}》已被选择，但暂未找到可用分析摘要。`
    return {
      documentId: `${kept.map(({ id }) => id).join('+') || scalarText(work.id) || title}:${roleName}:${position}`,
      title: kept[0]?.title ?? title,
      sourceType: kept[0]?.sourceType ?? 'reference-summary',
      sourceLabel: scalarTextList([role.label, work.source, work.fileName]).join(' · '),
      snippet: [role !== ORIGINAL && buildCrossFormWarning(context, kept, work), body].filter(Boolean).join('\n\n'),
      keywords: [role.label, title, ...kept.map(labelOf)],
    }
  })
}
