import type { WebOriginOptions } from '@shared/external-jobs/web-origin'
import { isAllowedWebAddress } from '@shared/external-jobs/web-origin'
import { notBuilt } from './not-built'
import type { PlanASidecarBridge } from './types'

/** A page that shows in a window. `SiteWindow` is one. */
export interface PlanAPage {
  isClosed(): boolean
  /** Of the main frame, now. */
  address(): string
  send(channel: string, payload?: unknown): void
}

export interface PlanASender {
  page: PlanAPage
  /** The frame that sent the request; none when it is gone. */
  frame?: { isMainFrame: boolean; address: string }
}

/** Whatever the handler answers or throws reaches the page as it is. Every page of the application is heard. */
export interface BareRequestChannels {
  handle(channel: string, handler: (payload: unknown, sender: PlanASender) => unknown): () => void
}

export function isAllowedPlanASender({ frame }: Pick<PlanASender, 'frame'>, options: WebOriginOptions): boolean {
  return frame?.isMainFrame === true && isAllowedWebAddress(frame.address, options)
}

export interface PlanAChannelOptions extends WebOriginOptions {
  channels: BareRequestChannels
  /** Pages that should hear the events of jobs, besides those that have asked for something. */
  pages(): PlanAPage[]
}

/** Answers the function that takes the channels away again. */
export const registerPlanASidecarIpcHandlers: (bridge: PlanASidecarBridge, options: PlanAChannelOptions) => () => void =
  notBuilt
