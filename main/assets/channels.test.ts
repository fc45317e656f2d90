import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, join } from 'node:path'
import { createMemoryDialogs } from '@desktop/memory/memory-desktop'
import { bufferFromDataUrl } from '@main/asset-files/data-urls'
import { createAssetFiles } from '@main/asset-files/files'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { temporaryDirectory } from '@main/support/testing'
import { cloneCharacters } from '@shared/characters/normalize'
import type { CharacterRecord } from '@shared/characters/types'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { registerAssetChannels } from './channels'
import { createImageWorker } from './worker/client'

const picture = sharp({ create: { width: 600, height: 1200, channels: 3, background: 'teal' } })
const PNG = await picture.clone().png().toBuffer()
const JPEG = await picture.clone().jpeg().toBuffer()
const declaredPng = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`
const COVER = 'assets/projects/p1/covers/a.png'

async function start(characters?: CharacterRecord[]) {
  const directory = temporaryDirectory()
  const channels = createMemoryChannels()
  const dialogs = createMemoryDialogs()
  const assets = createAssetFiles(directory)
  const worker = createImageWorker(directory)
  onTestFinished(worker.stop)
  registerAssetChannels({ channels, dialogs, assets, worker, readCharacters: async () => characters })
  await assets.saveBufferToAsset(PNG, COVER)
  return { directory, dialogs, assets, invoke: channels.invoke }
}

async function serve(status: number, type: string, body: Buffer | string): Promise<string> {
  const server = createServer((_, response) => response.writeHead(status, { 'content-type': type }).end(body))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/image`
}

test.each([
  [{ kind: 'cover', fileName: '封面.v2.png' }, /^assets\/projects\/p1\/covers\/封面\.v2\.jpg$/],
  [{ kind: 'scene', entityId: 's1', fileName: 'plain' }, /^assets\/projects\/p1\/scenes\/s1\/plain$/],
  [{ kind: 'constructor' }, /^assets\/projects\/p1\/misc\/\d+\.jpg$/],
  [{ projectId: '..', fileName: '../../x.png' }, /^assets\/projects\/project\/misc\/[^/]+\.jpg$/],
])('a saved image is filed by its kind and named by its bytes: %j', async (request, path) => {
  const { invoke, directory } = await start()
  const answer = await invoke('saveAssetImage', { dataUrl: declaredPng(JPEG), projectId: 'p1', ...request })
  const stored = answer.success ? answer.relativePath : ''
  expect(stored).toMatch(path)
  expect(readFileSync(join(directory, stored))).toEqual(JPEG)
})

test.each([
  [200, 'image/png', JPEG, { success: true, relativePath: 'assets/projects/p1/misc/a.jpg' }],
  [200, 'binary/octet-stream', JPEG, { success: true }],
  [404, 'image/png', PNG, { error: expect.stringMatching(/下载失败：HTTP 404 Not Found（127\.0\.0\.1:\d+）$/) }],
  [200, 'text/html; charset=utf-8', PNG, { error: '生成图片返回了远程链接，但下载结果不是图片：text/html' }],
  [200, 'image/png', '<html>', { error: '生成图片远程内容不是可解码图片' }],
  [200, 'image/png', 'BMC gateway: no such file', { error: '生成图片远程内容不是可解码图片' }],
])('an address is stored only when it holds an image: %i %s', async (status, type, body, expected) => {
  const { invoke } = await start()
  const dataUrl = await serve(status, type, body)
  expect(await invoke('saveAssetImage', { dataUrl, projectId: 'p1', fileName: 'a.png' })).toMatchObject(expected)
})

test('a thumbnail is small, and the full image is the file', async () => {
  const { invoke } = await start()
  const thumbnail = await invoke('readAssetImage', { path: COVER, variant: 'thumbnail' })
  const bytes = bufferFromDataUrl((thumbnail.success && thumbnail.dataUrl) || '')
  expect(await sharp(bytes).metadata()).toMatchObject({ format: 'webp', width: 256, height: 512 })
  expect(await invoke('readAssetImage', { path: COVER })).toEqual({ success: true, dataUrl: declaredPng(PNG) })
})

test.each([
  ['assets/projects/p1/covers/gone.png', { errorCode: 'asset-local-missing' }],
  ['assets/projects/p1/covers/text.png', { errorCode: 'image-decode-failed' }],
  ['cloud-asset://p1/m1', { errorCode: 'cloud-asset-unavailable' }],
  ['assets/../outside.png', { error: '资源路径越界' }],
])('%s is neither read nor told as a success', async (path, failure) => {
  const { invoke, assets, directory } = await start()
  await assets.saveBufferToAsset(Buffer.from('no picture'), 'assets/projects/p1/covers/text.png')
  writeFileSync(join(directory, 'outside.png'), PNG)
  expect(await invoke('readAssetImage', { path, variant: 'thumbnail' })).toMatchObject({ success: false, ...failure })
})

test('a photo that becomes a cover no longer tells where it was taken', async () => {
  const { invoke, dialogs, directory } = await start()
  const photo = join(directory, 'photo.jpg')
  await picture
    .clone()
    .jpeg()
    .withExif({ IFD0: { Artist: 'Lin' }, IFD3: { GPSMapDatum: 'WGS-84' } })
    .toFile(photo)
  expect(readFileSync(photo, 'latin1')).toContain('WGS-84')
  dialogs.answers.openFiles.push([photo])
  const answer = await invoke('pickCoverImage', undefined)
  const cover = answer.success && !answer.canceled ? Buffer.from(answer.dataUrl.split(',')[1]!, 'base64') : ''
  expect(cover.toString('latin1')).toContain('Lin')
  expect(cover.toString('latin1')).not.toContain('WGS-84')
})

test('a title with a slash is proposed as one file name, and a missing cover opens no dialog', async () => {
  const { invoke, dialogs } = await start()
  const saveFile = vi.spyOn(dialogs, 'saveFile')
  expect(await invoke('saveCoverImage', { dataUrl: 'assets/projects/p1/covers/gone.png' })).toEqual({
    success: false,
    error: '图片尚未同步到团队云，且本机没有原始文件：本地图片文件不存在',
  })
  const answer = await invoke('saveCoverImage', { dataUrl: COVER, defaultFileName: '1/2 王子.png' })
  expect(answer).toEqual({ success: false, canceled: true })
  expect(saveFile.mock.calls).toMatchObject([[{ defaultPath: '1-2 王子.png' }]])
})

test('an export writes over no file and goes on past a failure', async () => {
  const { invoke, dialogs, directory } = await start()
  const target = join(directory, 'out')
  mkdirSync(target)
  writeFileSync(join(target, '海报.jpg'), 'mine')
  dialogs.answers.pickFolder.push(target, target)
  const broken = { name: '', image: 'nothing' }
  const images = [
    { name: '海报', image: COVER },
    broken,
    { name: '海报', image: declaredPng(JPEG) },
    { name: '../海报', image: COVER },
  ]

  const answer = await invoke('exportImages', { images })
  expect(answer).toMatchObject({ success: true, failures: [{ name: '图片', error: '图片数据格式无效' }] })
  expect(answer.filePaths?.map((path) => basename(path))).toEqual(['海报-2.png', '海报-3.jpg', '..-海报.png'])
  expect(readdirSync(target)).toHaveLength(4)
  expect(await invoke('exportImages', { images: [broken] })).toMatchObject({
    success: false,
    canceled: false,
    error: '图片数据格式无效',
  })
})

test('the cast is exported with each picture once and only its own voices', async () => {
  const voiceOf = (owner: string, file: string) => ({
    id: file,
    audioPath: `assets/projects/p1/characters/${owner}/voices/${file}`,
  })
  const { invoke, dialogs, assets, directory } = await start(
    cloneCharacters([
      {
        id: 'a',
        name: '闻度',
        characterImages: [COVER],
        appearanceVariants: [
          { id: 'u', name: '日常' },
          { id: 'v', name: '雨夜', images: [COVER] },
        ],
        voiceReference: voiceOf('a', 'now.mp3'),
        voiceReferenceHistory: [voiceOf('b', 'other.wav'), voiceOf('a', 'gone.wav')],
      },
      { id: 'b', name: '闻度', role: '捕快', characterImages: [COVER] },
    ]),
  )
  await assets.saveBufferToAsset(Buffer.from('voice'), voiceOf('a', 'now.mp3').audioPath)
  const target = join(directory, 'out')
  dialogs.answers.pickFolder.push(target)
  expect(await invoke('exportCharacterAssets', { projectId: 'p1' })).toMatchObject({
    success: true,
    exportedImageCount: 2,
    exportedVoiceCount: 1,
    failures: [
      { name: '闻度-音色候选-1', error: '角色声音不存在或不属于当前角色' },
      { name: '闻度-音色候选-2', error: '角色声音文件在本机缺失' },
    ],
  })
  expect(readdirSync(target).sort()).toEqual([
    '闻度-当前音色.mp3',
    '闻度-雨夜-角色图-1.png',
    '闻度（捕快）-角色图-1.png',
  ])
})
