// One chapter from memo to repair. The draft is in the chapter before it is audited, and no later stage removes it.
import { type AiStreamOutcome, isAiCanceled, receivedOutputOf } from '@renderer/ai/client'
import { openKeptRun } from '@renderer/ai/kept-run'
import type { AppStore } from '@renderer/store'
import { OvertakenTextError, replaceBody, titleOfChapter } from '@renderer/store/write-body'
import { AUDIT_FAILURE_CATEGORY, type AuditIssue } from '@shared/ai/audit'
import { doubtAboutDraft, doubtAboutRewriting } from '@shared/ai/doubtful-text'
import type { DraftContext } from '@shared/ai/tasks/writing'
import { manuscriptSoFar } from '@shared/ai/text-marks'
import { normalizeMemo } from '@shared/ai/writing-results'
import { withoutHeading } from '@shared/chapters/heading'
import type { AiRunMeta } from '@shared/knowledge/types'
import { formatKnowledgeNotice } from '@shared/knowledge/used-knowledge'
import { resolveDeterministicReport } from '@shared/short-drama/episode-report'
import { resolveContextGenreProfile } from '@shared/short-drama/genre-recognition'
import { stripShortDramaHookPreviewLabels } from '@shared/short-drama/hook-labels'
import { mergeShortDramaAuditResult } from '@shared/short-drama/merge-audit'
import { manuscriptToHtml } from '@shared/text/editor-html'
import { asRecord, asText, errorMessage } from '@shared/values'
import type { DraftConfig } from './config'
import { type DraftMaterial, gatherDraftMaterial } from './material'
import { formatMemoForRepair } from './memo-text'
import { CUT_OFF_NOTICE, type DraftStage, FILTERED_NOTICE, RETOLD_NOTICE, type StageResult, stageOf } from './stages'
import type { DraftRun } from './state'
import { streamStage } from './stream-stage'
import { type DraftTarget, missingTargetError, unitLabel } from './target'

/** Writes the texts of one run into its chapter, which said `given` when the run began. */
function createDraftWriter(store: AppStore, target: DraftTarget, given: string) {
  const titleAsked = titleOfChapter(store, target)
  const words = {
    overtaken: '正文在生成期间有改动，新稿没有写入',
    gone: missingTargetError(target).message,
    unsaved: '',
    lost: `${unitLabel(target)}已生成，但正式正文写回校验失败，原正文未覆盖。`,
  }
  return async (text: string, isInsisted = false): Promise<void> => {
    const html = manuscriptToHtml(text)
    await replaceBody(store, target, { html, given: isInsisted ? undefined : given, titleAsked, words })
    given = text
  }
}

interface Session extends DraftMaterial {
  run: DraftRun
  isAuditedNext: boolean
  /** Holds the memo, which is paid for, until its draft is written. */
  kept: ReturnType<typeof openKeptRun>
  /** What the closing line will tell. */
  notes: string[]
  /** Streams a stage with the run's context and these further fields. */
  stream<Stage extends DraftStage>(stage: Stage, fields?: DraftContext): Promise<AiStreamOutcome<StageResult<Stage>>>
  write(text: string): Promise<void>
  /** Whether the chapter has another plot by now than the one that was ordered. */
  isRetold(): boolean
  /** Leaves it to the author whether a text that was not written shall be. */
  offer(text: string): void
}

function stageFailure({ stage, isShortDrama }: DraftRun): Error {
  return new Error(stageOf(stage, isShortDrama).failureText)
}

/** Why the answer has no end; empty for a whole one. */
function cutOffNotice({ finishReason, streamCompleted }: AiRunMeta): string {
  if (finishReason === 'content-filter') return FILTERED_NOTICE
  return finishReason === 'length' || streamCompleted === false ? CUT_OFF_NOTICE : ''
}

const tidied = (text: string, { isShortDrama }: DraftRun) =>
  isShortDrama ? stripShortDramaHookPreviewLabels(text.trim()) : text.trim()

function manuscriptOf(outcome: AiStreamOutcome<StageResult<'draft' | 'repair'>>, run: DraftRun): string {
  // A handler may have found nothing usable in what was streamed.
  const manuscript = tidied(asText(outcome.result?.content, outcome.text), run)
  if (!manuscript) throw stageFailure(run)
  return manuscript
}

async function planChapter({ run, stream, notes, kept }: Session): Promise<void> {
  run.memo = normalizeMemo(asRecord(kept.get('memo')))
  if (run.memo.currentTask) return
  const { result } = await stream('memo')
  if (!result?.memo) throw stageFailure(run)
  run.memo = result.memo
  kept.keep('memo', result.memo)
  if (result.truncated) notes.push('写作备忘没有写完，请核对其中的红线和要兑现的内容')
}

async function writeDraft(session: Session): Promise<void> {
  const { run, stream, write, isRetold, offer, notes, context, isAuditedNext } = session
  if (!run.isShortDrama) await planChapter(session)
  const draft = await stream('draft', { isAuditedNext }).catch((error) => {
    // The line broke off what is paid for.
    offer(tidied(manuscriptSoFar(receivedOutputOf(error).text), run))
    throw error
  })
  const text = manuscriptOf(draft, run)
  const doubt = doubtAboutDraft(text, context)
  if (doubt) {
    offer(text)
    throw new Error(`${doubt}，没有写入正文`)
  }
  await write(text)
  run.cutOff = cutOffNotice(draft.meta) || (isRetold() ? RETOLD_NOTICE : '')
  notes.push(run.cutOff, formatKnowledgeNotice(draft.meta.usedKnowledge))
}

/** Nothing for an audit that broke off: what it had not said yet cannot be told from what it did not find. */
async function audit({ run, stream, notes, projectConstraints }: Session, fields: DraftContext = {}) {
  if (run.findings) return run.findings
  const texts = { draftText: run.writtenText, chapterContent: run.writtenText, projectConstraints }
  const { result } = await stream('audit', { ...texts, ...fields })
  if (!result?.audit) throw stageFailure(run)
  if (!result.truncated) return (run.findings = result.audit)
  notes.push('质检没有做完，没有得出结论，请自行检查正文')
  return undefined
}

async function repair(session: Session, issues: AuditIssue[], fields: DraftContext): Promise<void> {
  const { run, stream, write, notes, projectConstraints } = session
  const texts = { chapterContent: run.writtenText, projectConstraints }
  const repaired = await stream('repair', { ...texts, auditIssues: issues, ...fields })
  // A repair without its end would cost the chapter its own.
  if (cutOffNotice(repaired.meta)) return void notes.push('自动修复没有写完，已保留修复前的正文')
  const text = manuscriptOf(repaired, run)
  const doubt = doubtAboutRewriting(text, run.writtenText, run.targetWordCount)
  if (doubt) return void notes.push(`自动修复没有完成：${doubt}，已保留修复前的正文`)
  await write(text)
  run.isRepaired = true
}

async function checkChapter(session: Session): Promise<void> {
  const { run, context } = session
  const result = await audit(session)
  run.auditResult = result ?? null
  if (!result || result.pass || !result.issues.length) return
  const fields = {
    chapterMemoText: run.memo && formatMemoForRepair(run.memo),
    userPrompt: context.authorWishes,
  } satisfies DraftContext
  await repair(session, result.issues, fields)
}

async function checkEpisode(session: Session): Promise<void> {
  const { run, context } = session
  const profile = resolveContextGenreProfile(context)
  const checkLocally = () => resolveDeterministicReport(context, run.writtenText, profile)
  const deterministicReport = checkLocally()
  const fields = { deterministicReport, genreQualityProfileId: profile.genreId } satisfies DraftContext

  const result = await audit(session, fields)
  if (!result && deterministicReport.qualityStatus === 'pass') return
  run.auditResult = mergeShortDramaAuditResult(result, deterministicReport)
  const findings = run.auditResult.issues.filter(({ category }) => category !== AUDIT_FAILURE_CATEGORY)
  const hasVerdict = findings.length === run.auditResult.issues.length
  const namesFault = findings.some(({ severity }) => severity !== 'hint')
  // Where nothing worse than a hint is named there is nothing to mend, so the local report decides alone.
  const { qualityStatus } = hasVerdict && namesFault ? run.auditResult : deterministicReport
  if (qualityStatus === 'pass') return
  await repair(session, findings, fields)
  const repairPassed = run.isRepaired && checkLocally().qualityStatus === 'pass'
  run.auditResult = mergeShortDramaAuditResult(result, deterministicReport, { repairAttempted: true, repairPassed })
}

async function openSession(store: AppStore, run: DraftRun, config: DraftConfig, signal: AbortSignal): Promise<Session> {
  const { isShortDrama } = run
  run.executionLabel = isShortDrama ? '构建剧本提示词…' : '构建写作提示词…'
  const material = await gatherDraftMaterial(store, run, config)
  const readPlot = () =>
    withoutHeading(
      store.projectWorkspaces[run.projectId]?.chapters.find(({ id }) => id === run.chapterId)?.summary ?? '',
    )
  const plot = readPlot()
  const kept = openKeptRun(`draft:${run.chapterId}`, material.context)
  const writeChapter = createDraftWriter(store, run, run.writtenText || material.chapterText)
  async function write(text: string, isInsisted?: boolean): Promise<void> {
    await writeChapter(text, isInsisted)
    kept.forget()
    run.writtenText = text
    run.findings = null
  }
  function offer(text: string): void {
    if (text) run.offer = { text, accept: () => write(text, true) }
  }
  return {
    ...material,
    run,
    kept,
    isAuditedNext: config.enableQualityCheck,
    notes: [`本次 AI ${isShortDrama ? '单集剧本' : '初稿'}流程已完成`, material.referenceUsageLabel],
    stream: (stage, fields) =>
      streamStage(run, stage, { ...material.context, chapterMemo: run.memo, ...fields }, signal),
    offer,
    isRetold: () => readPlot() !== plot,
    write: (text) =>
      write(text).catch((error) => {
        if (error instanceof OvertakenTextError) offer(text)
        throw error
      }),
  }
}

/** Tells its course in `run`. Rejects with the reason of a failure, and as canceled after a stop. */
export async function runDraft(store: AppStore, run: DraftRun, config: DraftConfig, signal: AbortSignal) {
  try {
    const session = await openSession(store, run, config, signal)
    if (!run.writtenText) await writeDraft(session)
    if (config.enableQualityCheck) await (run.isShortDrama ? checkEpisode(session) : checkChapter(session))
    run.executionLabel = session.notes.filter(Boolean).join('；')
    run.outcome = 'done'
  } catch (error) {
    const isStopped = isAiCanceled(error)
    run.executionLabel = isStopped ? '' : errorMessage(error)
    run.outcome = isStopped ? 'stopped' : 'failed'
    throw error
  }
}
