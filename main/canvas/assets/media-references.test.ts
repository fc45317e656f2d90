import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Fault } from '@local-cloud/faults'
import { startSignedIn } from '@main/cloud/testing'
import { openTestWorkspace } from '@main/workspace/testing'
import { normalizeCanvasNodeError } from '@shared/canvas/errors/node-error'
import { aPayload } from '@shared/testing/builders'
import { errorMessage } from '@shared/values'
import { expect, it } from 'vitest'
import { createCanvasAssets } from './service'

const UPLOAD = '/api/desktop/canvas-pro/api/upload'
const DETAIL = '/api/desktop/canvas-pro/api/v2/assets/'
const JPEG = Buffer.from('\xff\xd8\xff\xe0 picture', 'latin1')
const folder = 'assets/projects/p1/props/bell'
const inline = (mime: string, bytes: Buffer) => `data:${mime};base64,${bytes.toString('base64')}`

const SOURCES = {
  cover: `${folder}/cover.png`,
  missing: `${folder}/missing.png`,
  team: 'cloud-asset://p1/cover',
  outside: 'https://pictures.invalid/a.png',
  inline: inline('image/png', JPEG),
  drawing: inline('image/svg+xml', Buffer.from('<svg/>')),
}

async function startAssets() {
  const { cloud, client } = await startSignedIn()
  const propImages = Object.values(SOURCES)
  const { store, dataDirectory } = openTestWorkspace()
  store.steps.add('team', { bringMedium: async () => SOURCES.cover })
  // A save would move the inline pictures into files.
  const snapshot = aPayload({ propItems: [{ id: 'bell', name: '铜铃', propImages }] })
  await mkdir(dirname(join(dataDirectory, SOURCES.cover)), { recursive: true })
  await writeFile(join(dataDirectory, SOURCES.cover), JPEG)
  const copy: { read(path: string): Promise<{ url: string } | undefined> } = { read: async () => undefined }
  const assets = createCanvasAssets({
    workspace: { ...store, getLatestWorkspaceSnapshot: () => snapshot },
    cloudFetch: client.duskmereCloudFetch,
    readSignedUrl: (path) => copy.read(path),
  })
  const ids = assets.getManagedAssets('p1').map(({ assetId }) => assetId)
  const idOf = (name: keyof typeof SOURCES) => ids[Object.keys(SOURCES).indexOf(name)] ?? ''
  const resolve = (name: keyof typeof SOURCES) => assets.resolveManagedAssetReference(idOf(name), 'p1')
  const failure = async (name: keyof typeof SOURCES) => {
    const error: unknown = await resolve(name).catch((thrown) => thrown)
    return normalizeCanvasNodeError(error, { fallbackCode: 'CANVAS_REFERENCE_LOOKUP_FAILED', fallbackMessage: '失败' })
  }
  return { cloud, assets, copy, idOf, resolve, failure, dataDirectory }
}

it('gives the cloud copy of a file, and uploads what has none as what it is', async () => {
  const { cloud, assets, copy, idOf, resolve, dataDirectory } = await startAssets()
  expect(await resolve('cover')).toMatch(/^https:/)
  expect(await resolve('inline')).toMatch(/^https:/)
  const files = cloud.requestsTo(UPLOAD).map(({ form }) => form.get('file') as File)
  expect(files.map(({ type }) => type)).toEqual(['image/jpeg', 'image/jpeg'])
  expect(files.map(({ name }) => name)).toEqual(['cover.jpg', expect.stringMatching(/^vq-canvas-reference-\d+\.jpg$/)])

  copy.read = async (path) => ({ url: `https://copies.invalid/${path}` })
  const local = { rootPath: dataDirectory, relativePath: SOURCES.cover }
  for (const name of ['cover', 'team'] as const) {
    expect(await resolve(name)).toBe(`https://copies.invalid/${SOURCES.cover}`)
    expect(await assets.resolveLocalAssetSource(idOf(name), 'p1')).toEqual(local)
  }
  expect(await assets.resolveLocalAssetSource(idOf('inline'), 'p1')).toEqual({ dataUrl: SOURCES.inline })
  for (const name of ['outside', 'drawing'] as const) {
    expect(await assets.resolveLocalAssetSource(idOf(name), 'p1')).toBeNull()
  }
  expect(await assets.resolveLocalAssetSource('asset-unknown', 'p1')).toBeNull()
})

it('tells at which stage a reference failed', async () => {
  const { cloud, copy, failure, assets, dataDirectory } = await startAssets()
  expect(await failure('outside')).toMatchObject({ referenceStage: 'source-lookup', status: 400 })
  expect(await failure('drawing')).toMatchObject({ referenceStage: 'local-read', status: 502 })
  const missing = await failure('missing')
  expect(missing).toMatchObject({ referenceStage: 'local-read', status: 404, providerCode: 'ENOENT' })
  expect(JSON.stringify(missing)).not.toContain(dataDirectory)
  expect(cloud.requestsTo(UPLOAD)).toEqual([])
  const unknown = await assets.resolveManagedAssetReference('asset-unknown', 'p1').catch(errorMessage)
  expect(unknown).toMatch(/^查找项目素材失败.*当前项目中未找到所引用的素材/)

  const cases: [Fault, object, string][] = [
    [
      { path: UPLOAD, status: 200, body: '<html>' },
      { referenceStage: 'upload', status: 502, httpStatus: 200, providerCode: 'CLOUD_RECEIPT_INVALID' },
      '云端返回内容不是有效的 JSON 对象。',
    ],
    [
      {
        path: UPLOAD,
        status: 200,
        body: { status: 'failed', message: '空间已满', code: 'STORAGE_FULL', requestId: 'r-77' },
      },
      { referenceStage: 'upload', status: 502, providerCode: 'STORAGE_FULL', requestId: 'r-77' },
      '空间已满',
    ],
    [
      { path: DETAIL, status: 200, body: { objectUrl: 'http://media.invalid/a' } },
      { referenceStage: 'asset-detail', status: 502, httpStatus: 200 },
      '素材详情未返回有效的 HTTPS 素材地址。',
    ],
    [{ path: DETAIL, status: 503, body: '' }, { referenceStage: 'asset-detail', status: 503 }, '云端返回空响应'],
  ]
  for (const [fault, fields, text] of cases) {
    cloud.fault(fault)
    const payload = await failure('cover')
    expect(payload).toMatchObject(fields)
    expect(payload.message).toContain(text)
  }

  copy.read = () => Promise.reject(Object.assign(new Error('服务繁忙'), { status: 500 }))
  expect(await failure('cover')).toMatchObject({ referenceStage: 'cloud-url', status: 500 })
  copy.read = () => Promise.reject(Object.assign(new Error('asset not found'), { status: 404 }))
  expect((await failure('missing')).errorDetail).toMatch(
    /读取本机素材失败.* ← 此前获取云端素材地址失败：asset not found/,
  )
})
