import { studioPane } from '@renderer/chapter-studio/pane/studio-pane'
import { useAppStore } from '@renderer/store'
import { useOpenStoryboard } from '@renderer/storyboard/segments/use-open-storyboard'
import { parseStoryboardSegmentHeading } from '@shared/storyboard/segment-blocks'
import { useMessage } from 'naive-ui'
import { nextTick } from 'vue'
import type { EpisodeAudit } from './use-audit'

/** Shows the author where a finding stands: in the episode's text, or in a segment of the audited document. */
export function useEvidence(audit: EpisodeAudit) {
  const store = useAppStore()
  const storyboard = useOpenStoryboard()
  const message = useMessage()

  async function showDocument(documentId?: string): Promise<void> {
    if (store.selectedChapterParallelDocument?.id !== documentId)
      store.selectChapterDocument(store.selectedChapterId, documentId)
    await nextTick()
  }

  async function locateInSegment(number: number): Promise<void> {
    const segment = audit.segments.find((each) => each.number === number)
    await showDocument(audit.document?.id)
    if (!storyboard.document) return studioPane.value?.findAssetEvidence(segment?.title ?? '')
    await storyboard.untilSegmentsAreKnown()
    // A deleted segment leaves a gap in the numbers.
    const video = parseStoryboardSegmentHeading(segment?.title ?? '')?.videoNumber
    if (!video || !storyboard.scrollToSegment?.(video)) message.warning(`找不到第 ${number} 段，请刷新核对结果后重试`)
  }

  return async function locateAuditEvidence(evidence: string, segment?: number): Promise<void> {
    if (segment !== undefined) return locateInSegment(segment)
    await showDocument()
    const [line = ''] = evidence.trim().split('\n')
    if (line) studioPane.value?.findAssetEvidence(line)
  }
}
