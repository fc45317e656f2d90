import { VQ_DESKTOP_BRIDGE_IPC } from '@shared/external-jobs/desktop-bridge'
import { isAllowedWebAddress, type WebOriginOptions } from '@shared/external-jobs/web-origin'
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
export function registerPlanASidecarIpcHandlers(bridge: PlanASidecarBridge, options: PlanAChannelOptions): () => void {
  const { channels, pages } = options
  const authorized = new Set<PlanAPage>()

  function handle(channel: string, answer: (payload: unknown) => unknown): () => void {
    return channels.handle(channel, (payload, sender) => {
      if (!isAllowedPlanASender(sender, options)) throw new Error('Untrusted Plan A IPC sender')
      authorized.add(sender.page)
      return answer(payload)
    })
  }

  const ends = [
    handle(VQ_DESKTOP_BRIDGE_IPC.getCapabilities, bridge.getCapabilities),
    handle(VQ_DESKTOP_BRIDGE_IPC.executeExternalJob, bridge.executeExternalJob),
    handle(VQ_DESKTOP_BRIDGE_IPC.cancelExternalJob, bridge.cancelExternalJob),
    handle(VQ_DESKTOP_BRIDGE_IPC.listUploadOutbox, bridge.listUploadOutbox),
    // What a page leaves out can arrive as null.
    handle(VQ_DESKTOP_BRIDGE_IPC.retryUploadOutbox, (entryId) => bridge.retryUploadOutbox(entryId ?? undefined)),
    bridge.onExternalJobEvent((event) => {
      for (const page of new Set([...authorized, ...pages()])) {
        if (page.isClosed()) authorized.delete(page)
        else if (isAllowedWebAddress(page.address(), options)) page.send(VQ_DESKTOP_BRIDGE_IPC.externalJobEvent, event)
      }
    }),
  ]
  return () => {
    for (const end of ends.splice(0)) end()
    authorized.clear()
  }
}
