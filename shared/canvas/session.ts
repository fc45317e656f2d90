import type { CanvasMode } from './requests'
import type { CanvasChapterScope } from './scope-storage'

export type CanvasHostState = 'stopped' | 'starting' | 'running' | 'error' | 'closing'

/** A running canvas backend, without its token. */
export interface VqCanvasSession {
  sessionId: string
  scope: CanvasChapterScope
  /** On loopback, without a slash at its end. */
  baseUrl: string
  backendVersion: string
  state: 'running'
  mode: CanvasMode
  startedAt: string
}

export interface CanvasStatus {
  state: CanvasHostState
  session: VqCanvasSession | null
}

export type VqCanvasEvent =
  | { type: 'state'; state: CanvasHostState; message?: string; sessionId?: string; scope?: CanvasChapterScope }
  | { type: 'diagnostic'; state: CanvasHostState; message: string; sessionId?: string; scope?: CanvasChapterScope }
  | { type: 'backend-exit'; state: 'error'; sessionId: string; message: string }

/**
 * On an answer of the gateway it names the account that is signed in, on a question the one whose order is asked for:
 * to anybody else the cloud says that there is no such order.
 */
export const CANVAS_ACCOUNT_HEADER = 'x-vq-canvas-account'
