import { studioPane } from '@renderer/chapter-studio/pane/studio-pane'
import { useAppStore } from '@renderer/store'
import { nextTick } from 'vue'
import type { EpisodeAudit } from './use-audit'

/** Shows the author where a finding stands: in the episode's text, or in a segment of the audited document. */
export function useEvidence(audit: EpisodeAudit) {
  const store = useAppStore()

  return async function locateAuditEvidence(evidence: string, segment?: number): Promise<void> {
    const documentId = segment === undefined ? undefined : audit.document?.id
    if (store.selectedChapterParallelDocument?.id !== documentId)
      store.selectChapterDocument(store.selectedChapterId, documentId)
    await nextTick()
    const line = evidence.trim().split('\n')[0]
    if (line) studioPane.value?.findAssetEvidence(line)
  }
}
