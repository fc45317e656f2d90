// The dialogue doctor on one episode: a diagnosis by the model, made into cards here.

import { screenplayRequest } from '@renderer/ai/screenplay-task'
import { applyEpisodeReviewChannelToBatchReport, applyEpisodeReviewToBatchReport } from '@shared/review/batch-report'
import { EPISODE_CHECK_IDS } from '@shared/review/checks'
import { mergeDialogueDoctorReport, type RejectedSuggestion } from '@shared/review/dialogue-cards'
import { buildShortDramaDialogueLocalEvidence } from '@shared/review/dialogue-evidence'
import type { ShortDramaReviewAuditEvent } from '@shared/review/types'
import type { ReviewAuditReason } from '@shared/review/vocabulary'
import { materialOf } from './context'
import { type Lane, originOf } from './lane'
import { askForCheck, once, type Run, taskIdOf } from './run'

const AUDIT_REASONS: Record<RejectedSuggestion['reason'], ReviewAuditReason> = {
  'missing-source': 'invalid-anchor',
  'ambiguous-source': 'ambiguous-anchor',
  'empty-replacement': 'invalid-output',
  unchanged: 'invalid-output',
  oversized: 'budget-limit',
  duplicate: 'duplicate',
}

function auditEventOf({ reason, ...suggestion }: RejectedSuggestion): ShortDramaReviewAuditEvent {
  return {
    ...suggestion,
    id: 'dialogue-doctor',
    reason: AUDIT_REASONS[reason],
    channel: 'language',
    chapterId: '',
    chapterTitle: '',
    unverified: reason === 'missing-source',
  }
}

export async function diagnoseDialogue(run: Run, { episode, begin }: Lane): Promise<void> {
  const { project, basis } = run
  const { chapterId, title, summary, sourceText, sourceContentHash } = episode
  const job = begin(EPISODE_CHECK_IDS.dialogueDoctor, 'language', '台词诊断')

  const diagnosis = await once(run, { stage: 'episode:dialogue-doctor', chapterId, sourceContentHash }, async () => {
    const request = screenplayRequest('screenplay-review', {
      ...materialOf(run),
      projectId: project.id,
      projectGenre: basis.projectOverview.genre,
      specialty: 'dialogue-diagnostic',
      title,
      sourceText,
      sourceArtifactId: chapterId,
      sourceHash: sourceContentHash,
      userPrompt: [basis.userFocus, basis.protectedCreativeDecisions && `不得改动：${basis.protectedCreativeDecisions}`]
        .filter(Boolean)
        .join('\n'),
      projectBrief: basis.projectOverview,
      outlineItems: [{ title, summary, isCurrent: true }],
      relationships: basis.relationships,
      dialogueLocalEvidence: buildShortDramaDialogueLocalEvidence(sourceText),
    })
    const { result, meta } = await askForCheck(run, job, request)
    if (result.specialty !== 'dialogue-diagnostic') throw new Error('台词医生没有返回台词诊断结果')
    return { report: result, artifactId: meta.id }
  })

  const diagnosed = { ...episode, ...diagnosis, projectId: project.id }
  let compiled: Omit<ReturnType<typeof mergeDialogueDoctorReport>, 'session'> = { added: [], rejected: [] }
  await run.sessions.change(diagnosed, (held) => {
    const merged = mergeDialogueDoctorReport(held, diagnosed)
    compiled = merged
    // The cards join a deep review without taking it over: its report, with the open diagnostics, is found through it.
    return held?.reviewMode === 'deep' ? merged.session : { ...merged.session, ...originOf(run) }
  })
  await run.live.change((report) => {
    applyEpisodeReviewChannelToBatchReport(report, job.checkId, {
      taskId: taskIdOf(run, job),
      chapterId,
      candidateCount: diagnosis.report.findings.length,
      actionableCount: compiled.added.length,
      truncated: diagnosis.report.truncated === true,
    })
    applyEpisodeReviewToBatchReport(report, episode, compiled.added, compiled.rejected.map(auditEventOf))
  })
}
