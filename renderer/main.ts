import '@fontsource-variable/noto-serif-sc/index.css'
import './design/tokens.css'
import './design/base.css'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { startRendererPerformanceDiagnostics } from './diagnostics/performance'
import { createVqRouter, createVqRouterHistory } from './router/routes'
import App from './shell/App.vue'
import { applyProductDocumentTitle } from './shell/brand'
import { installRendererErrorReporting } from './shell/error-reporting'
import { installWebFoundation } from './shell/web-foundation'
import { useAppStore } from './store'

async function bootstrap() {
  applyProductDocumentTitle()
  const app = createApp(App)
  installRendererErrorReporting(app)
  app.use(createPinia())
  // The host serves one page, so the place stands behind the "#".
  installWebFoundation(app, createVqRouter(createVqRouterHistory('hash')))
  const store = useAppStore()
  app.mount('#app')
  startRendererPerformanceDiagnostics()
  await store.initialize()
}

void bootstrap()
