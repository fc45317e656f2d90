// The canvas window's bridge script. The desktop layer runs it before the page's own scripts, in the canvas page only.
import type { PageHost } from '@desktop/wire'
import { createAskHost } from './ask-host'
import { createPageObjects } from './page-objects'

declare const desktopHost: PageHost

const ask = createAskHost(desktopHost)
for (const [name, value] of Object.entries(createPageObjects(ask, desktopHost))) {
  Object.defineProperty(globalThis, name, { value, enumerable: true })
}
