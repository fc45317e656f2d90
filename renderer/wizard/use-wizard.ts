import { useConfirm } from '@renderer/design/confirm'
import { useLeaveQuestion } from '@renderer/design/leave-question'
import { useUnsaved } from '@renderer/design/unsaved'
import { usePageShown } from '@renderer/design/while-shown'
import { useAppStore } from '@renderer/store'
import { openingFlowTypeOf } from '@shared/opening/flows'
import { uniqueId } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, proxyRefs, type Ref, ref, shallowRef, watch } from 'vue'
import { type CollaborativeOpening, createCollaborativeOpening } from './collaborative-opening'
import { createWizardForm, GENERATION_MODES, resolveGenre, type WizardForm } from './form'
import { type KeptOpening, keptOpenings } from './kept-openings'
import { buildOpeningContext, buildQuickOpeningRequest } from './opening-context'
import { canFinalizeOpening, openingHint } from './opening-stages'
import { createProjectCreation } from './project-creation'
import { useWizardAi, type WizardMessages } from './use-wizard-ai'

interface OpenWizard {
  form: Ref<WizardForm>
  opening: CollaborativeOpening
  message: WizardMessages
}

/** Keeps the opening on show with every change, and lists those that were left unfinished. */
function useKeptOpenings({ form, opening, message }: OpenWizard) {
  const store = useAppStore()
  const ask = useConfirm()
  const stored = shallowRef(keptOpenings.list())
  const hasDrafts = computed(() => opening.stages.value.some(({ draftMarkdown }) => draftMarkdown))
  const isCreated = (id: string) => store.projects.some((project) => project.id === id)
  let isKept = true

  function keep(): void {
    if (!hasDrafts.value) return
    const wasKept = isKept
    isKept = keptOpenings.keep({ ...opening.progress.value, form: form.value })
    if (wasKept && !isKept) message.warning('草案无法暂存，创建项目之前请不要离开本页。', { duration: 6000 })
  }

  /** False when the author would rather keep the drafts. */
  async function discard(id: string): Promise<boolean> {
    const isConfirmed = await ask({
      title: '放弃这些草案？',
      content: '项目还没有创建。放弃之后，各阶段的草案和确认结果都不会保留。',
      positiveText: '放弃草案',
      negativeText: '保留草案',
      danger: true,
    })
    if (isConfirmed) keptOpenings.forget(id)
    stored.value = keptOpenings.list()
    return isConfirmed
  }

  async function forgetOnceStored(id: string): Promise<void> {
    if (isCreated(id) && (await store.persistWorkspace()).success) keptOpenings.forget(id)
  }

  watch(opening.progress, keep, { deep: true })
  const unfinished = computed((): KeptOpening[] => stored.value.filter(({ id }) => !isCreated(id)))
  return { unfinished, hasDrafts, keep, discard, forgetOnceStored }
}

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

/** The state of one visit. The page is not kept alive, so leaving it discards the form; drafted stages are kept. */
export function useWizard() {
  const store = useAppStore()
  const message = useMessage()
  const mayLeave = useLeaveQuestion()
  const form = ref(createWizardForm())
  /** Counted from 1. */
  const step = ref(1)
  const isCreating = ref(false)
  const ai = useWizardAi(message)
  const { isGenerating } = ai
  const creation = createProjectCreation(form, store, message)
  const projectContext = (projectId: string) => buildOpeningContext(form.value, projectId, store.referenceWorks)
  const opening = createCollaborativeOpening({ ai, creation, message, projectContext })
  const kept = useKeptOpenings({ form, opening, message })

  useUnsaved(() => {
    if (ai.isCalling.value) return '正在生成的开书资料'
    // Drafted stages are kept with the form, a form by itself is not.
    return !kept.hasDrafts.value && form.value.premise.trim() !== '' && '新建作品'
  }, usePageShown())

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
    if (step.value === 2 && !canContinue.value) return '先选一个题材，或写下自己的。'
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
    const { id } = opening.progress.value
    isCreating.value = true
    await (isAtStages.value ? opening.finalize() : ai.runExclusively('创建项目失败，请稍后重试', create))
    isCreating.value = false
    // The page is gone by now, and with it the watcher that keeps the stages.
    if (opening.progress.value.id !== id) kept.keep()
    await kept.forgetOnceStored(id)
  }

  async function goNext(): Promise<void> {
    if (isGenerating.value || !canContinue.value) return
    if (isLastStep.value) return createProject()
    step.value += 1
    if (isAtStages.value) await opening.start(openingFlowTypeOf(form.value))
  }

  /** Going on again starts a fresh opening, so going back gives this one up. */
  async function activateStep(target: number): Promise<void> {
    if (isGenerating.value || target >= step.value) return
    if (kept.hasDrafts.value && !(await kept.discard(opening.progress.value.id))) return
    opening.reset()
    step.value = target
  }

  async function resume(unfinished: KeptOpening): Promise<void> {
    if (!(await mayLeave())) return
    form.value = unfinished.form
    opening.resume(openingFlowTypeOf(unfinished.form), unfinished)
    step.value = COLLABORATIVE_STEPS.length
  }

  async function leave(): Promise<void> {
    if (!(await mayLeave())) return
    if (kept.hasDrafts.value) message.info('草案已保留，下次新建作品时可以继续。')
    store.showView('projects')
  }

  return proxyRefs({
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
    resume,
    unfinished: kept.unfinished,
    discard: kept.discard,
  })
}
