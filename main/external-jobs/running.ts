import { join } from 'node:path'
import type { Host } from '@main/app/host'
import { WEB_ORIGIN_PARTITION, webOriginOptions } from '@main/app/web-origin'
import type { VqCanvasPaths } from '@main/canvas/component/layout'
import type { JimengLocalSidecarManager } from '@main/jimeng/types'
import { logError } from '@main/support/log-error'
import { CAPABILITY_OF_MODE, type VqDesktopCapabilities } from '@shared/external-jobs/desktop-bridge'
import { EXECUTION_MODES } from '@shared/external-jobs/types'
import { createPlanASidecarBridge } from './bridge'
import { registerPlanASidecarIpcHandlers } from './channels'
import { JIMENG_JOBS_FOLDER } from './executors/jimeng'
import { findPlanAExecutors } from './executors/table'
import { deleteForgottenOutputs, OUTBOX_FILE_PREFIX } from './forgotten-outputs'
import { createInputPreparation } from './inputs'
import { createOutboxRetry } from './outbox-retry'
import { createServiceFetch } from './service-fetch'
import { JOBS_PATH } from './service-requests'
import type { PlanASidecarBridge } from './types'

export interface ExternalJobsOptions extends Pick<Host, 'userDataDir' | 'dataDir' | 'env' | 'desktop' | 'channels'> {
  webOrigin: string
  canvas: VqCanvasPaths
  getSidecarManager(): JimengLocalSidecarManager
}

export interface RunningExternalJobs {
  capabilities: VqDesktopCapabilities
  /** Goes on with what the last run of the studio has left. */
  resume(): Promise<void>
  /** Stops all work. What waits in the outbox goes on after the next start. */
  dispose(): Promise<void>
}

/** Each service on loopback has a journal of its own: its outputs are for no other. */
function outboxFileName(webOrigin: string): string {
  const { protocol, port } = new URL(webOrigin)
  return `${OUTBOX_FILE_PREFIX}${protocol === 'http:' ? `.loopback-${port}` : ''}.json`
}

/** What pages read of the desktop. Updates and storage are not theirs to manage. */
function capabilitiesOf(bridge: PlanASidecarBridge): VqDesktopCapabilities {
  const executors = bridge.getCapabilities()
  const modes = EXECUTION_MODES.map((mode) => [CAPABILITY_OF_MODE[mode], executors[mode]])
  return { ...Object.fromEntries(modes), autoUpdate: false, localStorageManagement: false }
}

export async function runExternalJobs(options: ExternalJobsOptions): Promise<RunningExternalJobs> {
  const { webOrigin, userDataDir, dataDir, desktop, channels } = options
  const folder = join(dataDir, 'plan-a-sidecar')
  const outputsFolder = join(folder, 'outputs')
  await deleteForgottenOutputs(userDataDir, outputsFolder).catch((error) =>
    logError('[plan-a] 任务输出清理失败：', error),
  )
  const found = await findPlanAExecutors({ ...options, outputsFolder })

  const session = desktop.partition(WEB_ORIGIN_PARTITION)
  const fetchPlanAService = createServiceFetch(webOrigin, session)
  async function headers(): Promise<Record<string, string>> {
    const cookies = await session.cookies(webOrigin + JOBS_PATH)
    const token = cookies.find(({ name }) => name === 'vq_csrf_token')?.value
    return { origin: webOrigin, ...(token && { 'x-vq-csrf-token': token }) }
  }

  const access = webOriginOptions(webOrigin)
  const retry = createOutboxRetry(() => bridge)
  const bridge: PlanASidecarBridge = createPlanASidecarBridge({
    env: options.env,
    baseUrl: webOrigin,
    allowLoopbackHttp: access.allowLoopbackHttp,
    outboxPath: join(userDataDir, outboxFileName(webOrigin)),
    outputsFolder,
    paidOutputsFolder: join(options.canvas.data, 'outputs', JIMENG_JOBS_FOLDER),
    prepareInputs: createInputPreparation({
      serviceOrigin: webOrigin,
      fetchService: fetchPlanAService,
      inputsFolder: join(folder, 'inputs'),
    }),
    ...found,
    onEvent: retry.onBridgeEvent,
    fetchImpl: fetchPlanAService,
    headers,
  })
  const unregister = registerPlanASidecarIpcHandlers(bridge, { ...access, channels, pages: desktop.webWindows })

  let disposing: Promise<void> | undefined
  return {
    capabilities: capabilitiesOf(bridge),
    async resume() {
      await retry.retryPlanAOutbox()
      await bridge.collectOrders()
    },
    dispose() {
      retry.stop()
      unregister()
      disposing ??= bridge.dispose()
      return disposing
    },
  }
}
