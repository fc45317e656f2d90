import { randomUUID } from 'node:crypto'
import { copyFile, rename, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname, join } from 'node:path'
import { asRecord, asText, trimmedText } from '@shared/values'
import { boardContentSchema } from '../../board/card'
import type { BoardState } from '../../board/outputs'
import type { Backend } from '../backend'
import { type Exchange, HttpError, readJson, writeJson } from '../http/exchange'
import { readCatalog } from '../models'
import { chat } from './chat'
import { bringMovedClips } from './moved-clips'
import type { Route } from './route'

const BOARDS = '/api/vq/boards/'

function assertEditable({ session }: Backend): void {
  if (!session.isEditable) throw new HttpError(403, '画布以只读方式打开，不能修改')
}

/** Null until the host has opened a chapter. */
async function showBoard({ boards, session }: Backend, exchange: Exchange): Promise<void> {
  const { opened } = session
  if (!opened) return writeJson(exchange, null)
  const { scope, projectTitle, isTeamProject, chapterTitle, mode } = opened
  const state: BoardState = { scope, projectTitle, isTeamProject, chapterTitle, mode, ...boards.read(scope.chapterId) }
  writeJson(exchange, state)
}

/** The page names the chapter, because another one may have been opened meanwhile. */
async function saveBoard(backend: Backend, exchange: Exchange): Promise<void> {
  // Before it opens a chapter, the host hands over what the page of an earlier backend could not save.
  if (backend.session.opened) assertEditable(backend)
  const chapterId = decodeURIComponent(exchange.url.pathname.slice(BOARDS.length))
  const content = boardContentSchema.parse(await readJson(exchange))
  // Before something as large as an import.
  if (exchange.url.searchParams.has('keep')) backend.boards.keepRecoveryPoint(chapterId)
  backend.boards.saveContent(chapterId, content)
  writeJson(exchange, { saved: true })
}

/** One that was sent before costs nothing: the host has kept its answer, or waits for it. */
async function improvePrompt({ gateway, settings }: Backend, exchange: Exchange): Promise<void> {
  const { wasSent, ...order } = asRecord(await readJson(exchange))
  const body = { ...order, projectId: settings.projectId }
  const path = `/api/v2/vq/prompt-assistant/${wasSent ? 'find' : 'optimize'}`
  const { result } = await gateway.postJson(path, body, exchange.hungUp)
  writeJson(exchange, { prompt: trimmedText(result) || trimmedText(asRecord(result).prompt) })
}

async function receiveAgain(backend: Backend, exchange: Exchange): Promise<void> {
  assertEditable(backend)
  const { chapterId, cardId, url } = asRecord(await readJson(exchange))
  backend.generations.receiveAgain({ chapterId: asText(chapterId), cardId: asText(cardId) }, asText(url))
  writeJson(exchange, {})
}

async function cancel(backend: Backend, exchange: Exchange): Promise<void> {
  assertEditable(backend)
  const { chapterId, cardId } = asRecord(await readJson(exchange))
  await backend.generations.cancel({ chapterId: asText(chapterId), cardId: asText(cardId) })
  writeJson(exchange, {})
}

async function fileOf({ media }: Backend, address: unknown): Promise<string> {
  const source = await media.locate(asText(address))
  if (!source || 'dataUrl' in source) throw new HttpError(404, '文件还没有保存到本机')
  return source.file
}

async function downloadsFolder(savedIn = ''): Promise<string> {
  for (const folder of [savedIn, join(homedir(), 'Downloads')]) {
    if (folder && (await stat(folder).catch(() => undefined))?.isDirectory()) return folder
  }
  return homedir()
}

/** Every episode has a first clip, and a card can make several. */
async function freeName(folder: string, title: string, extension: string): Promise<string> {
  for (let number = 1; ; number++) {
    const name = `${title}${number > 1 ? ` (${number})` : ''}${extension}`
    if (!(await stat(join(folder, name)).catch(() => undefined))) return name
  }
}

/** An older file of that name goes only for a whole one. */
async function copyWhole(file: string, target: string): Promise<void> {
  // A name of its own: with the title of a result in it, it could get longer than a file name may be.
  const partial = join(dirname(target), `.${randomUUID()}.part`)
  try {
    await copyFile(file, partial)
    await rename(partial, target)
  } finally {
    await rm(partial, { force: true })
  }
}

/** Copies a result to where the author says. The path is null when the dialog was cancelled. */
async function download(backend: Backend, exchange: Exchange): Promise<void> {
  const { session } = backend
  const { url, name } = asRecord(await readJson(exchange))
  const file = await fileOf(backend, url)
  const title = trimmedText(name, 80).replace(/[\\/:*?"<>|\p{Cc}]+/gu, '-') || '砚舟画布'
  const initialDirectory = await downloadsFolder(session.savedIn)
  const suggestedFileName = await freeName(initialDirectory, title, extname(file))
  const choice = { suggestedFileName, initialDirectory }
  const { filePath } = await backend.gateway.postJson('/api/v2/vq/download-save-path', choice)
  if (filePath) {
    await copyWhole(file, asText(filePath))
    session.savedIn = dirname(asText(filePath))
  }
  writeJson(exchange, { filePath: filePath ?? null })
}

export const pageRoutes: readonly Route[] = [
  { methods: ['GET'], path: '/api/vq/board', handle: showBoard },
  { methods: ['PUT'], path: BOARDS, handle: saveBoard },
  {
    methods: ['GET'],
    path: '/api/vq/events',
    handle: async ({ session }, { response }) => session.listen(response),
  },
  {
    methods: ['GET'],
    path: '/api/vq/managed-assets',
    handle: async ({ readLibrary }, exchange) => writeJson(exchange, await readLibrary(exchange.hungUp)),
  },
  {
    methods: ['GET'],
    path: '/api/vq/storyboard-context',
    handle: async ({ gateway }, exchange) =>
      writeJson(exchange, await gateway.getJson(`/api/v2/vq/storyboard-context${exchange.url.search}`)),
  },
  {
    methods: ['GET'],
    path: '/api/vq/model-catalog',
    handle: async ({ gateway }, exchange) => writeJson(exchange, await readCatalog(gateway, exchange.hungUp)),
  },
  { methods: ['POST'], path: '/api/vq/moved-clips', handle: bringMovedClips },
  { methods: ['POST'], path: '/api/vq/prompt', handle: improvePrompt },
  { methods: ['POST'], path: '/api/vq/chat', handle: chat },
  { methods: ['POST'], path: '/api/vq/receive', handle: receiveAgain },
  { methods: ['POST'], path: '/api/vq/cancel', handle: cancel },
  { methods: ['POST'], path: '/api/vq/download', handle: download },
  {
    methods: ['GET'],
    path: '/api/vq/file',
    handle: async (backend, exchange) =>
      writeJson(exchange, { path: await fileOf(backend, exchange.url.searchParams.get('url')) }),
  },
]
