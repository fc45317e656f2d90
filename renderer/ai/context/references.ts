// Of the selected reference works the first gives the style (主文风) and the others lend plot functions (桥段池).
import type { SelectedReferenceWork } from '@shared/ai/tasks/common'
import { adaptedWorkId } from '@shared/fusion/board'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { documentsByWork } from '@shared/knowledge/document-owners'
import { isLentTo, type PlaceInPlan } from '@shared/knowledge/lent-documents'
import { resolveReferenceSourceForm } from '@shared/knowledge/primary-style'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { formatReferenceWorkBeatPool, formatReferenceWorkStyle } from './reference-blocks'
import { roomOnLine } from './rooms'

const MAIN_STYLE_BUDGET = 2200
/** The books of the pool share it. */
const BEAT_POOL_BUDGET = 7200
export const BEAT_POOL_WORK_LIMIT = 3

type Ids = readonly string[]
type Works = readonly ReferenceWork[]
type Documents = readonly KnowledgeDocument[]

export interface ReferenceContext {
  referenceStyleContext: string
  referenceBeatPoolContext: string
  selectedReferenceWorks: SelectedReferenceWork[]
  placeInPlan?: PlaceInPlan
}

function resolveWorks(ids: Ids, works: Works): ReferenceWork[] {
  return ids.flatMap((id) => works.find((work) => work.id === id) ?? [])
}

export function buildReferenceStyleContext(selectedIds: Ids, works: Works, documents: Documents): string {
  // Of the works behind a deleted one only the plot is borrowed.
  const work = works.find(({ id }) => id === selectedIds[0])
  if (!work) return ''
  const block = formatReferenceWorkStyle(work, documentsByWork(works, documents.filter(isLentTo())).get(work.id) ?? [])
  return block.length > MAIN_STYLE_BUDGET ? '' : block
}

export function buildReferenceBeatPoolContext(
  selectedIds: Ids,
  works: Works,
  documents: Documents,
  place?: PlaceInPlan,
): string {
  const byWork = documentsByWork(works, documents.filter(isLentTo()))
  const pool = resolveWorks(selectedIds.slice(1), works).slice(0, BEAT_POOL_WORK_LIMIT)
  const room = Math.floor(roomOnLine(BEAT_POOL_BUDGET) / pool.length)
  return pool
    .map((work) => formatReferenceWorkBeatPool(work, byWork.get(work.id) ?? [], { place, room }))
    .filter(Boolean)
    .join('\n\n')
}

/** `board` is that of the project, if it has one. */
export function buildSelectedReferenceWorksPayload(
  selectedIds: Ids,
  works: Works,
  board?: FusionWorkspaceState | null,
): SelectedReferenceWork[] {
  const originalId = adaptedWorkId(board)
  const roleOf = (id: string) => (id === selectedIds[0] ? 'main-style' : 'beat-pool')
  return resolveWorks(selectedIds, works).map((work) => {
    const { id, title, source, notes, fileName, metadata, analysis } = work
    return {
      id,
      title,
      source,
      notes,
      fileName,
      referenceRole: id === originalId ? 'original' : roleOf(id),
      adaptationRunId: id === originalId ? board?.adaptationRunId : undefined,
      sourceForm: resolveReferenceSourceForm(work),
      workKind: metadata.workKind,
      contractStatus: metadata.contractStatus,
      deconstructionMode: metadata.deconstructionMode,
      analysis,
    }
  })
}

/** The reference fields of a task's context. */
export function buildReferenceContext(
  selectedIds: Ids,
  works: Works,
  documents: Documents,
  placeInPlan?: PlaceInPlan,
  board?: FusionWorkspaceState | null,
): ReferenceContext {
  return {
    referenceStyleContext: buildReferenceStyleContext(selectedIds, works, documents),
    referenceBeatPoolContext: buildReferenceBeatPoolContext(selectedIds, works, documents, placeInPlan),
    selectedReferenceWorks: buildSelectedReferenceWorksPayload(selectedIds, works, board),
    placeInPlan,
  }
}

export function buildReferenceUsageLabel(selectedIds: Ids, works: Works): string {
  const [mainId = '', ...poolIds] = selectedIds
  const main = works.find(({ id }) => id === mainId)
  const pool = resolveWorks(poolIds, works)
  const used = [
    main && `主文风《${main.title || '已选主文风'}》`,
    pool.length > 0 && `桥段池 ${pool.length} 本`,
  ].filter(Boolean)
  return used.length > 0 ? `本次使用知识来源：${used.join('，')}` : '本次未使用拆书参考资产'
}
