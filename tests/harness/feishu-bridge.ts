// A stand-in for the cloud's Feishu bridge, with one Base in memory: what is published can be imported again.
import { Refusal } from '@local-cloud/http'
import type { Exchange, Route } from '@local-cloud/route'
import { sha256Of } from '@main/support/file-digests'
import { deferred } from '@shared/async/waits'
import type { FeishuPublishJob } from '@shared/feishu/types'
import { asRecord, asText, recordList, stableStringify, trimmedList, type UnknownRecord } from '@shared/values'

export const FEISHU = '/api/desktop/feishu'
export const FEISHU_FILES = '/feishu-files'

const TABLES = [
  ['character', '人物', ['characters']],
  ['scene', '场景', ['sceneFamilies', 'sceneLocations']],
  ['prop', '道具', ['props']],
] as const

interface StoredFile {
  bytes: Buffer
  mimeType: string
  /** Answers in place of the file, or waits. */
  before?: () => unknown
}

export function createFeishuBridge() {
  const files = new Map<string, StoredFile>()
  const state = {
    session: { status: 'not_connected', connected: false, permissionStatus: 'not_connected', message: '' },
    authorizeUrl: 'https://feishu.invalid/authorize?request=1',
    /** One per poll; the last repeats. */
    authResults: ['success'],
    binding: null as { id: string; baseUrl: string } | null,
    job: null as FeishuPublishJob | null,
    /** While true, a committed job stays at "publishing". */
    holdsJob: false,
    uploadUrl: '',
    rows: { character: [], scene: [], prop: [] } as Record<(typeof TABLES)[number][0], unknown[]>,
  }
  let published: UnknownRecord = {}
  const descriptorOf = (assetKey: unknown) =>
    recordList(published.assets).find((asset) => asset.assetKey === assetKey) ?? {}
  const attachmentOf = (fileToken: string, name: unknown) => ({
    name,
    fileToken,
    mimeType: files.get(fileToken)?.mimeType,
  })

  function writeBase(): void {
    for (const [type, , collections] of TABLES) {
      const entities = collections.flatMap((name) => recordList(asRecord(published.entities)[name]))
      state.rows[type] = entities.map((entity) => ({
        ...entity,
        syncKey: entity.sourceId,
        parentSyncKey: entity.parentSourceId,
        notes: entity.descriptionSummary,
        images: trimmedList(entity.assetKeys)
          .map(descriptorOf)
          .map(({ sha256, fileName }) => attachmentOf(asText(sha256), fileName)),
      }))
    }
  }

  function currentJob(): FeishuPublishJob | null {
    if (state.job?.status !== 'publishing' || state.holdsJob) return state.job
    writeBase()
    const imageFailed = recordList(published.preflightFailures).length
    const created = Object.values(state.rows).flat().length
    const status = imageFailed ? 'partial' : 'succeeded'
    return (state.job = {
      id: state.job.id,
      status,
      stage: status,
      result: { tables: [{ created, updated: 0, skipped: 0, softDeleted: 0, imageFailed }] },
    })
  }

  const status = () => ({ enabled: true, binding: state.binding, latestJob: currentJob() })
  const moveJob = (to: string) => ({ job: (state.job = { id: 'job-1', status: to, stage: to }) })
  const origin = ({ request }: Exchange) => `http://127.0.0.1:${request.port}`
  const json = (method: Route['method'], path: string, make: (exchange: Exchange) => unknown): Route => ({
    method,
    path: `${FEISHU}/${path}`,
    handle: (exchange: Exchange) => exchange.answer.json(make(exchange) ?? {}),
  })

  const routes: Route[] = [
    json('GET', 'auth/session', () => state.session),
    json('POST', 'auth/logout', () => undefined),
    json('POST', 'auth/start', () => ({ authRequestId: 'request-1', authorizeUrl: state.authorizeUrl })),
    json('GET', 'auth/result', () => {
      const result = state.authResults.length > 1 ? state.authResults.shift() : state.authResults[0]
      if (result === 'success')
        state.session = { status: 'connected', connected: true, permissionStatus: 'granted', message: '' }
      return { status: result, authSession: state.session }
    }),
    json('GET', 'publishing/status', status),
    json('PUT', 'bindings/:projectId', ({ request }) => {
      state.binding = { id: 'binding-1', baseUrl: asText(request.body.baseUrl) }
      return status()
    }),
    json('DELETE', 'bindings/:projectId', () => void (state.binding = null)),
    json('POST', 'publish-jobs', ({ request }) => {
      const { snapshotHash, bindingId: _binding, idempotencyKey: _key, ...content } = (published = request.body)
      if (snapshotHash !== sha256Of(stableStringify(content))) throw new Refusal(400, 'snapshotHash 不符')
      return moveJob('awaiting_assets')
    }),
    json('POST', 'publish-jobs/:id/assets/sign-upload', (exchange) => {
      const sha256 = asText(descriptorOf(exchange.request.body.assetKey).sha256)
      const uploadUrl = state.uploadUrl || `${origin(exchange)}${FEISHU_FILES}/${sha256}?signature=upload`
      return files.has(sha256) ? { alreadyUploaded: true } : { uploadUrl, method: 'PUT', headers: { 'x-signed': '1' } }
    }),
    json('POST', 'publish-jobs/:id/commit', () => moveJob('publishing')),
    json('GET', 'publish-jobs/:id', () => ({ job: currentJob() })),
    json('POST', 'asset-sync/resolve', ({ request }) => ({ base: request.body.sourceUrl })),
    json('POST', 'asset-sync/run', () => ({
      tables: TABLES.map(([libraryType, tableName]) => ({ libraryType, tableName, rows: state.rows[libraryType] })),
      warnings: [],
    })),
    json('POST', 'asset-sync/media-url', (exchange) => ({
      url: `${origin(exchange)}${FEISHU_FILES}/${exchange.request.body.fileToken}?signature=${Math.random()}`,
    })),
    {
      method: 'PUT',
      path: `${FEISHU_FILES}/:token`,
      open: true,
      handle({ request: { bytes, query, headers }, params, answer }) {
        if (sha256Of(bytes) !== params.token || !query.has('signature')) throw new Refusal(400, '内容或签名不符')
        files.set(params.token, { bytes, mimeType: asText(headers['content-type']) })
        return answer.json({})
      },
    },
    {
      method: 'GET',
      path: `${FEISHU_FILES}/:token`,
      open: true,
      async handle({ params, answer }) {
        const file = files.get(params.token ?? '')
        if (!file) throw new Refusal(404, '没有这个附件')
        await file.before?.()
        // Without a length, as storage services may send it.
        await answer.stream(200, file.mimeType, [file.bytes])
      },
    },
  ]

  return {
    routes,
    state,
    /** Puts a file into the Base, and answers it as a row would list it. */
    attach(name: string, bytes: Buffer, mimeType = 'image/png') {
      const token = `token-${files.size}`
      files.set(token, { bytes, mimeType })
      return attachmentOf(token, name)
    },
    fail({ fileToken }: { fileToken: string }): void {
      files.get(fileToken)!.before = () => Promise.reject(new Refusal(500, '存储故障'))
    },
    hold({ fileToken }: { fileToken: string }) {
      const [asked, released] = [deferred(), deferred()]
      files.get(fileToken)!.before = () => {
        asked.resolve()
        return released.promise
      }
      return { asked: asked.promise, release: released.resolve }
    },
  }
}
