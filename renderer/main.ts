import '@fontsource-variable/noto-serif-sc/index.css'
import '@shared/design/tokens.css'
import '@shared/design/base.css'
import { createApp } from '@renderer/design/create-app'
import { applyProductDocumentTitle } from '@renderer/platform/brand'
import { startRendererPerformanceDiagnostics } from '@renderer/platform/performance'
import { CLOUD_CANVAS_PATH } from '@shared/canvas/address'
import { createPinia } from 'pinia'
import { getPlatformBridgeOrNull, hasDesktopBridge, registerWebPlatformAdapter } from './platform/api'
import { createVqRouter, createVqRouterHistory } from './router/routes'
import App from './shell/App.vue'
import { installRendererErrorReporting } from './shell/error-reporting'
import { installWebFoundation } from './shell/web-foundation'
import { useAppStore } from './store'
import { restoreKeptLists } from './store/kept-list'

/** In a browser the backend takes the host's place. The desktop never loads the adapter. */
async function installWebAdapter() {
  if (getPlatformBridgeOrNull()) return
  const { createWebPlatformAdapter } = await import('@web/adapter')
  registerWebPlatformAdapter(createWebPlatformAdapter())
}

async function bootstrap() {
  await installWebAdapter()
  if (!hasDesktopBridge() && location.pathname.startsWith(CLOUD_CANVAS_PATH)) {
    const { mountCloudCanvas } = await import('./canvas/cloud-page/mount')
    return mountCloudCanvas()
  }
  applyProductDocumentTitle()
  const app = createApp(App)
  installRendererErrorReporting(app)
  app.use(createPinia())
  // The desktop's host serves one page, so there the place stands behind the "#".
  installWebFoundation(app, createVqRouter(createVqRouterHistory(hasDesktopBridge() ? 'hash' : 'web')))
  const store = useAppStore()
  if (hasDesktopBridge()) await restoreKeptLists()
  app.mount(document.querySelector('#app')!)
  startRendererPerformanceDiagnostics()
  // In a browser the works can only be asked for once it is known whose they are; the shell does it then.
  if (hasDesktopBridge()) await store.initialize()
}

void bootstrap()
