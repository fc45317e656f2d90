// A whole run travels in a package of the cloud's library as one more document, which is none to read.
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { nowIso, parseJson } from '../values'
import { isAdaptationRun, normalizeAdaptationRun } from './run'
import type { AdaptationRun } from './run-types'

/** The same in every studio: by this a run is found in a package. */
const ADAPTATION_RUN_DOCUMENT_MARKER = 'adaptation-run-v1'

export const isAdaptationRunDocument = ({ metadata }: Pick<KnowledgeDocument, 'metadata'>): boolean =>
  metadata.adaptationRunPackage === ADAPTATION_RUN_DOCUMENT_MARKER

/** The book of a run in the cloud's library, which only the account that has put it there can replace. */
export const adaptationBookId = (runId: string) => `decon-adapt-${runId}`

/** What the work and the run's document both say of an adaptation. */
export function adaptationPackageMetadata({ id, targetEpisodeCount }: AdaptationRun) {
  return {
    adaptationRunId: id,
    adaptationTarget: 'short-drama',
    targetEpisodeCount,
    noEpisodeOutlineGenerated: true,
  }
}

export function buildAdaptationRunDocument(run: AdaptationRun): KnowledgeDocument {
  const now = nowIso()
  const { id, sourceTitle, referenceWorkId, stages, plotCards } = run
  return {
    id: `adaptation-run-${id}`,
    projectId: '',
    title: `${sourceTitle} · 80集改编拆书运行记录`,
    sourceType: 'reference-beat-unit',
    sourceLabel: '80集改编拆书',
    content: JSON.stringify(run),
    summary: `可恢复的改编拆书运行：${stages.length} 个阶段，${plotCards.length} 张剧情卡。`,
    keywords: ['80集改编拆书', '剧情卡', '可恢复运行'],
    metadata: {
      adaptationRunPackage: ADAPTATION_RUN_DOCUMENT_MARKER,
      referenceWorkId,
      sourceTitle,
      sourceForm: 'prose',
      workKind: 'novel-long',
      ...adaptationPackageMetadata(run),
    },
    createdAt: run.createdAt || now,
    updatedAt: run.updatedAt || now,
  }
}

/**
 * The run in the documents of a package. One that names another work is ignored: it could replace that work's text.
 * Its links to long-text jobs are left out, for they exist only where it was made.
 */
export function readPackagedRun(
  documents: readonly KnowledgeDocument[],
  referenceWorkId: string,
): AdaptationRun | undefined {
  for (const document of documents.filter(isAdaptationRunDocument)) {
    const run = parseJson(document.content)
    if (!isAdaptationRun(run) || run.referenceWorkId !== referenceWorkId) continue
    const kept = Object.entries(run).filter(([key]) => !key.startsWith('longText'))
    return normalizeAdaptationRun(Object.fromEntries(kept))
  }
  return undefined
}
