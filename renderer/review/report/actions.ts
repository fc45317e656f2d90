// The author's decisions on cross-episode diagnostics, and the repairs that follow. None of it changes a text.
import type { DiagnosticUpdate } from '@shared/channels/review'
import { union, withoutCard } from '@shared/review/batch-report'
import type { ReviewRepairBundle, ShortDramaReviewDiagnostic } from '@shared/review/types'
import { errorMessage, nowIso, timeAfter, trimmedText, uniqueId } from '@shared/values'
import type { LiveReport } from '../live-report'
import type { ReviewParts } from '../loading'
import { ReviewStoppedError } from '../requests'
import { saveDiagnosticStatus } from '../stored'

export type DiagnosticDecision = Omit<DiagnosticUpdate, 'projectId' | 'batchId'>

export const MAX_INSTRUCTION_LENGTH = 2000
const NO_CARDS = '没有生成可安全定位的分集修改卡'

const byId = <Entry extends { id: string }>(entries: readonly Entry[] | undefined, id: string | undefined) =>
  entries?.find((entry) => entry.id === id)

function bundleFor(
  { id, title, rootCause, explanation }: ShortDramaReviewDiagnostic,
  edits: readonly { chapterId: string }[],
  fields: Pick<ReviewRepairBundle, 'strategy' | 'status' | 'proposalId'>,
): ReviewRepairBundle {
  const now = nowIso()
  return {
    id: uniqueId('review-bundle'),
    diagnosticId: id,
    title,
    rootCause: rootCause || explanation,
    affectedChapterIds: union(edits.map(({ chapterId }) => chapterId)),
    childFindingIds: [],
    ...fields,
    createdAt: now,
    updatedAt: now,
  }
}

function changeBundle(live: LiveReport, id: string, edit: (held: ReviewRepairBundle) => Partial<ReviewRepairBundle>) {
  return live.change(({ repairBundles }) => {
    const bundle = byId(repairBundles, id)
    if (!bundle) throw new Error('跨集修复包在保存后丢失，请重新生成')
    Object.assign(bundle, edit(bundle), { updatedAt: timeAfter(bundle.updatedAt) })
  })
}

/** Only the decision is taken from the store's answer: a run may have added to the report meanwhile. */
async function decide(live: LiveReport, decision: DiagnosticDecision): Promise<void> {
  const stored = byId((await saveDiagnosticStatus({ ...live.key, ...decision })).diagnostics, decision.diagnosticId)
  await live.change(({ diagnostics }) => {
    const held = byId(diagnostics, decision.diagnosticId)
    if (!held || !stored) return
    const { status, statusUpdatedAt, disposition, convertedFindingIds } = stored
    Object.assign(held, { status, statusUpdatedAt, disposition, convertedFindingIds })
  })
}

export function createReportActions(parts: ReviewParts) {
  const { state, reports } = parts
  const { convertingDiagnosticId, generatingProposalId, creativeProposalErrors } = state

  function refuseWhileConverting(): void {
    if (convertingDiagnosticId.value) throw new Error('另一处跨集问题正在生成修改卡，请等它完成')
  }

  async function updateDiagnostic(decision: DiagnosticDecision): Promise<void> {
    const live = reports.shown()
    if (!live) throw new Error('当前审阅没有可用的跨集问题报告')
    await reports.workOn(live, () => decide(live, decision))
  }

  /** Episodes that have the bundle's cards are not asked for again, so it can always be continued. */
  async function fillBundle(live: LiveReport | undefined, bundleId: string): Promise<void> {
    const bundle = byId(live?.report.repairBundles, bundleId)
    const diagnostic = byId(live?.report.diagnostics, bundle?.diagnosticId)
    if (!live || !bundle || !diagnostic) throw new Error('找不到要继续的跨集修复包')
    const proposal = byId(live.report.creativeProposals, bundle.proposalId)
    if (bundle.proposalId && proposal?.status !== 'approved') throw new Error('创意补设方案尚未批准，不能生成分集子卡')
    refuseWhileConverting()

    convertingDiagnosticId.value = diagnostic.id
    const repair = { projectId: live.key.projectId, diagnostic, bundle, proposal }
    await reports.workOn(live, async () => {
      try {
        await changeBundle(live, bundleId, () => ({ status: 'generating-findings', error: undefined }))
        const { convertDiagnosticTarget } = await import('./repair-requests')
        let childFindingIds = bundle.childFindingIds
        const failures: unknown[] = []
        for (const chapterId of bundle.affectedChapterIds) {
          // An episode that the model refuses must not keep the others from their cards.
          const made = await convertDiagnosticTarget(parts, repair, chapterId).catch((error) => {
            if (error instanceof ReviewStoppedError) throw error
            failures.push(error)
            return []
          })
          childFindingIds = union(childFindingIds, made)
          await changeBundle(live, bundleId, () => ({ childFindingIds }))
          await live.change(({ actionableFindingIdsByChapter: cards }) => {
            cards[chapterId] = union(cards[chapterId] ?? [], made)
          })
        }
        if (failures.length) throw failures[0]
        if (childFindingIds.length === 0) throw new Error(NO_CARDS)
        await changeBundle(live, bundleId, () => ({ status: 'ready' }))
        const convertedFindingIds = union(diagnostic.convertedFindingIds, childFindingIds)
        await decide(live, { diagnosticId: diagnostic.id, status: 'converted', convertedFindingIds })
      } catch (error) {
        await changeBundle(live, bundleId, ({ childFindingIds }) => ({
          status: childFindingIds.length ? 'partially-applied' : 'planning',
          error: errorMessage(error, '生成跨集修复子卡失败'),
        })).catch(() => undefined)
        throw error
      } finally {
        convertingDiagnosticId.value = ''
      }
    })
  }

  async function repairDiagnosticExisting(diagnosticId: string): Promise<void> {
    const live = reports.shown()
    const diagnostic = byId(live?.report.diagnostics, diagnosticId)
    if (!live || !diagnostic) throw new Error('找不到要修复的跨集问题')
    if (live.report.schemaVersion !== 2) throw new Error('旧版审阅没有可信专项状态，请重新执行深度审阅后生成修复')
    if (diagnostic.requiresCreativeDecision) throw new Error('这条问题需要新增或调整事实，必须先生成并批准创意补设方案')
    if (!diagnostic.repairTargets.length) throw new Error('现有事实不足以确定安全责任点，请先生成创意补设方案')
    refuseWhileConverting()
    const strategy = '只使用本轮已确认正文与设定，按跨集责任点生成保守修改'
    // The review itself may have made the cards of some. Who reopens the problem wants others.
    const lacking = withoutCard(live.report, diagnostic)
    const targets = lacking.length ? lacking : diagnostic.repairTargets
    const bundle = bundleFor(diagnostic, targets, { strategy, status: 'generating-findings' })
    await Promise.all([live.change(({ repairBundles }) => repairBundles.push(bundle)), fillBundle(live, bundle.id)])
  }

  async function generateCreativeProposal(diagnosticId: string, instruction: string): Promise<void> {
    const live = reports.shown()
    const diagnostic = byId(live?.report.diagnostics, diagnosticId)
    if (!live || !diagnostic) throw new Error('找不到要规划的跨集问题')
    if (live.report.schemaVersion !== 2) throw new Error('旧版审阅不能生成带审批的补设方案，请重新执行深度审阅')
    if (generatingProposalId.value) throw new Error('已有一条创意补设方案正在生成')

    creativeProposalErrors.delete(diagnosticId)
    generatingProposalId.value = diagnosticId
    const userInstruction = trimmedText(instruction, MAX_INSTRUCTION_LENGTH)
    await reports.workOn(live, async () => {
      try {
        const { requestProposal } = await import('./repair-requests')
        const content = await requestProposal(parts, live.report, diagnostic, userInstruction)
        const id = uniqueId('review-proposal')
        const fields = { strategy: content.rationale, status: 'awaiting-approval' as const, proposalId: id }
        const bundle = bundleFor(diagnostic, content.plannedEdits, fields)
        const times = { createdAt: bundle.createdAt, updatedAt: bundle.updatedAt }
        await live.change(({ creativeProposals, repairBundles }) => {
          creativeProposals.push({ ...content, id, diagnosticId, userInstruction, status: 'pending', ...times })
          repairBundles.push(bundle)
        })
      } catch (error) {
        creativeProposalErrors.set(diagnosticId, errorMessage(error, '生成创意补设方案失败'))
        throw error
      } finally {
        generatingProposalId.value = ''
      }
    })
  }

  async function decideCreativeProposal(proposalId: string, approved: boolean): Promise<void> {
    const live = reports.shown()
    const bundle = live?.report.repairBundles.find((one) => one.proposalId === proposalId)
    const proposal = byId(live?.report.creativeProposals, proposalId)
    if (!live || !bundle || proposal?.status !== 'pending') throw new Error('找不到待批准的创意补设方案')
    if (approved) refuseWhileConverting()
    // Both changes go out in one save, so no stored report has a decided proposal with a bundle that still waits.
    const decision = { status: approved ? 'approved' : 'rejected', updatedAt: timeAfter(proposal.updatedAt) }
    await Promise.all([
      live.change(() => Object.assign(proposal, decision)),
      approved ? fillBundle(live, bundle.id) : changeBundle(live, bundle.id, () => ({ status: 'dismissed' })),
    ])
  }

  return {
    updateDiagnostic,
    repairDiagnosticExisting,
    resumeRepairBundle: (bundleId: string) => fillBundle(reports.shown(), bundleId),
    generateCreativeProposal,
    decideCreativeProposal,
  }
}
