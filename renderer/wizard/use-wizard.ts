import { useAppStore } from '@renderer/store'
import { createProjectWorkspaceSeed } from '@shared/opening/blank-seed'
import type { WizardValues } from '@shared/opening/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref } from 'vue'
import { buildWizardValues, createWizardForm, GENERATION_MODES, type GenerationMode, resolveGenre } from './form'

export interface WizardStep {
  title: string
  description: string
}

export const FORM_STEPS: readonly WizardStep[] = [
  { title: '作品形态', description: '名称、类型与篇幅' },
  { title: '题材', description: '决定默认的节奏与写法' },
  { title: '故事前提', description: '用几句话说清这个故事' },
  { title: '开书方式', description: '从哪里写起' },
]

/** The state of one visit. The page is not kept alive, so leaving it discards the form. */
export function useWizard() {
  const store = useAppStore()
  const message = useMessage()
  const form = ref(createWizardForm())
  /** Counted from 1. */
  const step = ref(1)
  const isGenerating = ref(false)

  const isLastStep = computed(() => step.value === FORM_STEPS.length)
  const canContinue = computed(() => {
    if (step.value === 1) return form.value.title.trim() !== ''
    return step.value !== 2 || resolveGenre(form.value).trim() !== ''
  })
  const hint = computed(() => {
    if (step.value <= 2) return '创建完成后会直接进入项目工作台。'
    return GENERATION_MODES.find(({ value }) => value === form.value.generationMode)?.outlook
  })

  function createBlankProject(values: WizardValues): void {
    store.createProjectWorkspace(createProjectWorkspaceSeed(values))
    if (store.hasLoadedWorkspace) message.success('空白项目已创建；本次未使用拆书参考资产')
    else message.warning('项目已打开，但本地数据读取失败，其中的内容不会保存', { duration: 6000 })
  }

  const creators: Record<GenerationMode, (values: WizardValues) => void | Promise<void>> = { off: createBlankProject }

  async function createProject(): Promise<void> {
    isGenerating.value = true
    try {
      await creators[form.value.generationMode](buildWizardValues(form.value))
    } catch (error) {
      message.error(errorMessage(error, '创建项目失败，请稍后重试'))
    } finally {
      isGenerating.value = false
    }
  }

  async function goNext(): Promise<void> {
    if (isGenerating.value || !canContinue.value) return
    if (isLastStep.value) await createProject()
    else step.value += 1
  }

  function activateStep(target: number): void {
    if (!isGenerating.value && target < step.value) step.value = target
  }

  return { form, step, isGenerating, isLastStep, canContinue, hint, goNext, activateStep }
}
