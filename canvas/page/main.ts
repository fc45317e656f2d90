import '@shared/design/tokens.css'
import '@shared/design/base.css'
import './canvas.css'
import { createApp } from 'vue'
import CanvasApp from './CanvasApp.vue'
import { createPageHooks } from './hooks'
import { CANVAS, createCanvas } from './store/canvas'
import { followColorScheme } from './theme'

followColorScheme()
const canvas = createCanvas()
Object.assign(window, createPageHooks(canvas))
createApp(CanvasApp).provide(CANVAS, canvas).mount('#app')
canvas.connect()
