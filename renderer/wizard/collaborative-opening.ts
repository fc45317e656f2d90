// An opening that author and AI write stage by stage. The workspace hears of it when the project is created.
import type { OpeningContext } from '@shared/ai/tasks/opening'
import { OPENING_FLOWS, type OpeningFlowType } from '@shared/opening/flows'
import { readOpeningStageDraft } from '@shared/opening/stage-draft'
import { uniqueId } from '@shared/values'
import { computed, ref } from 'vue'
import type { OpeningProgress } from './kept-openings'
import {
  allowsManualEpisodeOutlineImport,
  applyStageResult,
  awaitAuthor,
  canFinalizeOpening,
  createOpeningStages,
  EPISODE_OUTLINE_STAGE,
  isLocked,
  markLaterStagesStale,
  noteFeedback,
  type OpeningStageState,
  serializeOpeningStage,
} from './opening-stages'
import type { ProjectCreation } from './project-creation'
import type { WizardAi, WizardMessages } from './use-wizard-ai'

const STAGE_FAILED = '协同开书阶段生成失败'
const FINALIZE_FAILED = '协同开书最终整理失败'

interface OpeningServices {
  ai: WizardAi
  creation: ProjectCreation
  message: WizardMessages
  projectContext(projectId: string): OpeningContext
}

export type CollaborativeOpening = ReturnType<typeof createCollaborativeOpening>

export function createCollaborativeOpening({ ai, creation, message, projectContext }: OpeningServices) {
  const stages = ref<OpeningStageState[]>([])
  const activeStageId = ref('')
  const feedback = ref('')
  const activeStage = computed(() => stages.value.find(({ id }) => id === activeStageId.value))
  const lockedStages = computed(() => stages.value.filter(isLocked))
  let flowType: OpeningFlowType = 'long'
  const projectId = ref('')
  const progress = computed(
    (): OpeningProgress => ({
      id: projectId.value,
      stages: stages.value,
      activeStageId: activeStageId.value,
      feedback: feedback.value,
    }),
  )

  function buildOpeningAiContext(stage?: OpeningStageState, userFeedback = ''): OpeningContext {
    return {
      ...projectContext(projectId.value),
      stageId: stage?.id ?? '',
      userFeedback,
      lockedStages: lockedStages.value.map(serializeOpeningStage),
      currentDraft: stage ? serializeOpeningStage(stage) : null,
      feedbackHistory: stage?.feedbackHistory ?? [],
    }
  }

  /** Drafts the stage on show. After a failure the feedback stays in its box, to be sent again. */
  function generate(userFeedback = ''): Promise<void> {
    return ai.runExclusively(STAGE_FAILED, async () => {
      const stage = activeStage.value
      if (!stage) return
      noteFeedback(stage, 'user', userFeedback)
      stage.status = 'drafting'
      try {
        const context = buildOpeningAiContext(stage, userFeedback)
        const task = OPENING_FLOWS[flowType].stageTask
        const { result } = await ai.runWizardGenerateAi({ task, context, failureText: STAGE_FAILED })
        const isCut = result.truncated === true
        applyStageResult(stage, readOpeningStageDraft(result), { isRevision: userFeedback !== '', isCut })
        // What was typed and not sent is still the author's to send.
        if (userFeedback) feedback.value = ''
        if (!isCut) return
        const notice = 'AI 的回答没有写完，这份草案可能不完整，请检查后再确认。'
        message.warning(notice)
      } finally {
        awaitAuthor(stage)
      }
    })
  }

  function resume(flow: OpeningFlowType, reached: OpeningProgress): void {
    flowType = flow
    projectId.value = reached.id
    stages.value = reached.stages
    activeStageId.value = reached.activeStageId
    feedback.value = reached.feedback
  }

  function reset(flow = flowType): void {
    const blank = createOpeningStages(flow)
    resume(flow, { id: uniqueId('project'), stages: blank, activeStageId: blank[0]?.id ?? '', feedback: '' })
  }

  function start(flow: OpeningFlowType): Promise<void> {
    reset(flow)
    return generate()
  }

  /** Not during a call: its late draft would unlock the stage again. */
  async function confirm(): Promise<void> {
    const stage = activeStage.value
    if (!stage?.draftMarkdown || ai.isGenerating.value) return
    stage.status = 'locked'
    markLaterStagesStale(stages.value, stage)
    const next = stages.value[stages.value.indexOf(stage) + 1]
    if (!next) return
    activeStageId.value = next.id
    if (next.id === EPISODE_OUTLINE_STAGE) {
      message.info('已确认角色/阻力系统，可以直接创建项目；如需 AI 生成集纲，点击“重新生成”继续。')
    } else if (!next.draftMarkdown || next.status === 'stale') await generate()
  }

  function reopen(): void {
    const stage = activeStage.value
    if (!stage || ai.isGenerating.value) return
    awaitAuthor(stage)
    markLaterStagesStale(stages.value, stage)
  }

  async function submitFeedback(): Promise<void> {
    const text = feedback.value.trim()
    if (!text) return void message.warning('请先写下要修改的方向')
    reopen()
    await generate(text)
  }

  /** The project lacks much of what was confirmed, so the stages go on as an opening of their own. */
  function keepStages(): void {
    projectId.value = uniqueId('project')
    message.info('已确认的各阶段草案仍然保留，下次新建作品时可以继续。', { duration: 10_000 })
  }

  async function finalize(): Promise<void> {
    if (!canFinalizeOpening(stages.value)) return
    await ai.runExclusively(FINALIZE_FAILED, async () => {
      if (flowType === 'short-drama') {
        if (!creation.createFromDramaStages(projectId.value, lockedStages.value)) keepStages()
        return
      }
      const allowManualEpisodeOutlineImport = allowsManualEpisodeOutlineImport(stages.value)
      const answer = await ai.runWizardGenerateAi({
        task: 'story-opening-finalize',
        context: { ...buildOpeningAiContext(), allowManualEpisodeOutlineImport },
        failureText: FINALIZE_FAILED,
      })
      creation.createFromAnswer(projectId.value, answer, '协同开书完成，项目已创建')
      if (answer.result.truncated) keepStages()
    })
  }

  function activate(stageId: string): void {
    if (!ai.isGenerating.value) activeStageId.value = stageId
  }

  return {
    stages,
    activeStage,
    feedback,
    progress,
    start,
    resume,
    reset,
    activate,
    generate,
    confirm,
    reopen,
    submitFeedback,
    finalize,
  }
}
