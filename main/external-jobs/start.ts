import { join } from 'node:path'
import type { LifecycleSteps } from '@main/app/lifecycle'
import {
  CAPABILITY_OF_MODE,
  VQ_DESKTOP_BRIDGE_IPC,
  type VqDesktopCapabilities,
} from '@shared/external-jobs/desktop-bridge'
import { EXECUTION_MODES } from '@shared/external-jobs/types'
import { type BareRequestChannels, type PlanAPage, registerPlanASidecarIpcHandlers, UNTRUSTED_SENDER } from './channels'
import type { ExecutorTableOptions } from './executors/table'
import { createOutboxRetry } from './outbox-retry'
import type { ServiceSession } from './service-fetch'
import { JOBS_PATH } from './service-requests'
import type { PlanASidecarBridge } from './types'

export interface ExternalJobsOptions extends Omit<ExecutorTableOptions, 'outputsFolder'> {
  userDataDir: string
  dataDir: string
  /** Of the web edition that the main window shows. Without one no page may hand over jobs, and nothing is looked for. */
  webOrigin?: string
  /** Where the author is signed in to it. */
  session: ServiceSession
  channels: BareRequestChannels
  /** The open pages of the web edition. */
  pages(): PlanAPage[]
}

const CSRF_COOKIE = 'vq_csrf_token'

/** Each local backend has outputs of its own to wait for. */
function outboxFile(webOrigin: string): string {
  const { protocol, port } = new URL(webOrigin)
  return protocol === 'http:' ? `desktop_upload_outbox.loopback-${port}.json` : 'desktop_upload_outbox.json'
}

/** What pages of the web edition have this machine do. */
export function startExternalJobs(options: ExternalJobsOptions) {
  const { webOrigin, session, channels, pages } = options
  const allowLoopbackHttp = webOrigin?.startsWith('http:') ?? false
  const folder = join(options.dataDir, 'plan-a-sidecar')
  let bridge: PlanASidecarBridge | undefined
  let unregister: (() => void) | undefined
  const retry = createOutboxRetry(() => bridge)

  async function headersOf(origin: string): Promise<Record<string, string>> {
    const cookies = await session.cookies(origin + JOBS_PATH)
    const token = cookies.find(({ name }) => name === CSRF_COOKIE)?.value
    return { origin, ...(token && { 'x-vq-csrf-token': token }) }
  }

  async function build(origin: string): Promise<PlanASidecarBridge> {
    const [{ findPlanAExecutors }, { createPlanASidecarBridge }, { createInputPreparation }, { createServiceFetch }] =
      await Promise.all([
        import('./executors/table'),
        import('./bridge'),
        import('./inputs'),
        import('./service-fetch'),
      ])
    const outputsFolder = join(folder, 'outputs')
    const fetchService = createServiceFetch(origin, session)
    return createPlanASidecarBridge({
      env: options.env,
      baseUrl: origin,
      allowLoopbackHttp,
      outboxPath: join(options.userDataDir, outboxFile(origin)),
      outputsFolder,
      executors: await findPlanAExecutors({ ...options, outputsFolder }),
      prepareInputs: createInputPreparation({
        serviceOrigin: origin,
        fetchService,
        inputsFolder: join(folder, 'inputs'),
      }),
      onEvent: retry.onBridgeEvent,
      fetchImpl: fetchService,
      headers: () => headersOf(origin),
    })
  }

  /** Nobody may hand over a job, and nobody learns more than that. */
  function refuseAll(): () => void {
    const { jimengLocal, externalJobEvent, ...requests } = VQ_DESKTOP_BRIDGE_IPC
    const ends = Object.values(requests).map((channel) =>
      channels.handle(channel, () => {
        throw new Error(UNTRUSTED_SENDER)
      }),
    )
    return () => {
      for (const end of ends) end()
    }
  }

  const steps: LifecycleSteps = {
    // The page learns from its window what this machine can do, so the looking comes first.
    async prepare() {
      if (!webOrigin) {
        unregister = refuseAll()
        return
      }
      bridge = await build(webOrigin)
      unregister = registerPlanASidecarIpcHandlers(bridge, {
        allowedOrigins: [webOrigin],
        allowLoopbackHttp,
        channels,
        pages,
      })
    },
    start: retry.retryPlanAOutbox,
    async save() {
      retry.stop()
      unregister?.()
      await bridge?.dispose()
    },
  }

  return {
    steps,
    /** What a window of the web edition is told at its start. */
    getCapabilities(): VqDesktopCapabilities {
      const executors = bridge?.getCapabilities()
      const offered = EXECUTION_MODES.map((mode) => [CAPABILITY_OF_MODE[mode], executors?.[mode] === true])
      return { autoUpdate: false, localStorageManagement: false, ...Object.fromEntries(offered) }
    },
  }
}
