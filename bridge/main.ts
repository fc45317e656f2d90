// The main window's bridge script. The desktop layer runs it before the page's own scripts, in the studio's page only.
import type { PageHost } from '@desktop/wire'
import { createBridge } from './create-bridge'

declare const desktopHost: PageHost

Object.defineProperty(globalThis, 'plotVane', { value: createBridge(desktopHost), enumerable: true })
