import { saveFirst } from '@renderer/archives/save-first'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { refreshCloudSyncOverview } from '@renderer/store/cloud-projects'
import { messagesOf } from '@renderer/store/other-work'
import type {
  CanonicalChapterPublicationResult,
  CanonicalChapterPublicationSummary,
} from '@shared/cloud-sync/publication'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowRef } from 'vue'

type Step = 'comparing' | 'compared' | 'publishing' | 'published' | 'failed'

/** The publication of one whole book: compare, confirm, publish. What it does goes on when the dialog is closed. */
export function useChapterPublication() {
  const store = useAppStore()
  const message = useMessage()
  const isShown = ref(false)
  const step = ref<Step>('comparing')
  const failure = ref('')
  const plan = shallowRef<CanonicalChapterPublicationSummary>()
  const result = shallowRef<CanonicalChapterPublicationResult>()
  const projectId = ref('')
  const closing = () => messagesOf(store, projectId.value, message)
  /** Counts the comparisons: the answer to an earlier one says nothing any more. */
  let latest = 0
  const isPublishing = computed(() => step.value === 'publishing' && projectId.value === store.selectedProjectId)

  function fail(error: unknown): void {
    step.value = 'failed'
    failure.value = errorMessage(error)
    if (!isShown.value) closing().error(failure.value)
  }

  async function compare(): Promise<void> {
    const own = ++latest
    step.value = 'comparing'
    try {
      await saveFirst(store, '发布前保存当前项目失败')
      const answer = await platformApi.previewCanonicalChapterPublication({ projectId: projectId.value })
      if (own !== latest) return
      if (!answer.success) throw new Error(answer.error)
      plan.value = answer.result
      step.value = 'compared'
      // A work that a teammate has taken out of the recycle bin is followed again.
      void refreshCloudSyncOverview()
    } catch (error) {
      if (own === latest && isShown.value) fail(error)
    }
  }

  async function publish(): Promise<void> {
    if (!plan.value) return
    const request = { projectId: projectId.value, expectedPlanHash: plan.value.planHash }
    step.value = 'publishing'
    try {
      // What was written since the comparison must count as a change.
      await saveFirst(store, '发布前保存当前项目失败')
      const answer = await platformApi.publishCanonicalChapters(request)
      if (!answer.success) throw new Error(answer.error)
      result.value = answer.result
      step.value = 'published'
      if (isShown.value) return
      if (answer.result.verified) closing().success('全部团队版已更新')
      else closing().warning(answer.result.issues.join('；'))
    } catch (error) {
      fail(error)
    }
  }

  /** A publication that is still under way is shown again. */
  function open(): void {
    if (step.value === 'publishing' && !isPublishing.value) {
      return void message.info('另一部作品正在更新团队版，请等待完成')
    }
    isShown.value = true
    if (isPublishing.value) return
    projectId.value = store.selectedProjectId
    void compare()
  }

  return { isShown, isPublishing, step, failure, plan, result, open, compare, publish }
}
