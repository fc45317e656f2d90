import { mkdirSync, readdirSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { temporaryDirectory } from '@main/support/testing'
import { CHARACTER_TEMPLATE_DATA, templateThumbnailName } from '@shared/characters/templates'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { aPicture, pngDataUrl } from '../testing'
import { CHARACTER_TEMPLATES_FOLDER, createImageWorker } from './client'
import { persistCloudImageSet, persistGeneratedDataUrl } from './persist-images'
import { createThumbnailCache } from './thumbnail-cache'

const WIDE = await aPicture('teal', 4000, 1000)

function folders() {
  const root = temporaryDirectory()
  const assetRoot = join(root, 'assets')
  mkdirSync(assetRoot)
  // A link that leads out of the assets.
  symlinkSync(root, join(assetRoot, 'out'))
  return { root, assetRoot, cacheRoot: join(root, 'cache') }
}

test('a thumbnail is kept until its file changes or the entry is damaged', async () => {
  const place = folders()
  const filePath = join(place.assetRoot, 'a.png')
  writeFileSync(filePath, WIDE)
  const { thumbnail } = createThumbnailCache(place)
  const first = await thumbnail({ filePath })
  expect(first).toMatchObject({ width: 512, height: 128, cacheHit: false })
  expect(await createThumbnailCache(place).thumbnail({ filePath })).toEqual({ ...first, cacheHit: true })
  truncateSync(join(place.cacheRoot, readdirSync(place.cacheRoot)[0]!), 60)
  expect(await thumbnail({ filePath })).toEqual(first)
  writeFileSync(filePath, await aPicture('red', 300, 200))
  expect(await thumbnail({ filePath })).toMatchObject({ width: 300, height: 200, cacheHit: false })

  writeFileSync(join(place.root, 'secret.png'), WIDE)
  await expect(thumbnail({ filePath: join(place.assetRoot, 'out/secret.png') })).rejects.toThrow(
    '不在本机受管资产范围内',
  )
})

test('a full cache loses the entries that were used longest ago, and no other file', async () => {
  const place = folders()
  const [older, newer] = ['a', 'b'].map((digit) => `${digit.repeat(64)}.webp`)
  mkdirSync(place.cacheRoot)
  for (const [time, name] of ['notes.txt', older!, newer!].entries()) {
    writeFileSync(join(place.cacheRoot, name), Buffer.alloc(10_000))
    utimesSync(join(place.cacheRoot, name), time, time)
  }
  const cache = createThumbnailCache({ ...place, maxCacheBytes: 15_000 })
  await cache.thumbnail({ bytes: WIDE })
  await cache.pruned()
  const kept = readdirSync(place.cacheRoot)
  expect([kept.length, kept.includes(older!)]).toEqual([3, false])
})

test('a picture of any type is stored as a PNG, and only inside the assets', async () => {
  const { assetRoot } = folders()
  const jpeg = pngDataUrl(await sharp(WIDE).withMetadata({ orientation: 6 }).jpeg().toBuffer())
  await persistGeneratedDataUrl(assetRoot, jpeg, 'assets/p/a.png')
  const stored = await sharp(join(assetRoot, 'p/a.png')).metadata()
  expect(stored).toMatchObject({ format: 'png', width: 1000, height: 4000, orientation: 1 })
  for (const [dataUrl, path, message] of [
    [jpeg, 'assets/p/a.jpg', '图片保存路径无效'],
    [jpeg, 'assets/out/a.png', '图片保存路径超出项目资产范围'],
    [`${jpeg}\nAAAA`, 'assets/p/b.png', '图片数据无效或过大'],
  ] as const) {
    await expect(persistGeneratedDataUrl(assetRoot, dataUrl, path)).rejects.toThrow(message)
  }
  const outputs = [{ index: 0, mimeType: 'image/png', relativePath: 'assets/p/c.png' }]
  const set = { cloudBaseUrl: 'http://cloud.invalid', headers: {}, taskId: 't', outputs }
  await expect(persistCloudImageSet(assetRoot, set)).rejects.toThrow('必须使用 https')
  expect(readdirSync(join(assetRoot, 'p'))).toEqual(['a.png'])
})

test('a worker that hangs or dies costs its own request only: the next one gets a new worker', async () => {
  const answers = "port.on('message', ({ id }) => port.postMessage({ id, success: true, result: 'saved' }))"
  const scripts = ["port.on('message', () => {})", 'process.exit(1)', answers]
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const worker = createImageWorker(temporaryDirectory(), () => {
    if (scripts.length === 3) queueMicrotask(() => vi.advanceTimersByTime(60_000))
    return new Worker(`const port = require('node:worker_threads').parentPort; ${scripts.shift()}`, { eval: true })
  })
  onTestFinished(worker.stop)
  const thumbnail = () => worker.thumbnail({ bytes: WIDE })
  expect(await Promise.allSettled([thumbnail(), thumbnail(), worker.saveGeneratedGraphDataUrl('', '')])).toMatchObject([
    { reason: { message: '图片预览后台任务超时，已重启后台进程' } },
    { reason: { message: '图片预览后台不可用：图片预览后台已退出，请重试' } },
    { value: 'saved' },
  ])
})

test('the pictures that are carried are those of the templates', () => {
  const names = CHARACTER_TEMPLATE_DATA.flatMap(({ images }) => images.map(({ fileName }) => fileName))
  expect(readdirSync(CHARACTER_TEMPLATES_FOLDER).sort()).toEqual([...names, ...names.map(templateThumbnailName)].sort())
})
