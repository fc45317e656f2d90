/*
 * Handles the requests that open a chapter, start a card's generation, split a storyboard text and
 * list skills. Bodies are checked by a schema or turned into text before use. bootstrap has to
 * come first, because it sets session.opened, and submitTask refuses without it.
 */
import { vqCanvasBootstrapRequestSchema, vqCanvasTaskRequestSchema } from '@shared/canvas/requests'
import { assertVqCanvasScope } from '@shared/canvas/scope'
import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { asRecord, asText } from '@shared/values'
import type { Backend } from '../backend'
import { type Exchange, HttpError, readJson, writeJson } from '../http/exchange'
import type { Route } from './route'

/** The host has opened a chapter, or tells what has become of the open one's text and assets. */
async function bootstrap({ boards, generations, session, settings }: Backend, exchange: Exchange): Promise<void> {
  const opened = vqCanvasBootstrapRequestSchema.parse(await readJson(exchange))
  const { projectId, chapterId } = opened.scope
  if (projectId !== settings.projectId) throw new HttpError(409, '这个画布属于另一个项目')
  // A repeated bootstrap of the open chapter only replaces the session's data. Opening the board
  // again could add a recovery point in the middle of the work.
  if (session.opened?.scope.chapterId !== chapterId) {
    boards.open({ id: projectId, name: opened.projectTitle }, { id: chapterId, name: opened.chapterTitle })
  }
  // Set only once the board has opened, so a failure there leaves the earlier chapter in the
  // session.
  session.opened = opened
  session.publish({ type: 'board', chapterId })
  if (session.isEditable) generations.resume()
  writeJson(exchange, { scope: opened.scope })
}

/** The page has asked for a card's result, by way of the host. */
async function submitTask({ generations, session }: Backend, exchange: Exchange): Promise<void> {
  const { scope, nodeId } = vqCanvasTaskRequestSchema.parse(await readJson(exchange))
  if (!session.opened || !session.isEditable) throw new HttpError(403, '画布以只读方式打开，不能生成')
  // A page that still shows another chapter must not start a task in this one.
  assertVqCanvasScope(scope, session.opened.scope, 'task scope')
  // The answer carries the id and state that submit gives at once; it does not wait for the
  // result.
  const { requestId, state } = generations.submit({ chapterId: scope.chapterId, cardId: nodeId })
  writeJson(exchange, { scope, taskId: requestId, status: state })
}

async function parseStoryboard(_: Backend, exchange: Exchange): Promise<void> {
  const { text } = asRecord(await readJson(exchange))
  const parsed = parseStoryboardVideos(asText(text))
  // A text without videos is answered with status 200 and an error field, not with an exception.
  writeJson(exchange, parsed.videos.length ? parsed : { error: '自动分镜里没有找到“## 视频编号”开头的视频段' })
}

async function listSkills({ gateway }: Backend, exchange: Exchange): Promise<void> {
  const { skills } = await gateway.getJson('/api/v2/vq/skills', { signal: exchange.hungUp })
  writeJson(exchange, { skills })
}

export const hostRoutes: readonly Route[] = [
  { methods: ['GET'], path: '/health', handle: async (_, exchange) => writeJson(exchange, { status: 'ok' }) },
  { methods: ['POST'], path: '/api/vq/bootstrap', handle: bootstrap },
  { methods: ['POST'], path: '/api/vq/tasks', handle: submitTask },
  { methods: ['POST'], path: '/api/vq/storyboard-videos', handle: parseStoryboard },
  { methods: ['GET'], path: '/api/agent-skills', handle: listSkills },
  {
    methods: ['POST'],
    path: '/api/vq/private/skill',
    handle: async (_, exchange) => writeJson(exchange, { error: '简易画布没有自带的技能' }, 404),
  },
]
