import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { acquireInstanceLock } from '@desktop/system/single-instance'
import { sanitizeLog } from '@shared/logging/redact'
import { errorMessage, FREEZE_RECORDS_SWITCH, freezeRecordsFromNowOn } from '@shared/values'
import { type Application, createApplication } from './app/application'
import { createAppCrashEventLogger, type RecordCrashEvent } from './app/crash-log'
import { assertLinksWork, prepareDataFolder } from './app/data-folder'
import type { Host } from './app/host'
import { createLifecycle } from './app/lifecycle'
import { createPageRoutes } from './app/page-routes'
import { quitOnSignals, surviveStrayErrors } from './app/process-guards'
import { startDesktop } from './app/start-desktop'
import { writeStartupLog } from './app/startup-log'
import { chooseUserDataPlace } from './app/user-data'
import { readWebOrigin } from './app/web-origin'
import { createWindowPair } from './app/window-pair'
import { createHostChannels } from './channels/host-channels'
import { APP_VERSION, builtPath, PRODUCT_NAME } from './support/installation'
import { systemUserFolder } from './support/private-folder'
import { serveInterface } from './windows/interface-files'
import { createWindowManager } from './windows/window-manager'

const { env, platform } = process
const { userDataDir, appDataDir } = chooseUserDataPlace()
const freezesRecords = env.PLOTVANE_FREEZE_RECORDS === '1'
if (freezesRecords) freezeRecordsFromNowOn()

/** Runs once the data folder is this process's alone, while the browser starts. It may still set the environment. */
type Preparation = (userDataDir: string) => Promise<void>

async function assembleApplication(prepare: Preparation | undefined): Promise<Application> {
  const crashLog = createAppCrashEventLogger(join(userDataDir, 'logs', 'crash-events.jsonl'))
  const recordAppCrashEvent: RecordCrashEvent = (event) => crashLog.record(event, { appVersion: APP_VERSION })
  surviveStrayErrors(recordAppCrashEvent)

  const pageRoutes = createPageRoutes()
  serveInterface(pageRoutes, env.PLOTVANE_UI_DEV_URL)
  // The browser takes longest to start, and all the rest is done beside it.
  const [desktop, bridgeScript, { wireServices }] = await Promise.all([
    startDesktop(userDataDir, env, pageRoutes.serve),
    readFile(builtPath('page', 'bridge.js'), 'utf8'),
    import('./services'),
    prepare?.(userDataDir),
  ])
  const channels = createHostChannels(desktop)
  const lifecycle = createLifecycle()
  const dataDir = join(userDataDir, 'data')
  const host: Host = {
    userDataDir,
    dataDir,
    env,
    webOrigin: readWebOrigin(env),
    desktop,
    windows: createWindowPair(desktop, platform),
    channels,
    lifecycle,
    pageRoutes,
    recordAppCrashEvent,
  }
  const { getWebCapabilities } = wireServices(host)

  const windows = createWindowManager({
    ...host,
    lifecycle,
    getWebCapabilities,
    bridgeScript: freezesRecords ? `globalThis.${FREEZE_RECORDS_SWITCH} = true;${bridgeScript}` : bridgeScript,
    loadWebBridgeScript: () => readFile(builtPath('page', 'vq-desktop-bridge.js'), 'utf8'),
    withDevTools: Boolean(env.PLOTVANE_UI_DEV_URL),
  })
  const exit = (code: number) => crashLog.flush().then(() => process.exit(code))
  return createApplication({ desktop, lifecycle, windows, recordAppCrashEvent, platform, exit })
}

async function start(prepare?: Preparation) {
  writeStartupLog(appDataDir, `selected userData: ${userDataDir}`)
  let application: Application | undefined
  prepareDataFolder(userDataDir)
  assertLinksWork(userDataDir)
  const lock = await acquireInstanceLock(userDataDir, systemUserFolder(), {
    isQuitting: () => application?.isQuitting() ?? false,
    onSecondStart: () => void application?.wake(),
    onWaiting: () => console.log(`上一次运行的${PRODUCT_NAME}正在退出，等它结束后启动……`),
  })
  if (!lock) {
    console.log(`${PRODUCT_NAME}已在运行，已切换到它的窗口。`)
    process.exit(0)
  }
  application = await assembleApplication(prepare)
  quitOnSignals(application.quit)
  await application.start()
  console.log(`${PRODUCT_NAME}已启动，数据目录：${userDataDir}`)
}

/** Makes this process the host; a start that fails ends it. */
export function runHost(prepare?: Preparation): Promise<void> {
  return start(prepare).catch((error: unknown) => {
    writeStartupLog(appDataDir, 'start failed', error)
    console.error(`${PRODUCT_NAME}启动失败：${sanitizeLog(errorMessage(error))}`)
    process.exit(1)
  })
}
