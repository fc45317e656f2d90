import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from 'vue'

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

  onMounted(activate)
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
