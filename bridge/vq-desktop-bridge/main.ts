// The bridge script of the windows on the web origin. The desktop layer runs it before the page's own scripts, in the
// main frame of that origin only.
import type { PageHost } from '@desktop/wire'
import { installVqDesktopBridge } from './expose'

declare const desktopHost: PageHost
/** The window has no process whose arguments the script could read, so the host puts them in front of it. */
declare const vqDesktopWindow: { argv: string[]; allowedOrigins: string[] }

installVqDesktopBridge({ host: desktopHost, ...vqDesktopWindow, allowLoopbackHttp: false })
