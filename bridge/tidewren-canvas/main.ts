// The canvas window's bridge script. The desktop layer runs it before the page's own scripts, in the canvas page only.
import type { PageHost } from '@desktop/wire'
import type { CanvasBalanceState } from '@shared/canvas/balance'
import { CANVAS_BALANCE_EVENT } from '@shared/channels/canvas'
import { createAskHost } from './ask-host'
import { installBalanceCard } from './balance-card'
import { installVqCanvasBranding } from './branding'
import { createPageObjects } from './page-objects'
import { installPerformanceSampling } from './performance'
import { installLocalMediaSettingsNavigation } from './settings-navigation'
import { watchTidewrenSettings } from './settings-watcher'

declare const desktopHost: PageHost

const ask = createAskHost(desktopHost)
for (const [name, value] of Object.entries(createPageObjects(ask, desktopHost))) {
  Object.defineProperty(globalThis, name, { value, enumerable: true })
}
installVqCanvasBranding()
watchTidewrenSettings(ask)
installLocalMediaSettingsNavigation(ask)
installPerformanceSampling(ask)
installBalanceCard(ask, (listener) =>
  desktopHost.on(CANVAS_BALANCE_EVENT, (state) => listener(state as CanvasBalanceState)),
)
