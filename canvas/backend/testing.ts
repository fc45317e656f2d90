/*
 * Gives a test a real backend with a temporary folder and a scripted gateway on the loopback
 * address. `startTestHost` makes folder and gateway once, and its `start` can run repeatedly over
 * both, which lets a test see what outlives a backend. The helpers speak to the backend over HTTP.
 * Cleaning up is tied to the running test, so both functions must be called inside one.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CanvasBootstrapRequest } from '@shared/canvas/requests'
import { parseJson } from '@shared/values'
import { onTestFinished } from 'vitest'
import type { CanvasCard } from '../board/card'
import { EMPTY_BOARD, newCard } from '../board/new-card'
import type { BoardState, CardOutput } from '../board/outputs'
import { startBackend } from './server'

/**
 * The two tokens differ, so a test can tell which of them a request carried.
 */
export const TOKEN = 'a'.repeat(64)
export const GATEWAY_TOKEN = 'b'.repeat(64)
export const SCOPE = { projectId: 'project-1', chapterId: 'chapter-1' }

export interface GatewayRequest {
  method: string
  url: URL
  headers: Record<string, unknown>
  body: unknown
}

/**
 * Without a status the answer is 200. `bytes` win over `json`, and the type is JSON unless `type`
 * or `headers` says otherwise.
 */
interface WholeAnswer {
  status?: number
  json?: unknown
  bytes?: Uint8Array
  type?: string
  headers?: Record<string, string>
  /** More is to come after the bytes, and never does. */
  isUnfinished?: boolean
}

/**
 * `cut` drops the connection before any header, as a broken line would.
 */
export type GatewayAnswer = WholeAnswer | 'cut'

/** A host with folders and a gateway, which answers what `answers` has for a path. Anything else is 404. */
export async function startTestHost(
  answers: Record<string, (request: GatewayRequest) => GatewayAnswer | Promise<GatewayAnswer>>,
  frontendRoot?: string,
) {
  // Shared by all backends started from this host, in the order in which the gateway had read the
  // requests whole.
  const requests: GatewayRequest[] = []
  const server = createServer(async (incoming, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of incoming) chunks.push(chunk)
    const url = new URL(incoming.url ?? '/', 'http://gateway')
    const body = parseJson(Buffer.concat(chunks).toString())
    const request = { method: incoming.method ?? '', url, headers: incoming.headers, body }
    // Noted before the answer is made, so requests that are cut, held back or unknown are in the
    // list too.
    requests.push(request)
    // Only the path chooses the answer; method and query are left to the function, which may
    // return a promise to hold the gateway back.
    const answer = (await answers[url.pathname]?.(request)) ?? {
      status: 404,
      json: { success: false, error: 'NOT_FOUND' },
    }
    if (answer === 'cut') return response.destroy()
    response.writeHead(answer.status ?? 200, { 'content-type': answer.type ?? 'application/json', ...answer.headers })
    // Without `end` the reader keeps waiting; the connection is cut at the latest when the test
    // finishes.
    if (answer.isUnfinished) response.write(answer.bytes)
    else response.end(answer.bytes ?? JSON.stringify(answer.json))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  const directory = await mkdtemp(join(tmpdir(), 'canvas-'))
  // Open connections are closed first, because an unfinished answer would keep the server from
  // closing. The retries help where a file in the folder is still held for a moment.
  onTestFinished(async () => {
    server.closeAllConnections()
    server.close()
    await rm(directory, { recursive: true, force: true, maxRetries: 10 })
  })
  const settings = {
    host: '127.0.0.1',
    port: 0,
    frontendRoot: frontendRoot ?? directory,
    sessionId: 'session-1',
    localToken: TOKEN,
    gatewayUrl: `http://127.0.0.1:${typeof address === 'object' && address ? address.port : 0}`,
    gatewayToken: GATEWAY_TOKEN,
    projectId: SCOPE.projectId,
    libraryDir: join(directory, 'library'),
    outputsDir: join(directory, 'outputs', SCOPE.projectId),
    versions: { component: '2.0.7', studio: '1.0.0' },
    libtvExecutable: '',
  }

  /** A backend over the same folders. An earlier one is gone as after a crash. */
  async function start(opened: Partial<CanvasBootstrapRequest> = {}) {
    const { origin, stop } = await startBackend(settings, 1)
    // A test may also call `stop` itself to start a second backend. It then runs again at the end,
    // so it must bear a second call.
    onTestFinished(stop)
    // The headers of the test come last and can replace the token. They must be a plain object,
    // because a `Headers` instance spreads to nothing.
    const request = (path: string, init: RequestInit = {}) =>
      fetch(origin + path, { ...init, headers: { 'x-tidewren-canvas-token': TOKEN, ...init.headers } })
    const send = async (path: string, body: unknown, method = 'POST') => {
      const answer = await request(path, { method, body: JSON.stringify(body) })
      // The body is always read as JSON, so an empty answer makes this reject; use `request` for
      // those.
      return { status: answer.status, body: await answer.json() }
    }
    const boardOf = async () => (await (await request('/api/vq/board')).json()) as BoardState
    /** As the host does when the author opens a chapter. */
    const open = (given: Partial<CanvasBootstrapRequest> = {}) =>
      send('/api/vq/bootstrap', {
        scope: SCOPE,
        projectTitle: '长夜',
        chapterTitle: '第一集',
        mode: 'editable',
        permissions: [],
        managedAssets: [],
        ...given,
      })
    // The chapter is opened before the helpers are handed out, and `opened` can change the
    // defaults, such as the mode.
    await open(opened)
    return {
      origin,
      stop,
      request,
      send,
      open,
      boardOf,
      /** Puts the card on the board and asks for its result. */
      async generate(given: Partial<CanvasCard> & Pick<CanvasCard, 'kind'>) {
        const card = newCard(given.kind, { prompt: '林舟推门', ...given })
        // The board sent holds this card alone, so a second call does not carry the first card
        // along. The statuses of both requests go unchecked.
        await send(`/api/vq/boards/${SCOPE.chapterId}`, { ...EMPTY_BOARD, cards: [card] }, 'PUT')
        await send('/api/vq/tasks', { scope: SCOPE, nodeId: card.id })
        return card
      },
      // A card without an output gives an empty list of results, so a test can ask repeatedly
      // before anything is there.
      outputOf: async (cardId: string): Promise<CardOutput> => (await boardOf()).outputs[cardId] ?? { results: [] },
    }
  }
  return { settings, requests, start }
}
