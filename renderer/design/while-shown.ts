import { getCurrentInstance, onActivated, onBeforeUnmount, onDeactivated, onMounted, type Ref, ref } from 'vue'

/** What an answer brings into a page may be made while that is hidden. */
function isInHiddenPage(): boolean {
  for (let at = getCurrentInstance(); at; at = at.parent) if (at.isDeactivated) return true
  return false
}

/** Whether the page to which the component belongs is shown, or lives on behind another one. */
export function usePageShown(): Readonly<Ref<boolean>> {
  const isShown = ref(!isInHiddenPage())
  onActivated(() => (isShown.value = true))
  onDeactivated(() => (isShown.value = false))
  return isShown
}

/** The page lives on while another one is shown. `start` runs at every showing; hiding aborts its signal. */
export function whileShown(start: (signal: AbortSignal) => void): void {
  let running: AbortController | undefined

  function activate(): void {
    if (running) return
    running = new AbortController()
    start(running.signal)
  }

  function deactivate(): void {
    running?.abort()
    running = undefined
  }

  onMounted(() => isInHiddenPage() || activate())
  onActivated(activate)
  onDeactivated(deactivate)
  onBeforeUnmount(deactivate)
}

/** Listens to the document for as long as the page is shown. */
export function listenWhileShown<Type extends keyof DocumentEventMap>(
  type: Type,
  listener: (event: DocumentEventMap[Type]) => void,
): void {
  whileShown((signal) => {
    document.addEventListener(type, listener)
    signal.addEventListener('abort', () => document.removeEventListener(type, listener))
  })
}
