// An opening that author and AI write stage by stage. The workspace hears of it when the project is created.
import { lines } from '@shared/ai/prompt-layout'
import type { OpeningContext } from '@shared/ai/tasks/opening'
import { OPENING_FLOWS, type OpeningFlowType } from '@shared/opening/flows'
import { readOpeningStageDraft } from '@shared/opening/stage-draft'
import { uniqueId } from '@shared/values'
import { computed, ref } from 'vue'
import type { OpeningProgress } from './kept-openings'
import {
  allowsManualEpisodeOutlineImport,
  applyStageResult,
  basisOf,
  canFinalizeOpening,
  createOpeningStages,
  EPISODE_OUTLINE_STAGE,
  isLocked,
  noteFeedback,
  type OpeningStageState,
  serializeOpeningStage,
  settleStages,
  showDraft,
} from './opening-stages'
import type { ProjectCreation } from './project-creation'
import type { WizardAi, WizardMessages } from './use-wizard-ai'

const STAGE_FAILED = '协同开书阶段生成失败'
const FINALIZE_FAILED = '协同开书最终整理失败'
/** Unasked, a model writes the draft in another way, and with it goes what the author has had corrected. */
const FOLLOW_EARLIER_STAGES = '前面的阶段改动过：这份草案里与它们对不上的地方都改过来，其余保持原样。'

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
  const activeStage = computed(() => stages.value.find(({ id }) => id === activeStageId.value))
  const lockedStages = computed(() => stages.value.filter(isLocked))
  let flowType: OpeningFlowType = 'long'
  const projectId = ref('')
  const progress = computed(
    (): OpeningProgress => ({
      id: projectId.value,
      stages: stages.value,
      activeStageId: activeStageId.value,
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

  /** Drafts the stage on show as its box says. After a failure that stays in the box, to be sent again. */
  function generate(): Promise<void> {
    return ai.runExclusively(STAGE_FAILED, async () => {
      const stage = activeStage.value
      if (!stage) return
      const typed = stage.feedback.trim()
      const userFeedback = lines(typed, stage.status === 'stale' && FOLLOW_EARLIER_STAGES)
      const basis = basisOf(stages.value, stage)
      noteFeedback(stage, 'user', typed)
      stage.status = 'drafting'
      try {
        const context = buildOpeningAiContext(stage, userFeedback)
        const task = OPENING_FLOWS[flowType].stageTask
        const { result } = await ai.runWizardGenerateAi({ task, context, failureText: STAGE_FAILED })
        const isCut = result.truncated === true
        // A novel's patch is only read, with the draft. A drama's goes into the project, and may list changes alone.
        const isRevision = userFeedback !== '' && flowType === 'short-drama'
        applyStageResult(stage, readOpeningStageDraft(result), { isRevision, isCut, basis })
        stage.feedback = ''
        if (!isCut) return
        const notice = 'AI 的回答没有写完，这份草案可能不完整，请检查后再确认。'
        message.warning(notice)
      } finally {
        settleStages(stages.value)
      }
    })
  }

  function resume(flow: OpeningFlowType, reached: OpeningProgress): void {
    flowType = flow
    projectId.value = reached.id
    stages.value = reached.stages
    activeStageId.value = reached.activeStageId
  }

  function reset(flow = flowType): void {
    const blank = createOpeningStages(flow)
    resume(flow, { id: uniqueId('project'), stages: blank, activeStageId: blank[0]?.id ?? '' })
  }

  function start(flow: OpeningFlowType): Promise<void> {
    reset(flow)
    return generate()
  }

  /** Not during a call: its late draft would unlock the stage again. */
  async function confirm(): Promise<void> {
    const stage = activeStage.value
    if (!stage?.draftMarkdown || ai.isGenerating.value) return
    if (stage.feedback.trim()) return void message.warning('写下的意见还没有用上：请按意见修改，或删去它再确认')
    stage.isConfirmed = true
    stage.basis = basisOf(stages.value, stage)
    settleStages(stages.value)
    const next = stages.value[stages.value.indexOf(stage) + 1]
    if (!next) return
    activeStageId.value = next.id
    // A draft is the author's to replace.
    if (next.draftMarkdown) return
    if (next.id === EPISODE_OUTLINE_STAGE) {
      message.info('已确认角色/阻力系统，可以直接创建项目；如需 AI 生成集纲，点击“重新生成”继续。')
    } else await generate()
  }

  function reopen(): void {
    const stage = activeStage.value
    if (!stage || ai.isGenerating.value) return
    stage.isConfirmed = false
    settleStages(stages.value)
  }

  async function submitFeedback(): Promise<void> {
    if (!activeStage.value?.feedback.trim()) return void message.warning('请先写下要修改的方向')
    await generate()
  }

  function turnTo(draftNumber: number): void {
    if (!activeStage.value || ai.isGenerating.value) return
    showDraft(activeStage.value, draftNumber)
    settleStages(stages.value)
  }

  /** The project lacks much of what was confirmed, so the stages go on as an opening of their own. */
  function keepStages(): void {
    projectId.value = uniqueId('project')
    message.info('已确认的各阶段草案仍然保留，下次新建作品时可以继续。', { duration: 10_000 })
  }

  async function finalize(): Promise<void> {
    if (!canFinalizeOpening(stages.value)) return
    await ai.runExclusively(FINALIZE_FAILED, async () => {
      const id = projectId.value
      if (flowType === 'short-drama') {
        const isWhole = creation.createFromDramaStages(id, lockedStages.value)
        creation.fileDrafts(
          id,
          stages.value.filter((stage) => !isLocked(stage)),
        )
        if (!isWhole) keepStages()
        return
      }
      const allowManualEpisodeOutlineImport = allowsManualEpisodeOutlineImport(stages.value)
      const answer = await ai.runWizardGenerateAi({
        task: 'story-opening-finalize',
        context: { ...buildOpeningAiContext(), allowManualEpisodeOutlineImport },
        failureText: FINALIZE_FAILED,
      })
      creation.createFromAnswer(id, answer, '协同开书完成，项目已创建')
      creation.fileDrafts(id, stages.value)
      if (answer.result.truncated) keepStages()
    })
  }

  function activate(stageId: string): void {
    if (!ai.isGenerating.value) activeStageId.value = stageId
  }

  return {
    stages,
    activeStage,
    progress,
    start,
    resume,
    reset,
    activate,
    generate,
    confirm,
    reopen,
    submitFeedback,
    turnTo,
    finalize,
  }
}
