import { createApp } from '@renderer/design/create-app'
import CloudCanvasPage from './CloudCanvasPage.vue'

/** The window that has opened this one knows whether the author wants it dark. */
function isDark(): boolean {
  try {
    if (window.opener) return window.opener.document.documentElement.classList.contains('dark-mode')
  } catch {
    // It shows another site by now.
  }
  return matchMedia('(prefers-color-scheme: dark)').matches
}

export function mountCloudCanvas(): void {
  document.title = '砚舟画布'
  document.documentElement.classList.toggle('dark-mode', isDark())
  createApp(CloudCanvasPage).mount(document.querySelector('#app')!)
}
