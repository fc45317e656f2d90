// Takes an episode through the screenplay skills. The host keeps each result as an artifact; the episode's text never
// changes.
import { isAiCanceled } from '@renderer/ai/client'
import type { KeptRun } from '@renderer/ai/kept-run'
import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import type { ScreenplayCreation, ScreenplayReview, ScreenplaySpecialty } from '@shared/ai/tasks/screenplay'
import type { AiSettingsInput } from '@shared/ai/types'
import { asRecord, errorMessage, trimmedText } from '@shared/values'
import { initialStages, persistCheckpoint, type WorkflowMode, type WorkflowStage, type WorkflowStageId } from './stages'

const MAX_REQUEST_LENGTH = 4000

export type WorkflowReports = Record<ScreenplaySpecialty, ScreenplayReview>

export interface WorkflowInput {
  workflowRunId: string
  mode: WorkflowMode
  projectId: string
  projectTitle: string
  projectGenre: string
  chapterId: string
  chapterTitle: string
  sourceText: string
  userPrompt: string
  settings: AiSettingsInput
  signal?: AbortSignal
  /** What an earlier run for the same order has brought, by stage. */
  kept?: Pick<KeptRun, 'get' | 'keep'>
  onStages(stages: readonly WorkflowStage[], changed?: WorkflowStage): void
  /** Is handed the new screenplay as soon as it is written: whatever comes next may fail or be stopped. */
  keepDraft(draftText: string): void
  /** Answers whether to go on. The text is empty when no new screenplay was written. */
  waitForHumanGate(reports: WorkflowReports, draftText: string): Promise<boolean>
  /** Is handed the new screenplay when one was written. Fails when no storyboard comes of it. */
  runFineStoryboard(draftText?: string): Promise<void>
}

/** An archive in plain words stands in several members of its record. */
function toldOnce({ projectBrief, outline, reportMarkdown }: ScreenplayCreation): string {
  return asRecord(projectBrief).markdown === reportMarkdown
    ? reportMarkdown
    : JSON.stringify({ projectBrief, outline, reportMarkdown })
}

function createStageList({ workflowRunId, mode, projectId, chapterId, kept, onStages }: WorkflowInput) {
  let stages: readonly WorkflowStage[] = initialStages(mode)

  function publish(next: readonly WorkflowStage[], changedId?: WorkflowStageId): void {
    stages = next
    onStages(
      stages,
      stages.find(({ id }) => id === changedId),
    )
    persistCheckpoint({ workflowRunId, mode, projectId, chapterId, stages })
  }

  function change(id: WorkflowStageId, status: WorkflowStage['status'], detail: string): void {
    publish(
      stages.map((stage) => (stage.id === id ? { ...stage, status, detail } : stage)),
      id,
    )
  }

  /** Only the stage whose work failed has failed. Another one that ran beside it is open again. */
  function fail(id: WorkflowStageId, error: unknown): void {
    if (stages.some(({ status }) => status === 'failed')) return
    const detail = isAiCanceled(error) ? '已停止' : errorMessage(error)
    const closed = stages.map((stage): WorkflowStage => {
      if (stage.id === id) return { ...stage, status: 'failed', detail }
      return stage.status === 'running' ? { ...stage, status: 'pending', detail: undefined } : stage
    })
    publish(closed, id)
  }

  async function attempt<Result>(id: WorkflowStageId, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } catch (error) {
      fail(id, error)
      throw error
    }
  }

  function callSkill<Result>(id: WorkflowStageId, work: (skillId: string) => Promise<Result>): Promise<Result> {
    const skillId = stages.find((stage) => stage.id === id)?.skillId ?? ''
    change(id, 'running', `正在调用 ${skillId}`)
    return attempt(id, () => work(skillId))
  }

  /** Each is paid for once, whatever fails after it. */
  async function askSkill<Result>(id: WorkflowStageId, work: (skillId: string) => Promise<Result>): Promise<Result> {
    const held = kept?.get(id) as Result | undefined
    if (held !== undefined) return held
    const result = await callSkill(id, work)
    kept?.keep(id, result)
    return result
  }

  publish(stages)
  return { change, attempt, callSkill, askSkill }
}

/** Answers false when the author has stopped at the gate. */
export async function runScreenplayWorkflow(input: WorkflowInput): Promise<boolean> {
  const { projectId, projectTitle, projectGenre, chapterId, settings, signal } = input
  const { change, attempt, callSkill, askSkill } = createStageList(input)
  const request = trimmedText(input.userPrompt, MAX_REQUEST_LENGTH)
  const orderOf = (skillId: string, sourceText: string, instruction: string) => ({
    projectId,
    projectTitle,
    projectGenre,
    sourceText,
    sourceArtifactId: chapterId,
    title: input.chapterTitle,
    skillId,
    userPrompt: instruction + (request && `\n\n用户本次任务要求：${request}`),
    settings,
  })

  const create = (id: 'project-bible' | 'writer', instruction: string) =>
    askSkill(id, (skillId) =>
      runScreenplayTask('screenplay-create', orderOf(skillId, input.sourceText, instruction), { signal }),
    )

  const review = (specialty: ScreenplaySpecialty, sourceText: string, instruction: string, both: AbortSignal) =>
    askSkill(specialty, (skillId) => {
      const order = { ...orderOf(skillId, sourceText, instruction), specialty }
      return runScreenplayTask('screenplay-review', order, { signal: both })
    })

  async function writeDraft(): Promise<string> {
    const bible = await create('project-bible', '建立项目档案，所有不确定信息标记待确认。')
    change('project-bible', 'completed', '项目档案候选已保存')
    const instruction = `根据已确认项目档案生成当前分集候选剧本。项目档案：${toldOnce(bible)}`
    const isKnown = input.kept?.get('writer') !== undefined
    const draft = (await create('writer', instruction)).draftText.trim()
    if (draft && !isKnown) input.keepDraft(draft)
    change('writer', 'completed', draft ? '候选分集剧本已保存' : '已保存 Markdown 候选')
    return draft
  }

  async function reviewText(text: string): Promise<WorkflowReports> {
    // A report without the other is of no use, and would be paid for.
    const failure = new AbortController()
    const both = signal ? AbortSignal.any([signal, failure.signal]) : failure.signal
    const [doctor, dialogue] = await Promise.all([
      review('script-doctor', text, '输出带证据的问题卡与待用户决定项。', both),
      review('dialogue-diagnostic', text, '输出七维台词诊断与可替换台词问题卡。', both),
    ]).catch((error) => {
      failure.abort()
      throw error
    })
    for (const id of ['script-doctor', 'dialogue-diagnostic'] as const) {
      change(id, 'completed', '报告已保存为 screenplay 独立产物')
    }
    return { 'script-doctor': doctor, 'dialogue-diagnostic': dialogue }
  }

  const draft = input.mode === 'full-screenplay' ? await writeDraft() : ''
  const reports = await reviewText(draft || input.sourceText)

  change('human-gate', 'waiting-human', '等待确认是否带着当前版本进入精细分镜')
  if (!(await attempt('human-gate', () => input.waitForHumanGate(reports, draft)))) {
    change('human-gate', 'completed', '用户选择暂停；正式剧本未修改')
    change('fine-storyboard', 'skipped', '等待人工决定后再运行')
    return false
  }
  change('human-gate', 'completed', '已确认进入精细分镜')
  await callSkill('fine-storyboard', () => input.runFineStoryboard(draft || undefined))
  change('fine-storyboard', 'completed', '精细分镜稿已写入平行文档')
  return true
}
