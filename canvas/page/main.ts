import '@shared/design/tokens.css'
import '@shared/design/base.css'
import { createApp } from 'vue'
import CanvasApp from './CanvasApp.vue'
import { createPageHooks } from './hooks'
import { createBoardStore } from './store/board'
import { followColorScheme } from './theme'

followColorScheme()
const store = createBoardStore()
Object.assign(window, createPageHooks(store))
createApp(CanvasApp, { store }).mount('#app')
store.connect()
