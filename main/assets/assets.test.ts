import { join } from 'node:path'
import { createAssetFiles } from '@main/asset-files/files'
import { normalizeGeneratedImageFile, validateCharacterImageDimensions } from '@main/asset-files/image-checks'
import {
  assetFilePathFromRelative,
  buildProjectAssetRelativePath,
  buildProjectCharacterVoiceRelativePath,
} from '@main/asset-files/paths'
import { assetMimeFromBytes, referenceImageMime, sniffImageMime } from '@main/support/media-types'
import { temporaryDirectory } from '@main/support/testing'
import sharp from 'sharp'
import { expect, it } from 'vitest'

const JPEG = Buffer.from([0xff, 0xd8, 0xff, 0xe0])

it.each([
  [{ kind: 'prop', fileName: 'a.png' }, 'props/prop/a.png'],
  [{ kind: 'cover-history', entityId: 'x', fileName: 'a.png' }, 'covers/a.png'],
  [{ kind: 'generic', fileName: '站位图-前厅-0a.png' }, 'misc/站位图-前厅-0a.png'],
  [{ kind: 'scene', entityId: '..', fileName: '../..\\x.png' }, 'scenes/scene/..-..-x.png'],
] as const)('places %j', (input, path) => {
  expect(buildProjectAssetRelativePath({ projectId: 'p1', ...input })).toBe(`assets/projects/p1/${path}`)
})

it('takes only the known voice formats', () => {
  const voice = { projectId: 'p1', characterId: 'c', voiceId: 'v' }
  expect(buildProjectCharacterVoiceRelativePath({ ...voice, ext: '.MP3' })).toBe(
    'assets/projects/p1/characters/c/voices/v.mp3',
  )
  expect(() => buildProjectCharacterVoiceRelativePath({ ...voice, ext: 'flac' })).toThrow('角色声音格式不受支持')
})

it.each(['assets/../workspace.db', 'assets\\..\\workspace.db', 'workspace.db', '/assets/a', 'assets//a', 'assets/a\0'])(
  'refuses the path %j',
  (path) => {
    expect(() => assetFilePathFromRelative('/data', path)).toThrow('资源路径越界')
  },
)

it('goes by the bytes before the declared type', async () => {
  const files = createAssetFiles(temporaryDirectory())
  const path = files.migrateDataUrlImageSync(`data:image/png;base64,${JPEG.toString('base64')}`, {
    projectId: 'p1',
    kind: 'cover',
    fileName: 'current.png',
  })
  expect(path).toBe('assets/projects/p1/covers/current.jpg')
  expect(await files.readAssetAsDataUrl(path)).toBe(`data:image/jpeg;base64,${JPEG.toString('base64')}`)
  expect(referenceImageMime(JPEG, 'Image/PNG; x=1')).toBe('image/jpeg')
  expect(() => referenceImageMime(JPEG, 'image/svg+xml')).toThrow('MANAGED_REFERENCE_MIME_REJECTED')
  expect([sniffImageMime(Buffer.from('GIF8xx')), assetMimeFromBytes(Buffer.from('GIF8xx'), 'opus')]).toEqual([
    undefined,
    'image/gif',
  ])
})

it('turns a generated image into a PNG within the size limit', async () => {
  const [source, target] = ['source', 'target'].map((name) => join(temporaryDirectory(), name)) as [string, string]
  await sharp({ create: { width: 32, height: 18, channels: 3, background: 'red' } })
    .webp()
    .toFile(source)
  await expect(normalizeGeneratedImageFile(source, target, { imageLibrary: sharp, maxBytes: 9 })).rejects.toThrow(
    'GENERATED_IMAGE_TOO_LARGE',
  )
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  const photo = sharp({ create: { width: 600, height: 400, channels: 3, background: 'red', noise } })
  await photo.jpeg({ quality: 20 }).toFile(`${source}.jpg`)
  await normalizeGeneratedImageFile(`${source}.jpg`, target, { imageLibrary: sharp, maxBytes: 90_000 })

  await normalizeGeneratedImageFile(source, target, { imageLibrary: sharp })
  const written = await sharp(target).metadata()
  expect([written.format, validateCharacterImageDimensions(written)]).toEqual(['png', { valid: true }])
  expect(validateCharacterImageDimensions({ width: 1024 })).toEqual({
    valid: false,
    reason: '实际 1024×?，请求比例 16:9',
  })
})
