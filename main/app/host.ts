import type { Desktop } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import type { RecordCrashEvent } from './crash-log'
import type { Lifecycle } from './lifecycle'
import type { PageRoutes } from './page-routes'
import type { WindowPair } from './window-pair'

/** What `main/services.ts` hands out. A subject takes only the members that it needs. */
export interface Host {
  userDataDir: string
  /** `<userDataDir>/data`: the databases and the projects' files. */
  dataDir: string
  env: NodeJS.ProcessEnv
  /** When the main window shows the web edition: its origin, which is that of its backend too. */
  webOrigin?: string
  desktop: Desktop
  windows: WindowPair
  channels: HostChannels
  lifecycle: Lifecycle
  pageRoutes: PageRoutes
  recordAppCrashEvent: RecordCrashEvent
}
