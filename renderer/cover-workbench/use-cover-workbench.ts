import { useImageLine } from '@renderer/images/image-line'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { resolveAssetImage } from '@renderer/store/images/asset-image-cache'
import { useKeptForm } from '@renderer/workbench/kept-form'
import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { errorMessage } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import {
  buildCoverPromptWorkbenchResult,
  buildWorkbenchFingerprint,
  type CoverInputs,
  type CoverPromptWorkbenchResult,
  createWorkbenchInput,
  inputsOfHistoryItem,
  missingInputWarning,
} from './cover-prompt'
import { AI_COVER_TASK_PREFIX, type CoverMessages, generateCover, stopCoverGeneration } from './generate-cover'
import { createHistoryItem, titleOf } from './history'

/** The inputs and the prompt that was last built from them, or taken from the history. */
function useCoverPrompt(message: CoverMessages) {
  const blank = (): CoverInputs => ({ bookTitle: '', genre: '', targetPlatform: '', authorName: '', extraNotes: '' })
  const { form: workbench } = useKeptForm('封面工作台', blank, '')
  const generatedPrompt = shallowRef<CoverPromptWorkbenchResult>()
  const fingerprint = ref('')
  const isPromptStale = computed(
    () => !!generatedPrompt.value && fingerprint.value !== buildWorkbenchFingerprint(workbench.value),
  )

  function keepPrompt(result: CoverPromptWorkbenchResult): CoverPromptWorkbenchResult {
    generatedPrompt.value = result
    fingerprint.value = buildWorkbenchFingerprint(workbench.value)
    return result
  }

  /** Nothing when an input is missing. */
  function generateCoverPrompt(): CoverPromptWorkbenchResult | undefined {
    return ensureInputsReady() ? keepPrompt(buildCoverPromptWorkbenchResult(workbench.value)) : undefined
  }

  function ensureInputsReady(): boolean {
    const warning = missingInputWarning(workbench.value)
    if (warning) message.warning(warning)
    return !warning
  }

  function currentPrompt(): CoverPromptWorkbenchResult | undefined {
    if (!generatedPrompt.value || isPromptStale.value) return generateCoverPrompt()
    return ensureInputsReady() ? generatedPrompt.value : undefined
  }

  return { workbench, generatedPrompt, isPromptStale, keepPrompt, generateCoverPrompt, currentPrompt }
}

async function saveCoverToFile(item: CoverWorkbenchHistoryItem | undefined, message: CoverMessages): Promise<void> {
  if (!item || !(await resolveAssetImage(item.cover))) return void message.warning('当前没有可保存的封面图片。')
  // The host writes the stored bytes as they are, so the name must not promise another format.
  const ext = /\.(jpg|webp|gif)$/.exec(item.cover)?.[1] ?? 'png'
  const defaultFileName = `${titleOf(item) || 'cover'}-封面-${Date.now()}.${ext}`
  try {
    const answer = await platformApi.saveCoverImage({ dataUrl: item.cover, defaultFileName })
    if (answer.canceled) return
    if (answer.success) message.success(`封面已保存到：${answer.filePath}`)
    else message.error(answer.error || '保存失败')
  } catch (error) {
    message.error(errorMessage(error, '封面保存失败'))
  }
}

export function useCoverWorkbench(message: CoverMessages) {
  const store = useAppStore()
  const { keepPrompt, currentPrompt, ...form } = useCoverPrompt(message)
  const line = useImageLine()
  const revisedPrompt = ref('')
  const chosenCover = ref('')
  /** Until the author chooses, the newest picture is shown. */
  const previewCoverUrl = computed(() => chosenCover.value || (store.coverWorkbenchHistory[0]?.cover ?? ''))
  const isGeneratingImage = computed(() => store.isAiTaskRunningWithPrefix(AI_COVER_TASK_PREFIX))

  async function generateCoverImage(): Promise<void> {
    const promptResult = isGeneratingImage.value ? undefined : currentPrompt()
    if (!promptResult) return
    if (!line.isReady.value) return void message.warning(line.summary.value)
    const order = createHistoryItem('', createWorkbenchInput(form.workbench.value), promptResult)
    const made = await generateCover(order, message)
    if (!made) return
    revisedPrompt.value = made.revisedPrompt
    chosenCover.value = made.cover
  }

  function reuseHistoryItem(item: CoverWorkbenchHistoryItem): void {
    form.workbench.value = inputsOfHistoryItem(item)
    keepPrompt({ title: item.promptTitle, summary: item.summary, prompt: item.prompt, keywords: item.keywords })
    revisedPrompt.value = ''
    message.success('已复用这条历史记录的参数。')
  }

  return {
    ...form,
    revisedPrompt,
    previewCoverUrl,
    isGeneratingImage,
    generateCoverImage,
    stopCoverGeneration,
    reuseHistoryItem,
    useHistoryCover: ({ cover }: CoverWorkbenchHistoryItem) => void (chosenCover.value = cover),
    saveCoverToLocal: (item = store.coverWorkbenchHistory.find(({ cover }) => cover === previewCoverUrl.value)) =>
      saveCoverToFile(item, message),
  }
}
