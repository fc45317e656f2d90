import { type AiAnswer, type AiRequest, isAiCanceled, requestAi } from '@renderer/ai/client'
import { platformApi } from '@renderer/platform/api'
import type { AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import { errorMessage, uniqueId } from '@shared/values'
import type { MessageApi } from 'naive-ui'
import { computed, onScopeDispose, ref } from 'vue'

export type WizardMessages = Pick<MessageApi, 'info' | 'success' | 'warning' | 'error'>
export type WizardAi = ReturnType<typeof useWizardAi>

/** The wizard's work, one piece at a time. Leaving the page stops its call, so that no work appears afterwards. */
export function useWizardAi(message: WizardMessages) {
  const isGenerating = ref(false)
  const isCancellingGeneration = ref(false)
  const activeAiClientTaskId = ref('')
  const visit = new AbortController()
  onScopeDispose(() => visit.abort())

  /** Does nothing while other work runs. A failure is shown, not thrown. */
  async function runExclusively(fallback: string, work: () => void | Promise<void>): Promise<void> {
    if (isGenerating.value) return
    isGenerating.value = true
    try {
      await work()
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, fallback))
    } finally {
      isGenerating.value = false
    }
  }

  async function runWizardGenerateAi<Kind extends TypedTaskKind>(
    request: AiRequest<Kind>,
  ): Promise<AiAnswer<AiResultOf<Kind>>> {
    const clientTaskId = uniqueId(request.task)
    activeAiClientTaskId.value = clientTaskId
    try {
      return await requestAi(request, { clientTaskId, signal: visit.signal })
    } finally {
      activeAiClientTaskId.value = ''
    }
  }

  /** The stopped call then fails like any other. */
  async function cancelGeneration(): Promise<void> {
    if (!activeAiClientTaskId.value || isCancellingGeneration.value) return
    isCancellingGeneration.value = true
    try {
      const answer = await platformApi.cancelAiTask(activeAiClientTaskId.value)
      if (answer.success) message.info('已请求停止当前生成。')
      else message.warning(answer.error || '当前生成暂时无法取消。')
    } catch (error) {
      message.error(errorMessage(error, '取消生成失败'))
    } finally {
      isCancellingGeneration.value = false
    }
  }

  const isCalling = computed(() => activeAiClientTaskId.value !== '')
  return { isGenerating, isCalling, isCancellingGeneration, runExclusively, runWizardGenerateAi, cancelGeneration }
}
