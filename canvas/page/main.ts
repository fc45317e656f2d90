import '@shared/design/tokens.css'
import '@shared/design/base.css'
import { createApp } from '@renderer/design/create-app'
import './canvas.css'
import CanvasApp from './CanvasApp.vue'
import { createPageHooks } from './hooks'
import { CANVAS, createCanvas } from './store/canvas'
import { followColorScheme } from './theme'

followColorScheme()
const canvas = createCanvas()
Object.assign(window, createPageHooks(canvas))
createApp(CanvasApp).provide(CANVAS, canvas).mount(document.querySelector('#app')!)
canvas.connect()
