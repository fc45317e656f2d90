/*
 * Plays one window without a browser: what the host does to it is recorded in `state` and
 * `received`, and a test acts as page or user through `invoke`, `requestClose` and `emit`. The
 * creator supplies `answer` for requests and `onClosed` for its own bookkeeping. Payloads cross in
 * both directions through `throughJson`.
 */
import { createEmitter, type Emitter } from '../emitter'
import type { AppWindow, SiteWindow, SiteWindowEvents, WindowOptions } from '../types'

export interface MemoryWindow extends AppWindow, MemoryWindowControls {
  readonly options: WindowOptions
}

export interface MemoryWindowControls {
  /** What the host sent to the page, in order. */
  readonly received: { channel: string; payload: unknown }[]
  readonly state: { zoom: number; focusCount: number; reloadCount: number; clipboard?: Uint8Array }
  /** Plays the page: calls a request channel, through JSON like the real bridge. */
  invoke(channel: string, payload?: unknown): Promise<unknown>
  /** Plays the user at the close button. */
  requestClose(): void
  emit: Emitter<SiteWindowEvents>['emit']
}

type CommonWindow = AppWindow & Pick<SiteWindow, 'on'> & MemoryWindowControls

/**
 * The wrapping object lets undefined through: `{ value: undefined }` becomes `{}` and reads back
 * as undefined, whereas parsing the result of a bare `JSON.stringify(undefined)` would throw.
 */
export const throughJson = (value: unknown): unknown => JSON.parse(JSON.stringify({ value })).value

export function createMemoryWindow(
  id: string,
  answer: (channel: string, payload: unknown) => unknown,
  onClosed: () => void,
): CommonWindow {
  const { on, emit, hasListeners } = createEmitter<SiteWindowEvents>()
  const state: MemoryWindow['state'] = { zoom: 1, focusCount: 0, reloadCount: 0 }
  const received: MemoryWindow['received'] = []
  let closed = false
  let crashed = false
  // Emitting `crashed` from a test is enough to set the flag; `reload` clears it again.
  on('crashed', () => {
    crashed = true
  })
  async function destroy() {
    if (closed) return
    // Set before anything is called, so a listener that destroys the window again returns at once
    // and `closed` is emitted only once.
    closed = true
    // Runs before the event, so listeners of `closed` find the window already gone from its
    // owner's set.
    onClosed()
    emit('closed', undefined)
  }
  return {
    id,
    state,
    on,
    emit,
    received,
    destroy,
    isClosed: () => closed,
    isCrashed: () => crashed,
    send(channel, payload) {
      // Messages to a closed window are dropped silently.
      if (!closed) received.push({ channel, payload: throughJson(payload) })
    },
    focus: async () => void state.focusCount++,
    workArea: async () => ({ left: 0, top: 0, width: 1920, height: 1080 }),
    async reload() {
      crashed = false
      state.reloadCount++
    },
    openDevTools: async () => {},
    async copyImage(png) {
      state.clipboard = png
    },
    async setZoom(factor) {
      state.zoom = factor
    },
    invoke: async (channel, payload) => throughJson(await answer(channel, throughJson(payload))),
    requestClose() {
      // With a listener the window stays open until somebody calls `destroy`; without one it
      // closes straight away.
      if (hasListeners('close-requested')) emit('close-requested', undefined)
      else void destroy()
    },
  }
}
