import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { isReleaseEvent, resultFromEvent } from '@shared/updates/check-result'
import type { UpdateCheckResult, UpdateEventPayload } from '@shared/updates/types'
import { clamp, errorMessage } from '@shared/values'
import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'

export type AppUpdate = ReturnType<typeof useAppUpdate>

/** Follows the host's updater for as long as the calling component lives. */
export function useAppUpdate() {
  const store = useAppStore()
  const loading = ref(false)
  const installing = ref(false)
  const error = ref('')
  const info = shallowRef<UpdateCheckResult>()
  const lastEvent = shallowRef<UpdateEventPayload>()

  const download = computed(() => (lastEvent.value?.status === 'downloading' ? lastEvent.value : undefined))
  const isDownloading = computed(() => Boolean(download.value))
  const isDownloaded = computed(() => [lastEvent.value?.status, info.value?.status].includes('downloaded'))
  const progressPercent = computed(() => clamp(download.value?.percent ?? 0, 0, 100))
  const hasUpdate = computed(() => isDownloading.value || Boolean(info.value?.hasUpdate))

  function applyUpdateEvent(event: UpdateEventPayload): void {
    lastEvent.value = event
    if (isReleaseEvent(event)) info.value = resultFromEvent(event)
    else if (event.status === 'error') error.value = event.error
  }

  async function check(): Promise<void> {
    if (loading.value) return
    loading.value = true
    error.value = ''
    info.value = undefined
    try {
      const answer = await platformApi.checkUpdate()
      if (answer.success) info.value = answer.result
      else error.value = answer.error || '检查更新失败，请稍后重试'
    } catch (cause) {
      error.value = errorMessage(cause, '网络异常，无法连接更新服务器')
    } finally {
      loading.value = false
    }
  }

  async function installUpdate(): Promise<void> {
    if (installing.value) return
    installing.value = true
    error.value = ''
    try {
      const saved = await store.persistWorkspace()
      if (store.persistenceError) throw new Error(store.persistenceError)
      if (!saved.success) throw new Error(saved.error || '作品还没有保存完，请稍后重试')
      const answer = await platformApi.installUpdate()
      if (!answer.success) throw new Error(answer.error)
    } catch (cause) {
      error.value = errorMessage(cause, '安装更新失败')
    } finally {
      installing.value = false
    }
  }

  onScopeDispose(platformApi.onUpdateEvent(applyUpdateEvent))
  platformApi.getUpdateStatus().then(
    (answer) => answer.success && !lastEvent.value && applyUpdateEvent(answer.result),
    () => {},
  )

  return reactive({
    loading,
    installing,
    error,
    info,
    hasUpdate,
    isDownloading,
    isDownloaded,
    progressPercent,
    check,
    installUpdate,
  })
}
