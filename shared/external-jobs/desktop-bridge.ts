import type { GroupedApi } from '@shared/channels'
import type {
  PlanABridgeEvent,
  PlanAExecutionMode,
  PlanAExternalJobRequest,
  PlanAOutboxResult,
  PlanAOutboxRetryFailure,
  PlanAPublicOutboxEntry,
} from './types'

/** The host answers bare values on these channels and rejects with the plain message. */
export const VQ_DESKTOP_BRIDGE_IPC = Object.freeze({
  getCapabilities: 'plotvane:vq-plan-a-capabilities-query',
  executeExternalJob: 'plotvane:vq-plan-a-external-job-execute',
  cancelExternalJob: 'plotvane:vq-plan-a-external-job-cancel',
  listUploadOutbox: 'plotvane:vq-plan-a-upload-outbox-list',
  retryUploadOutbox: 'plotvane:vq-plan-a-upload-outbox-retry',
  externalJobEvent: 'plotvane:vq-plan-a-external-job-event',
  jimengLocal: Object.freeze({
    getStatus: 'plotvane:jimeng-local-status',
    saveAndValidate: 'plotvane:jimeng-local-save-validate',
    validate: 'plotvane:jimeng-local-validate',
    clear: 'plotvane:jimeng-local-clear',
  }),
})

/** What the window tells its bridge script: the origin on loopback that may be trusted, and what the desktop can do. */
export const LOOPBACK_ARGUMENT = '--vq-plan-a-loopback='
export const CAPABILITIES_ARGUMENT = '--vq-plan-a-capabilities='

export const CAPABILITY_KEYS = [
  'jimengLocal',
  'libtvCli',
  'localComfyUi',
  'localFfmpeg',
  'autoUpdate',
  'localStorageManagement',
] as const

export type VqDesktopCapabilities = Record<(typeof CAPABILITY_KEYS)[number], boolean>

/** The capability that tells of a mode. */
export const CAPABILITY_OF_MODE = {
  jimeng_local: 'jimengLocal',
  libtv_cli: 'libtvCli',
  comfyui_local: 'localComfyUi',
  ffmpeg_local: 'localFfmpeg',
} satisfies Record<PlanAExecutionMode, keyof VqDesktopCapabilities>

/** What pages of the web edition see of the desktop, as the global `vqDesktopBridge`. */
export interface VqDesktopBridge {
  readonly capabilities: Readonly<VqDesktopCapabilities>
  /** Resolves when the output is committed, or has ended otherwise; rejects when the job failed. */
  executeExternalJob(request: PlanAExternalJobRequest): Promise<PlanAOutboxResult>
  /** Answers what the backend says to it; `cancelled` is false when the job can no longer be stopped. */
  cancelExternalJob(jobId: string): Promise<unknown>
  listUploadOutbox(): Promise<PlanAPublicOutboxEntry[]>
  /** Without an id every output that still waits. */
  retryUploadOutbox(entryId?: string): Promise<(PlanAOutboxResult | PlanAOutboxRetryFailure)[]>
  onExternalJobEvent(listener: (event: PlanABridgeEvent) => void): () => void
  readonly jimengLocal: GroupedApi['jimengLocal']
}
