import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Route } from '@local-cloud/route'
import { accepted } from '@main/workspace/testing'
import { aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { startSharedCloud } from '../testing'

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
const hashOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')
const ITEM = '/api/projects/:project/asset-library/items/:item/download'

/** A team's project whose library holds one picture, and a cloud that answers for it with `reply`. */
async function openLibrary(reply: { status?: number; body: object }, medium: Record<string, string> = {}) {
  const requests: string[] = []
  const item: Route = {
    method: 'GET',
    path: ITEM,
    handle({ answer, params }) {
      requests.push(params.item!)
      return answer.json(reply.body, reply.status ?? 200)
    },
  }
  const { addMachine } = await startSharedCloud({ routes: [item] })
  const machine = await addMachine('甲', aPayload())
  const imported = await machine.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true })
  const { cloudProjectId = '' } = accepted(imported).result.import
  const row = { id: 'm1', sha256: hashOf(PICTURE).toUpperCase(), mime: 'image/jpeg', url: '', ...medium }
  machine.db
    .prepare(
      `INSERT INTO cloud_asset_media (id, project_id, asset_node_id, media_type, purpose, sha256, mime, url, updated_at)
        VALUES (@id, 'p1', 'n1', 'image', '', @sha256, @mime, @url, '')`,
    )
    .run(row)
  const ids = { projectId: 'p1', cloudProjectId, cloudNodeId: 'n1', cloudMediaId: 'm1' }
  const fetchMedium = () => machine.channels.invoke('materializeAssetLibraryMedia', ids)
  return { ...machine, reply, requests, fetchMedium }
}

it('a medium is fetched once, checked, and stored under the type that it has', async () => {
  const { fetchMedium, requests, dataDirectory, store, channels } = await openLibrary({
    body: { dataUrl: `data:image/png;base64,${PICTURE.toString('base64')}` },
  })
  const [first, second] = await Promise.all([fetchMedium(), fetchMedium()])
  expect(first).toMatchObject({ success: true, cacheHit: false, state: 'ready', sha256: hashOf(PICTURE) })
  expect(second).toEqual(first)
  const { localPath } = accepted(first)
  expect(localPath).toMatch(/^assets\/projects\/p1\/cloud-library\/m1-[0-9a-f]{16}\.png$/)
  expect(readFileSync(join(dataDirectory, localPath))).toEqual(PICTURE)
  expect(await fetchMedium()).toMatchObject({ cacheHit: true, localPath })
  expect(await store.assets.localFile('cloud-asset://p1/m1')).toBe(join(dataDirectory, localPath))
  expect(requests).toHaveLength(1)
  expect(await channels.invoke('getWorkspaceCloudAssetLibrarySnapshot', { projectId: 'p1' })).toMatchObject({
    snapshot: { nodes: [], media: [{ id: 'm1', mime: 'image/png', deleted: false }], refs: [] },
  })
})

it('an object that the cloud has lost is not asked for again until its content is another', async () => {
  const lost = { status: 404, body: { error: { message: 'gone', details: { code: 'NOT_FOUND' } } } }
  const { fetchMedium, requests, db, reply } = await openLibrary(lost, { url: '/api/projects/x/gone' })
  expect(await fetchMedium()).toMatchObject({ success: false })
  expect(await fetchMedium()).toMatchObject({ error: '团队资产媒体对象不存在，已暂停重复下载；请重新上传后重试' })
  expect(requests).toHaveLength(1)

  const next = Buffer.concat([PICTURE, Buffer.from('new')])
  Object.assign(reply, { status: 200, body: { base64: next.toString('base64') } })
  db.prepare('UPDATE cloud_asset_media SET sha256 = ?').run(hashOf(next))
  expect(await fetchMedium()).toMatchObject({ success: true, sha256: hashOf(next) })
})

it.each([
  ['other bytes', { base64: Buffer.from('other').toString('base64') }, {}, '团队资产媒体哈希校验失败'],
  ['nothing', {}, {}, '团队资产媒体响应为空'],
  ['a ring of addresses', { signedUrl: ITEM }, {}, '团队资产媒体响应为空'],
  ['a medium without a hash', {}, { sha256: 'none' }, '团队资产媒体缺少有效哈希'],
])('%s leave no file', async (_, body, medium, error) => {
  const { fetchMedium, db } = await openLibrary({ body }, medium)
  expect(await fetchMedium()).toEqual({ success: false, error })
  expect(db.prepare("SELECT 1 FROM cloud_asset_media_cache WHERE state = 'ready'").all()).toEqual([])
})
