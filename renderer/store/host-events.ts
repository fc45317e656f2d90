import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import type { AiRunEvent } from '@shared/ai/types'
import { withRightfulKey } from '@shared/knowledge/agent-documents'
import { MAX_KNOWLEDGE_KEYWORDS } from '@shared/knowledge/documents'
import type { AiRunRecord } from '@shared/knowledge/types'
import type { ChapterStateWarningsReport, PostGenerationIssuesReport } from '@shared/story-state/types'
import { asRecord, isOneOf, nowIso, scalarTextList, trimmedText, uniqueId } from '@shared/values'
import { onScopeDispose, shallowRef, watch } from 'vue'
import type { AiRunLog } from './ai-runs'
import type { AssistantSessions } from './assistant-sessions'
import type { StoreCore } from './core'
import type { Knowledge } from './knowledge'

/** The pages that start these tasks store the documents themselves. */
const SELF_STORING_TASKS = ['reference-deconstruct', 'reference-screenplay-deep-analyze', 'style-fingerprint-extract']
const SUMMARY_LENGTH = 220

function producedDocuments(meta: AiRunRecord, runProjectId: string) {
  if (isOneOf(trimmedText(meta.task), SELF_STORING_TASKS)) return []
  const now = nowIso()
  return (meta.producedKnowledgeDocuments ?? [])
    .filter((draft) => trimmedText(draft.title) && trimmedText(draft.content) && typeof draft.sourceType === 'string')
    .map((draft) => ({
      id: trimmedText(draft.id) || uniqueId('knowledge'),
      // An empty id of the draft's own makes the document global.
      projectId: trimmedText(draft.projectId ?? draft.metadata?.projectId ?? meta.projectId ?? runProjectId),
      title: draft.title.trim(),
      sourceType: draft.sourceType,
      sourceLabel: trimmedText(draft.sourceLabel),
      content: draft.content,
      summary: trimmedText(draft.summary) || draft.content.slice(0, SUMMARY_LENGTH),
      keywords: scalarTextList(draft.keywords, MAX_KNOWLEDGE_KEYWORDS),
      metadata: asRecord(draft.metadata),
      createdAt: trimmedText(draft.createdAt) || now,
      updatedAt: trimmedText(draft.updatedAt) || now,
    }))
}

/** The latest report per chapter id. It goes with its chapter. */
function createChapterReports<Report extends { projectId: string; chapterId: string }>(core: StoreCore) {
  const reports = shallowRef<ReadonlyMap<string, Report>>(new Map())

  function keep(isKept: (report: Report) => boolean): void {
    const kept = [...reports.value].filter(([, report]) => isKept(report))
    if (kept.length < reports.value.size) reports.value = new Map(kept)
  }

  const dismiss = (chapterId: string) => keep((report) => report.chapterId !== chapterId)

  function receive(report: Report, entries: unknown): void {
    if (!report.chapterId || !Array.isArray(entries)) return
    if (entries.length === 0) dismiss(report.chapterId)
    else reports.value = new Map(reports.value).set(report.chapterId, report)
  }

  core.resets.add(() => keep(() => false))
  watch(core.state.projectWorkspaces, () =>
    keep(({ projectId, chapterId }) =>
      core.workspaces.findWorkspace(projectId)
        ? core.workspaces.findChapter(projectId, chapterId) !== undefined
        : core.workspaces.findProject(projectId) !== undefined,
    ),
  )
  return { reports, receive, dismiss }
}

/** Turns what the host reports of its work into state. */
export function createHostEvents(
  core: StoreCore,
  runLog: AiRunLog,
  knowledge: Knowledge,
  assistant: AssistantSessions,
) {
  const issues = createChapterReports<PostGenerationIssuesReport>(core)
  const warnings = createChapterReports<ChapterStateWarningsReport>(core)

  function handleAiRunEvent({ projectId, meta }: AiRunEvent): void {
    if (!meta) return
    const runProjectId = projectId || trimmedText(meta.projectId) || core.state.selectedProjectId.value
    // The host has stored the run. Other windows hear of it too, and need not bring its book for that.
    if (!core.books.isOnShelf(runProjectId)) runLog.appendAiRun(runProjectId, meta, { isWork: false })
    const stored = core.state.knowledgeDocuments.value
    const documents = producedDocuments(meta, runProjectId).map((document) => withRightfulKey(document, stored))
    if (documents.length > 0) knowledge.mergeKnowledgeDocuments(documents)
    if (meta.producedSettingProposal)
      core.books.whenHeld(runProjectId, () => assistant.mergeProducedGlobalAssistantProposal(meta, runProjectId))
  }

  const bridge = getPlatformBridgeOrNull()
  const subscriptions = [
    bridge?.onAiRunEvent?.(handleAiRunEvent),
    bridge?.onChapterPostGenerationIssues?.((report) => issues.receive(report, report.issues)),
    bridge?.onChapterStateWarnings?.((report) => warnings.receive(report, report.violations)),
  ]
  for (const unsubscribe of subscriptions) if (unsubscribe) onScopeDispose(unsubscribe)

  return {
    chapterPostGenerationIssues: issues.reports,
    chapterStateWarnings: warnings.reports,
    dismissChapterPostGenerationIssues: issues.dismiss,
    dismissChapterStateWarnings: warnings.dismiss,
  }
}
