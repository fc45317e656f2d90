import { notifyWebAssetInvalidation } from '@renderer/platform/web-assets'
import { asRecord, isOneOf, isRecord, parseJson, trimmedText } from '@shared/values'
import { TICKET, TICKET_HEADER } from '@shared/web-edition/page-proof'
import { SEAL_ID, STREAM_PROOF } from '@shared/web-edition/seal'
import {
  CHANGES_BEFORE,
  listenerOf,
  OWN_CHANGE,
  STREAM_EVENT_NAMES,
  WORKSPACE_CHANGES,
} from '@shared/web-edition/stream-events'
import type { WebContext } from '../core/context'
import { PAGE_ID } from '../core/requests'
import type { Fence } from '../core/session-scope'
import type { WebMembers } from '../members'
import { readSealMeta } from '../transport/sealed-fetch'
import { type EventStream, openEventStream } from './shared-stream'
import { createToldChanges } from './told-changes'

const REALTIME = '/api/vq-web/workspace/realtime'
const FIRST_RETRY_MS = 500
const MAX_RETRIES = 3
const OPEN = 1
const CLOSED = 2

interface Frame {
  type: string
  payload: unknown
  whole: unknown
}

function readFrame(event: Event): Frame | undefined {
  const text = event instanceof MessageEvent ? trimmedText(event.data) : ''
  const whole = text ? parseJson(text) : undefined
  if (whole === undefined) return undefined
  const { type, event: name, payload, data } = asRecord(whole)
  return {
    type: [type, name].find((value) => typeof value === 'string') ?? '',
    payload: isRecord(whole) ? (payload ?? data ?? whole) : whole,
    whole,
  }
}

interface WorksListener {
  /** The page has just been told of the changes up to this one. */
  noteChanges(count: unknown): void
  /** There have been `all` changes, of which this is the last that others have made. The page may have missed some. */
  catchUp(others: unknown, all?: unknown): void
}

/** What the host would tell a window comes over one event stream, that of the open project. */
export function createRealtimeMembers(context: WebContext, works: WorksListener) {
  const { captureFence, isFenceValid, notify, required, staleResult, onSessionReset } = context
  let stream: { source: EventStream; fence: Fence; listening: AbortController } | undefined
  let streamProject = ''
  const told = createToldChanges()
  let retries = 0
  let ticket = ''
  const seal = readSealMeta()
  let retryTimer: ReturnType<typeof setTimeout> | undefined

  function detach(): void {
    clearTimeout(retryTimer)
    told.end()
    stream?.listening.abort()
    stream?.source.close()
    stream = undefined
  }

  function stop(): void {
    detach()
    streamProject = ''
  }

  function retryLater(projectId: string, fence: Fence): void {
    if (retries >= MAX_RETRIES) return
    retryTimer = setTimeout(
      () => {
        if (streamProject === projectId && isFenceValid(fence)) open(projectId, fence)
      },
      FIRST_RETRY_MS * 2 ** retries++,
    )
  }

  /** Nothing when the browser has no event streams. */
  function streamOf(projectId: string): EventStream | undefined {
    const userId = context.identity()?.userId ?? ''
    const fields = { projectId, pageId: PAGE_ID, userId, [TICKET]: ticket, ...(seal && { [SEAL_ID]: seal.id }) }
    const page = String(new URLSearchParams(fields))
    if (context.createEventSource) return context.createEventSource(`${REALTIME}?${page}`)
    return openEventStream(context.getSessionScopeKey(), REALTIME, page)
  }

  function open(projectId: string, fence: Fence): boolean {
    const source = streamOf(projectId)
    if (!source) return false
    const listening = new AbortController()
    const own = { source, fence, listening }
    stream = own
    streamProject = projectId
    // Whenever it connects, it may be to a stranger.
    let isProven = !seal
    const isCurrent = () => stream === own && isFenceValid(fence)
    const listenToAnybody = (name: string, handle: (event: Event) => void) =>
      source.addEventListener(name, (event) => isCurrent() && handle(event), listening)
    const listen = (name: string, handle: (event: Event) => void) =>
      listenToAnybody(name, (event) => isProven && handle(event))
    const invalidate = (reason?: 'access-lost') => notifyWebAssetInvalidation(projectId, isCurrent, reason)
    function noteTold(frame: unknown): void {
      const { workspaceChanges } = asRecord(frame)
      if (told.note(workspaceChanges)) works.noteChanges(workspaceChanges)
    }
    function deliver(type: string, { payload, whole }: Frame): void {
      notify(listenerOf(type) ?? type, payload, fence)
      noteTold(whole)
    }

    listenToAnybody('open', () => {
      retries = 0
      invalidate()
    })
    listenToAnybody(STREAM_PROOF, (event) => {
      isProven = !seal || asRecord(readFrame(event)?.whole)[seal.id] === seal.streamWord
    })
    listen(WORKSPACE_CHANGES, (event) => {
      const { workspaceChanges } = asRecord(readFrame(event)?.whole)
      told.begin(workspaceChanges)
      works.catchUp(workspaceChanges)
    })
    listen(OWN_CHANGE, (event) => noteTold(readFrame(event)?.whole))
    listen('vq-assets-invalidated', (event) => {
      if (asRecord(readFrame(event)?.whole).projectId === projectId) invalidate()
    })
    for (const name of STREAM_EVENT_NAMES) {
      listen(name, (event) => {
        const frame = readFrame(event)
        if (frame) deliver(name, frame)
      })
    }
    listen('message', (event) => {
      const frame = readFrame(event)
      const { projectId: patched, changes } = asRecord(frame?.whole)
      if (frame?.type) deliver(frame.type, frame)
      else if (typeof patched === 'string' && Array.isArray(changes)) notify('onWorkspacePatch', frame?.whole, fence)
    })
    // A lost connection and the server's own word come to the same listener; only the latter carries data.
    listenToAnybody('error', (event) => {
      told.end()
      const frame = readFrame(event)
      if (isProven && isOneOf(asRecord(frame?.whole).code, ['UNAUTHORIZED', 'FORBIDDEN', 'NOT_FOUND'])) {
        invalidate('access-lost')
        if (isCurrent()) stop()
        return
      }
      if (!frame) isProven = !seal
      if (source.readyState === CLOSED) {
        invalidate()
        if (!isCurrent()) return
        detach()
        retryLater(projectId, fence)
      }
    })
    return true
  }

  onSessionReset(stop)
  context.onAnswer((headers) => {
    ticket = headers.get(TICKET_HEADER) ?? ticket
    const changesBefore = Number(headers.get(CHANGES_BEFORE))
    // An open stream tells it as well, with what has changed.
    if (stream?.source.readyState !== OPEN) works.catchUp(Number(headers.get(WORKSPACE_CHANGES)), changesBefore)
    return told.until(changesBefore)
  })

  return {
    async startWorkspaceCloudRealtime(request) {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      const projectId = trimmedText(asRecord(request).projectId)
      if (!projectId) return required('projectId')
      retries = 0
      clearTimeout(retryTimer)
      const isKept = stream && streamProject === projectId && stream.source.readyState !== CLOSED
      if (isKept) return { success: true }
      detach()
      return open(projectId, fence) ? { success: true } : { success: true, skipped: true }
    },
    async stopWorkspaceCloudRealtime(request) {
      if (context.isChanging()) return staleResult()
      const projectId = trimmedText(asRecord(request).projectId)
      if (!projectId || projectId === streamProject) stop()
      return { success: true }
    },
  } satisfies WebMembers
}
