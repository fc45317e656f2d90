import { APP_VERSION } from '@main/support/installation'
import { CLOUD_CANVAS_PATH, cloudCanvasAddress } from '@shared/canvas/address'
import { type CloudCanvas, storyboardShots } from '@shared/canvas/cloud-canvas'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import { asText, finiteNumber, nowIso, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'
import { type WebBackend, type WebRequest, type WebRoute, webRoute } from './backend'

/** Of a work's episode, which has one canvas. */
const WORKFLOW_KEY = 'default'

interface Stored extends Pick<CloudCanvas, 'storyboards'> {
  /** Rises with every change of nodes or edges. */
  revision: number
  nodes: UnknownRecord[]
  edges: UnknownRecord[]
}

const EMPTY: Stored = { revision: 0, storyboards: [], nodes: [], edges: [] }

/** Those with a known id take the place of what was there. */
function upserted(held: UnknownRecord[], given: unknown): UnknownRecord[] {
  const records = new Map(held.map((record) => [record.id, record]))
  for (const record of recordList(given)) {
    if (!trimmedText(record.id)) throw new Refusal(400, '画布节点缺少标识')
    records.set(record.id, record)
  }
  return [...records.values()]
}

/** The canvases of episodes in browsers: what they were handed, and the nodes that were put there. */
export function canvasRoutes({ db, projectEnds }: WebBackend): WebRoute[] {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_canvases (
      account_id TEXT NOT NULL, project_id TEXT NOT NULL, chapter_id TEXT NOT NULL, canvas_json TEXT NOT NULL,
      PRIMARY KEY (account_id, project_id, chapter_id)
    ) STRICT`)
  const find = db
    .prepare<[string, string, string], string>(
      'SELECT canvas_json FROM web_canvases WHERE account_id = ? AND project_id = ? AND chapter_id = ?',
    )
    .pluck()
  const write = db.prepare('INSERT OR REPLACE INTO web_canvases VALUES (?, ?, ?, ?)')
  const forget = db.prepare('DELETE FROM web_canvases WHERE account_id = ? AND project_id = ?')
  projectEnds.push(({ id }, projectId) => forget.run(id, projectId))

  function read({ id }: Account, { projectId, chapterId }: CanvasChapterScope): Stored {
    const json = find.get(id, projectId, chapterId)
    return json === undefined ? EMPTY : JSON.parse(json)
  }

  function save({ id }: Account, { projectId, chapterId }: CanvasChapterScope, stored: Stored): void {
    write.run(id, projectId, chapterId, JSON.stringify(stored))
  }

  async function requireEpisode({ call }: WebRequest, { projectId, chapterId }: UnknownRecord) {
    const scope = { projectId: asText(projectId), chapterId: asText(chapterId) }
    const { answer } = await call('readChapterFromDb', scope)
    if (!answer.success) throw new Refusal(404, '当前分集已经不存在，请重新选择。')
    return { scope, title: answer.result.title }
  }

  function assertCurrent(given: unknown, { revision }: Stored): void {
    if (finiteNumber(given) !== revision) throw new Refusal(409, '画布已在别处更新，请重新打开后再试。')
  }

  return [
    webRoute('GET', '/canvas', async (request) => {
      const { scope, title } = await requireEpisode(request, Object.fromEntries(request.request.query))
      const { storyboards, nodes } = read(request.account, scope)
      const shown = nodes.map(({ id, title, name, text, content }) => ({
        id: asText(id),
        title: asText(title) || asText(name),
        text: asText(text) || asText(content),
      }))
      const result: CloudCanvas = { chapterTitle: title, storyboards, nodes: shown }
      await request.answer.json({ success: true, result })
    }),
    webRoute('POST', '/canvas/open', async (request) => {
      const { scope } = await requireEpisode(request, request.fields)
      const mode = request.fields.mode === 'readonly' ? 'readonly' : 'editable'
      const { revision } = read(request.account, scope)
      const result = {
        ...scope,
        scope,
        mode,
        workflow: { workflowKey: WORKFLOW_KEY, id: WORKFLOW_KEY, currentRevision: revision },
        launchUrl: cloudCanvasAddress(scope, { workflowKey: WORKFLOW_KEY, mode }),
        baseUrl: CLOUD_CANVAS_PATH,
        sessionId: request.pageId,
        backendVersion: APP_VERSION,
        state: 'running',
        startedAt: nowIso(),
      }
      await request.answer.json({ success: true, result })
    }),
    webRoute('POST', '/canvas/close', ({ answer }) => answer.json({ success: true })),
    webRoute('POST', '/canvas/storyboard', async (request) => {
      const { account, fields, answer } = request
      const { scope } = await requireEpisode(request, fields)
      const stored = read(account, scope)
      if (fields.revision !== undefined) assertCurrent(fields.revision, stored)
      const documentId = asText(fields.documentId)
      const { shots, warnings } = storyboardShots(asText(fields.text))
      if (shots.length) {
        const others = stored.storyboards.filter((storyboard) => storyboard.documentId !== documentId)
        save(account, scope, { ...stored, storyboards: [{ documentId, shots }, ...others] })
      }
      const workflow = { workflowKey: WORKFLOW_KEY, workflowId: WORKFLOW_KEY, revision: stored.revision }
      await answer.json({ success: true, result: { shots, assetCount: 0, warnings, ...workflow } })
    }),
    webRoute('POST', '/canvas/patch', async (request) => {
      const { account, fields, answer } = request
      const { scope } = await requireEpisode(request, fields)
      const stored = read(account, scope)
      assertCurrent(fields.expectedRevision, stored)
      const revision = stored.revision + 1
      const nodes = upserted(stored.nodes, fields.upsertNodes)
      const edges = upserted(stored.edges, fields.upsertEdges)
      save(account, scope, { ...stored, revision, nodes, edges })
      await answer.json({ success: true, result: { id: WORKFLOW_KEY, revision } })
    }),
  ]
}
