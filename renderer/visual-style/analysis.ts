import { whileAwaited } from '@renderer/ai/awaited'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import { errorMessage, trimmedText } from '@shared/values'
import { applyVisualStyleAnalysis } from '@shared/visual-style/analysis'
import { adoptAnalyzedVisualStyle, MAX_STYLE_CONSTRAINT_LENGTH } from '@shared/visual-style/profile-changes'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleProfile } from '@shared/visual-style/types'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowRef, watch } from 'vue'
import { NO_PROJECT } from './wording'

export interface AnalysisDraft {
  projectId: string
  profile: VisualStyleProfile
  modelLabel: string
}

const taskKeyOf = (projectId: string) => `visual-style-analysis:${projectId}`

// An analysis is paid for and takes a while: its result outlives the panel that asked for it.
const draft = shallowRef<AnalysisDraft>()
const isDraftShown = ref(false)
accountResets.add(() => {
  draft.value = undefined
  isDraftShown.value = false
})

export function useStyleAnalysis() {
  const store = useAppStore()
  const message = useMessage()
  const customProfile = computed(() =>
    store.visualStyleProfile?.presetId === CUSTOM_VISUAL_STYLE_PRESET_ID ? store.visualStyleProfile : null,
  )
  const isAnalyzing = computed(() => store.isAiTaskRunning(taskKeyOf(store.selectedProjectId)))
  const constraint = ref('')
  const writtenConstraint = () => trimmedText(constraint.value, MAX_STYLE_CONSTRAINT_LENGTH)

  watch(
    [() => store.selectedProjectId, () => customProfile.value?.styleConstraint],
    ([, stored = '']) => {
      // A save while the author is typing takes no blank from the end of the field.
      if (stored !== writtenConstraint()) constraint.value = stored
    },
    // At once, or a save in between would put the text into the next project.
    { immediate: true, flush: 'sync' },
  )

  function saveConstraintDraft(): void {
    const profile = customProfile.value
    const styleConstraint = writtenConstraint()
    if (profile && profile.styleConstraint !== styleConstraint)
      store.updateVisualStyleProfile({ ...profile, styleConstraint })
  }

  async function analyze(projectId: string, styleConstraint: string): Promise<AnalysisDraft> {
    const saved = await store.persistWorkspace()
    if (!saved.success) throw new Error(saved.error || '视觉档案保存失败，无法开始分析')
    const answer = await whileAwaited(
      { task: 'visual-style-analysis', context: { projectId } },
      platformApi.analyzeVisualStyleReferences({ settings: store.appSettings, projectId, styleConstraint }),
    )
    if (!answer.success) throw new Error(answer.error || '视觉圣经分析失败')
    const current = store.visualStyleProfile
    if (store.selectedProjectId !== projectId || current?.presetId !== CUSTOM_VISUAL_STYLE_PRESET_ID) {
      throw new Error('分析期间项目或视觉风格已切换，请重新分析')
    }
    const profile = applyVisualStyleAnalysis(current, answer.analysis, styleConstraint)
    return { projectId, profile, modelLabel: answer.modelLabel || answer.model || 'GPT 多图视觉模型' }
  }

  async function analyzeCustomVisualStyle(): Promise<void> {
    const projectId = store.selectedProjectId
    if (!customProfile.value || isAnalyzing.value) return
    if (!projectId) return void message.warning(NO_PROJECT)
    if (!customProfile.value.references.some(({ enabled }) => enabled))
      return void message.warning('请先上传并启用至少一张参考图')
    saveConstraintDraft()
    try {
      const task = { key: taskKeyOf(projectId), kind: 'other', label: '分析视觉风格', timeoutMs: 0 }
      const styleConstraint = writtenConstraint()
      draft.value = await store.runTrackedAiTask(task, () => analyze(projectId, styleConstraint))
      isDraftShown.value = true
    } catch (error) {
      message.error(errorMessage(error, '视觉圣经分析失败'))
    }
  }

  function saveAnalysisDraft(): void {
    if (!draft.value) return
    const { projectId, profile, modelLabel } = draft.value
    if (projectId !== store.selectedProjectId) return void message.warning('项目已切换，请返回原项目后保存视觉圣经')
    const styleConstraint = customProfile.value ? writtenConstraint() : profile.styleConstraint
    store.updateVisualStyleProfile(adoptAnalyzedVisualStyle({ ...profile, styleConstraint }, customProfile.value))
    draft.value = undefined
    isDraftShown.value = false
    message.success(`已保存由 ${modelLabel} 分析生成的视觉圣经`)
  }

  return {
    customProfile,
    constraint,
    isAnalyzing,
    draft,
    isDraftShown,
    saveConstraintDraft,
    analyzeCustomVisualStyle,
    saveAnalysisDraft,
  }
}
