import { controlLongTextJob, longTextJobs } from '@renderer/long-text-decomposition/client'
import { accessOf, isFullyImported } from '@renderer/long-text-decomposition/jobs'
import { isAdopted } from '@renderer/long-text-decomposition/reference-jobs'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { useDeletion } from '@renderer/workbench/cards/use-record-editor'
import { documentsOnlyOf, type ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import type { KnowledgeDocumentView } from '@shared/knowledge/document-view'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { isOneOf } from '@shared/values'
import { adaptationRunOf } from './adaptation-runs'
import { fullBookJobOf } from './deconstruction/full-book'
import { selectedAssetId, selectedDocumentId, selectReferenceAsset } from './selection'

/** They would be paid for to their end, and nothing can take over what they bring or have brought. */
function cancelJobsOf(referenceWorkId: string): void {
  for (const job of longTextJobs.value.values()) {
    const hasEnded = isFullyImported(job) || isOneOf(job.status, ['cancelled', 'completed'])
    if (job.configuration.referenceWorkId !== referenceWorkId || hasEnded) continue
    // The task panel shows a job that goes on all the same.
    controlLongTextJob(accessOf(job), { operation: 'cancel' }).catch(() => {})
  }
}

/** Runs of up to 32 MB that nothing leads to any more. The host keeps those that a saved fusion board names. */
async function deleteRunsOf(referenceWorkId: string): Promise<void> {
  const named = new Set(
    Object.values(useAppStore().projectWorkspaces).map(({ fusionWorkspace }) => fusionWorkspace?.adaptationRunId),
  )
  const answer = await platformApi.listAdaptationRuns({ referenceWorkId })
  for (const { id } of answer.success ? answer.result : []) {
    if (!named.has(id)) await platformApi.deleteAdaptationRun({ runId: id })
  }
}

/** What goes along besides the documents, and which projects will miss the work. */
export function lossesOf(asset: ReferenceAssetLibrary): string {
  const projects = useAppStore().projects.filter(({ selectedReferenceWorkIds: ids }) => ids.includes(asset.id))
  const titlesOf = (some: typeof projects) => some.map(({ title }) => `《${title}》`).join('、')
  const styled = projects.filter(({ selectedReferenceWorkIds: [mainStyle] }) => mainStyle === asset.id)
  const job = fullBookJobOf(asset.id)
  return [
    job?.status === 'awaiting_review' && !isAdopted(job) && '它的完整拆书已经完成，还没有采纳，会一起作废。',
    adaptationRunOf(asset) && '它的改编拆书也会删除。',
    projects.length > 0 && `${titlesOf(projects)}还在参考它，之后写作时读不到它的原文和拆书文档。`,
    styled.length > 0 && `它是${titlesOf(styled)}的主文风，删除后请为${styled.length > 1 ? '它们' : '作品'}另选一本。`,
  ]
    .filter(Boolean)
    .join('')
}

/** What is removed here stays in the shared library of the cloud. */
export function useReferenceRemoval() {
  const store = useAppStore()
  const askToDelete = useDeletion()

  function removeReferenceAsset(asset: ReferenceAssetLibrary) {
    const { id, title, relatedDocumentIds } = asset
    const ownDocuments = () => documentsOnlyOf(asset, store.knowledgeDocuments, store.referenceWorks)
    const keptCount = relatedDocumentIds.length - ownDocuments().length
    const kept = keptCount > 0 ? `有 ${keptCount} 篇文档也属于它的另一次导入，会保留。` : ''
    return askToDelete({
      title: '删除参考资产',
      content: `确认删除《${title}》的拆书资产吗？这会一并删除关联的知识文档和参考作品档案，无法撤销。${kept}${lossesOf(asset)}`,
      positiveText: '删除',
      remove() {
        cancelJobsOf(id)
        deleteRunsOf(id).catch(() => {})
        store.removeKnowledgeDocuments(ownDocuments().map((document) => document.id))
        store.removeReferenceWork(id)
        if (selectedAssetId.value === id) selectReferenceAsset('')
      },
      done: `已删除《${title}》的拆书资产`,
    })
  }

  /** The one below takes its place, or the last one that is left. */
  const removeKnowledgeDocument = ({ id, title }: KnowledgeDocument, listed: readonly KnowledgeDocumentView[]) =>
    askToDelete({
      title: '删除知识文档',
      content: `确认删除「${title}」吗？此操作无法撤销。`,
      positiveText: '删除',
      remove() {
        const at = listed.findIndex(({ document }) => document.id === id)
        selectedDocumentId.value = (listed[at + 1] ?? listed[at - 1])?.document.id ?? ''
        store.removeKnowledgeDocuments([id])
      },
      done: `已删除「${title}」`,
    })

  return { removeReferenceAsset, removeKnowledgeDocument }
}
