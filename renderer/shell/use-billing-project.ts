import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { watch } from 'vue'

/** In a browser the page says for which work its requests are made. The host knows by itself. */
export function useBillingProject(): void {
  const store = useAppStore()
  watch(
    [() => store.selectedProjectId, () => store.currentProject?.title ?? ''],
    ([projectId, projectName]) => platformApi.setBillingProject?.({ projectId, projectName }),
    { immediate: true, flush: 'sync' },
  )
}
