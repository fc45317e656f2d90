import { whileAwaited } from '@renderer/ai/awaited'
import { choose, useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import { createKeptList } from '@renderer/store/kept-list'
import { asText, errorMessage, trimmedList, trimmedText } from '@shared/values'
import { applyVisualStyleAnalysis } from '@shared/visual-style/analysis'
import { normalizeVisualStyleProfile } from '@shared/visual-style/normalize-profile'
import {
  adoptAnalyzedVisualStyle,
  editVisualStyleTexts,
  MAX_STYLE_CONSTRAINT_LENGTH,
  type VisualStyleTextEdits,
} from '@shared/visual-style/profile-changes'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleProfile } from '@shared/visual-style/types'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowRef, watch } from 'vue'
import { contestedTexts, textsLeftOut } from './profile-texts'
import { NO_PROJECT } from './wording'

export interface AnalysisDraft {
  /** The project's. */
  id: string
  profile: VisualStyleProfile
  /** The project's, as the analysis began with it. */
  before: VisualStyleProfile
  modelLabel: string
  /** The labels of what the model has not written, and what therefore stays. */
  leftOut: string[]
}

const taskKeyOf = (projectId: string) => `visual-style-analysis:${projectId}`

// An analysis is paid for and takes a while: its result waits for the author, whatever is open by then.
const keptDrafts = createKeptList('plotvane:unsaved-style-analyses', (stored): AnalysisDraft | undefined => {
  const profile = normalizeVisualStyleProfile(stored.profile)
  if (!profile) return undefined
  // One of an earlier version does not say: there, whatever differs may be the author's.
  const before = normalizeVisualStyleProfile(stored.before) ?? profile
  return {
    id: asText(stored.id),
    profile,
    before,
    modelLabel: asText(stored.modelLabel),
    leftOut: trimmedList(stored.leftOut),
  }
})
const drafts = shallowRef<readonly AnalysisDraft[]>()
const isDraftShown = ref(false)
accountResets.add(() => {
  drafts.value = undefined
  isDraftShown.value = false
})

const draftsOfOthers = (projectId: string) => (drafts.value ?? keptDrafts.list()).filter(({ id }) => id !== projectId)

function keepDraft(draft: AnalysisDraft): void {
  drafts.value = [draft, ...draftsOfOthers(draft.id)]
  keptDrafts.keep(draft)
}

function forgetDraft(projectId: string): void {
  drafts.value = draftsOfOthers(projectId)
  keptDrafts.forget(projectId)
}

export function useStyleAnalysis() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const customProfile = computed(() =>
    store.visualStyleProfile?.presetId === CUSTOM_VISUAL_STYLE_PRESET_ID ? store.visualStyleProfile : null,
  )
  drafts.value ??= keptDrafts.list()
  const draft = computed(() => customProfile.value && drafts.value?.find(({ id }) => id === store.selectedProjectId))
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

  async function analyze(current: VisualStyleProfile, id: string, styleConstraint: string): Promise<AnalysisDraft> {
    const saved = await store.persistWorkspace()
    if (!saved.success) throw new Error(saved.error || '视觉档案保存失败，无法开始分析')
    const answer = await whileAwaited(
      { task: 'visual-style-analysis', context: { projectId: id } },
      platformApi.analyzeVisualStyleReferences({ settings: store.appSettings, projectId: id, styleConstraint }),
    )
    if (!answer.success) throw new Error(answer.error || '视觉圣经分析失败')
    const profile = applyVisualStyleAnalysis(current, answer.analysis, styleConstraint)
    return {
      id,
      profile,
      before: current,
      modelLabel: answer.modelLabel || answer.model || 'GPT 多图视觉模型',
      leftOut: textsLeftOut(answer.analysis),
    }
  }

  async function analyzeCustomVisualStyle(): Promise<void> {
    const projectId = store.selectedProjectId
    if (!customProfile.value || isAnalyzing.value) return
    if (!projectId) return void message.warning(NO_PROJECT)
    if (!customProfile.value.references.some(({ enabled }) => enabled))
      return void message.warning('请先上传并启用至少一张参考图')
    saveConstraintDraft()
    const profile = customProfile.value
    try {
      const task = { key: taskKeyOf(projectId), kind: 'other', label: '分析视觉风格', timeoutMs: 0 }
      const styleConstraint = writtenConstraint()
      keepDraft(await store.runTrackedAiTask(task, () => analyze(profile, projectId, styleConstraint)))
      isDraftShown.value = projectId === store.selectedProjectId && !!draft.value
      if (!isDraftShown.value) message.info('视觉圣经已分析完成，回到该项目的自定义视觉风格即可查看并保存')
    } catch (error) {
      message.error(errorMessage(error, '视觉圣经分析失败'))
    }
  }

  /** Asks where the author has written a text himself. */
  async function saveAnalysisDraft(): Promise<void> {
    const [shown, current] = [draft.value, customProfile.value]
    if (!shown || !current) return
    const own = contestedTexts(shown.before, current, shown.profile)
    const question = {
      title: '这些内容是手写的',
      content: own
        .map(({ label, text, lateText }) => `${label}\n现在的内容：${text}\n分析写的：${lateText}`)
        .join('\n\n'),
      positiveText: '换成分析写的',
      negativeText: '保留我写的',
    }
    const answer = own.length > 0 ? await choose(confirm, question) : 'positive'
    if (!answer || draft.value !== shown) return
    const kept: VisualStyleTextEdits = {}
    if (answer === 'negative') for (const { writeTo, text } of own) writeTo(kept, text)
    const analyzed = { ...shown.profile, styleConstraint: writtenConstraint() }
    const adopted = adoptAnalyzedVisualStyle(analyzed, customProfile.value)
    store.updateVisualStyleProfile(answer === 'negative' ? editVisualStyleTexts(adopted, kept) : adopted)
    forgetDraft(shown.id)
    isDraftShown.value = false
    message.success(`已保存由 ${shown.modelLabel} 分析生成的视觉圣经`)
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
