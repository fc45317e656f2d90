import { onScopeDispose, type Ref, ref } from 'vue'

export function useOnline(): Readonly<Ref<boolean>> {
  const isOnline = ref(navigator.onLine)
  const listening = new AbortController()
  const read = () => (isOnline.value = navigator.onLine)
  for (const event of ['online', 'offline']) window.addEventListener(event, read, listening)
  onScopeDispose(() => listening.abort())
  return isOnline
}
