import type { CanvasOpenRequest } from '@shared/canvas/requests'
import type { VqCanvasEvent } from '@shared/canvas/session'
import type { ProcessFactory } from './child-process'
import type { HttpTransport } from './transport'

export interface CanvasBackendOptions {
  command: string
  /** Placed before those that the host adds. */
  args?: readonly string[]
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** By default any version is accepted. */
  expectedVersion?: string
  startupTimeoutMs?: number
  healthPath?: string
  bootstrapPath?: string
  taskPath?: string
}

export interface CanvasBackendStart {
  request: CanvasOpenRequest
  token: string
  sessionId: string
}

export interface CanvasHostOptions {
  backend: CanvasBackendOptions
  /** Whether another chapter of the same project goes to the running backend. */
  sessionScope?: 'canvas' | 'project'
  /** Prepares what a new backend finds, and answers its environment. */
  backendEnvironmentFactory?(start: CanvasBackendStart): Promise<NodeJS.ProcessEnv>
  processFactory?: ProcessFactory
  httpTransport?: HttpTransport
  tokenFactory?(): string
  sessionIdFactory?(): string
  now?(): Date
  onEvent?(event: VqCanvasEvent): void
  onBackendStderr?(text: string): void
}
