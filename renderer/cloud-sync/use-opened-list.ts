import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { type Ref, ref, type ShallowRef, shallowRef, watch } from 'vue'

export interface OpenedList<Item = unknown> {
  items: ShallowRef<Item[]>
  isLoading: Ref<boolean>
  /** Why there are no items. */
  error: Ref<string>
  open(): Promise<void>
  reload(): Promise<void>
}

/** What a dialog lists: read anew at each opening, and empty after a failure. An answer for an earlier opening is dropped. */
export function useOpenedList<Item>(
  show: Readonly<Ref<boolean>>,
  projectId: () => string,
  { read, failure }: { read: (projectId: string) => Promise<Item[]>; failure: string },
): OpenedList<Item> {
  const message = useMessage()
  const items: ShallowRef<Item[]> = shallowRef([])
  const isLoading = ref(false)
  const error = ref('')
  let latest = 0

  async function reload(): Promise<void> {
    const own = ++latest
    isLoading.value = true
    error.value = ''
    try {
      const found = await read(projectId())
      if (own === latest) items.value = found
    } catch (cause) {
      if (own !== latest) return
      items.value = []
      error.value = errorMessage(cause, failure)
      message.error(error.value)
    } finally {
      if (own === latest) isLoading.value = false
    }
  }

  async function open(): Promise<void> {
    items.value = []
    await reload()
  }

  watch([show, projectId], () => show.value && open(), { immediate: true })

  return { items, isLoading, error, open, reload }
}
