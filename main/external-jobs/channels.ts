import type { BareSender, HostChannels, RequestingPage } from '@main/channels/types'
import { VQ_DESKTOP_BRIDGE_IPC } from '@shared/external-jobs/desktop-bridge'
import { isAllowedWebAddress, type WebOriginOptions } from '@shared/external-jobs/web-origin'
import type { PlanASidecarBridge } from './types'

export function isAllowedPlanASender({ frame }: Pick<BareSender, 'frame'>, options: WebOriginOptions): boolean {
  return frame?.isMainFrame === true && isAllowedWebAddress(frame.address, options)
}

interface PlanAChannelOptions extends WebOriginOptions {
  channels: Pick<HostChannels, 'handleBare'>
  /** Pages that should hear the events of jobs, besides those that have asked for something. */
  pages(): RequestingPage[]
}

function refuse(): never {
  throw new Error('Untrusted Plan A IPC sender')
}

/** While this machine serves no web origin. */
export function refusePlanAPages(channels: Pick<HostChannels, 'handleBare'>): void {
  const { jimengLocal: _, externalJobEvent: __, ...requests } = VQ_DESKTOP_BRIDGE_IPC
  for (const channel of Object.values(requests)) channels.handleBare(channel, refuse)
}

/** Answers the function that takes the channels away again. */
export function registerPlanASidecarIpcHandlers(bridge: PlanASidecarBridge, options: PlanAChannelOptions): () => void {
  const { channels, pages } = options
  const authorized = new Set<RequestingPage>()

  function handle(channel: string, answer: (payload: unknown) => unknown): () => void {
    return channels.handleBare(channel, (payload, sender) => {
      if (!isAllowedPlanASender(sender, options)) refuse()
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
