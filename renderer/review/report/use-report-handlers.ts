// What the report's controls do, and what the author is told of it.

import { useOutcome } from '@renderer/ai/use-outcome'
import type { DiagnosticEvidenceAnchor } from '@renderer/chapter-studio/editor/review-anchors'
import { useAppStore } from '@renderer/store'
import { useMessage } from 'naive-ui'
import { nextTick } from 'vue'
import { useChapterReview } from '../use-chapter-review'
import type { DiagnosticDecision } from './actions'

const DECIDED = {
  open: '诊断已重新打开',
  acknowledged: '已确认这条诊断',
  deferred: '已标记为本轮暂不处理',
  dismissed: '已记录判定理由',
  converted: '诊断已转成候选改稿',
}

const NOT_LOCATED = {
  ambiguous: '相同原文出现多次，不能安全定位到具体文本',
  missing: '当前正文中已找不到这段证据',
  inactive: '正文编辑器尚未就绪，暂时不能定位具体文本',
}

/** Of all controls together: only the newest one acts and reports. */
let visits = 0

export function useReportHandlers() {
  const store = useAppStore()
  const review = useChapterReview()
  const message = useMessage()
  const tell = useOutcome()

  /** True when the episode's text and review stand, and the author has asked for no other since. */
  async function visit(chapterId: string): Promise<boolean> {
    const own = ++visits
    if (!store.chapters.some(({ id }) => id === chapterId)) {
      message.warning('这一集已经不存在')
      return false
    }
    review.editor?.clearReviewEvidence()
    store.selectChapter(chapterId)
    // No load of the review does it for an episode that was open already, with a document beside its text.
    await store.ensureChapterBodyLoaded(chapterId)
    await nextTick()
    await review.whenLoaded()
    return own === visits && store.selectedChapterId === chapterId
  }

  async function locateEvidence(anchor: DiagnosticEvidenceAnchor): Promise<void> {
    if (!anchor.chapterId || !anchor.evidence) return void message.warning('这条证据没有可用的原文定位信息')
    if (!(await visit(anchor.chapterId))) return
    const found = review.editor?.locateReviewEvidence(anchor) ?? 'inactive'
    if (found !== 'resolved') message.warning(`已切换到关联分集，但${NOT_LOCATED[found]}`)
  }

  async function openCards(chapterId: string): Promise<boolean> {
    const hasArrived = await visit(chapterId)
    if (hasArrived) review.view = 'cards'
    return hasArrived
  }

  async function locateMerged(chapterId: string, findingId: string): Promise<void> {
    if (!(await openCards(chapterId))) return
    review.expandedFindingId = ''
    if (review.session?.findings.some(({ id }) => id === findingId) && review.locate(findingId)) return
    message.warning('已切换到关联分集，但最终保留的问题卡已变化或无法定位')
  }

  return {
    locateEvidence,
    openCards,
    locateMerged,
    decide: (decision: DiagnosticDecision) =>
      tell(review.updateDiagnostic(decision), '更新跨集问题失败', DECIDED[decision.status]),
    repair: (diagnosticId: string) =>
      tell(
        review.repairDiagnosticExisting(diagnosticId),
        '生成跨集修复子卡失败',
        '跨集修复子卡已进入各责任分集的待修改页，尚未修改正文',
      ),
    resumeBundle: (bundleId: string) =>
      tell(
        review.resumeRepairBundle(bundleId),
        '继续生成跨集修复子卡失败',
        '缺失的分集修改子卡已补齐；仍需逐条采纳才会修改正文',
      ),
    propose: (diagnosticId: string, instruction: string) =>
      tell(
        review.generateCreativeProposal(diagnosticId, instruction),
        '生成创意补设方案失败',
        '创意补设方案已生成，批准前不会生成正文修改卡',
      ),
    decideProposal: (proposalId: string, approved: boolean) =>
      tell(
        review.decideCreativeProposal(proposalId, approved),
        '处理创意补设方案失败',
        approved ? '方案已批准，分集修改子卡已生成；仍需逐条采纳才会修改正文' : '方案已拒绝，不会生成正文修改卡',
      ),
  }
}
