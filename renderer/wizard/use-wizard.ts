import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { openingFlowTypeOf } from '@shared/opening/flows'
import { uniqueId } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref } from 'vue'
import { createCollaborativeOpening } from './collaborative-opening'
import { createWizardForm, GENERATION_MODES, resolveGenre } from './form'
import { buildOpeningContext, buildQuickOpeningRequest } from './opening-context'
import { canFinalizeOpening, openingHint } from './opening-stages'
import { createProjectCreation } from './project-creation'
import { useWizardAi } from './use-wizard-ai'

export interface WizardStep {
  title: string
  description: string
}

const FORM_STEPS: readonly WizardStep[] = [
  { title: '作品形态', description: '名称、类型与篇幅' },
  { title: '题材', description: '决定默认的节奏与写法' },
  { title: '故事前提', description: '用几句话说清这个故事' },
  { title: '开书方式', description: 'AI 参与到哪一步' },
]
const COLLABORATIVE_STEPS = [...FORM_STEPS, { title: '协同开书', description: '逐段起草、修改、确认' }]

/** The state of one visit. The page is not kept alive, so leaving it discards the form and the stages. */
export function useWizard() {
  const store = useAppStore()
  const message = useMessage()
  const ask = useConfirm()
  const form = ref(createWizardForm())
  /** Counted from 1. */
  const step = ref(1)
  const isCreating = ref(false)
  const ai = useWizardAi(message)
  const { isGenerating } = ai
  const creation = createProjectCreation(form, store, message)
  const projectContext = (projectId: string) => buildOpeningContext(form.value, projectId, store.referenceWorks)
  const opening = createCollaborativeOpening({ ai, creation, message, projectContext })

  const steps = computed(() => (form.value.generationMode === 'collaborative' ? COLLABORATIVE_STEPS : FORM_STEPS))
  const isAtStages = computed(() => step.value > FORM_STEPS.length)
  const isLastStep = computed(() => step.value === steps.value.length)
  const canContinue = computed(() => {
    if (isAtStages.value) return canFinalizeOpening(opening.stages.value)
    if (step.value === 1) return form.value.title.trim() !== ''
    return step.value !== 2 || resolveGenre(form.value).trim() !== ''
  })
  const hint = computed(() => {
    if (isCreating.value) return '正在写入设定、人物与大纲，通常需要几分钟；完成后会直接进入项目。'
    if (isAtStages.value) return openingHint(opening.stages.value)
    if (step.value <= 2) return '创建完成后会直接进入项目工作台。'
    return GENERATION_MODES.find(({ value }) => value === form.value.generationMode)?.outlook
  })

  async function openQuickly(): Promise<void> {
    const projectId = uniqueId('project')
    const answer = await ai.runWizardGenerateAi(buildQuickOpeningRequest(form.value, projectId, store.referenceWorks))
    creation.createFromAnswer(projectId, answer, '快速自动开书完成')
  }

  async function createProject(): Promise<void> {
    const create = form.value.generationMode === 'quick' ? openQuickly : creation.createBlank
    isCreating.value = true
    await (isAtStages.value ? opening.finalize() : ai.runExclusively('创建项目失败，请稍后重试', create))
    isCreating.value = false
  }

  async function goNext(): Promise<void> {
    if (isGenerating.value || !canContinue.value) return
    if (isLastStep.value) return createProject()
    step.value += 1
    if (isAtStages.value) await opening.start(openingFlowTypeOf(form.value))
  }

  /** There is no way back to the drafts, and they were paid for. */
  async function mayLeaveStep(): Promise<boolean> {
    if (!isAtStages.value || !opening.stages.value.some(({ draftMarkdown }) => draftMarkdown)) return true
    return ask({
      title: '放弃这些草案？',
      content: '项目还没有创建。离开这一步，各阶段的草案和确认结果都不会保留。',
      positiveText: '放弃草案',
      negativeText: '继续开书',
      danger: true,
    })
  }

  async function activateStep(target: number): Promise<void> {
    if (!isGenerating.value && target < step.value && (await mayLeaveStep())) step.value = target
  }

  async function leave(): Promise<void> {
    if (await mayLeaveStep()) store.showView('projects')
  }

  return {
    form,
    step,
    steps,
    ai,
    opening,
    isGenerating,
    isCreating,
    isLastStep,
    canContinue,
    hint,
    goNext,
    activateStep,
    leave,
  }
}
