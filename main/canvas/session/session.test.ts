import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { keepStoryboardComposite } from './composites'
import { canvasDownloadSaveDialogOptions } from './download-dialog'

const ask = (suggestedFileName: unknown, initialDirectory: unknown = '/home/me/下载/../图片') =>
  canvasDownloadSaveDialogOptions({ suggestedFileName, initialDirectory })

it('suggests a media file in the folder that the canvas names', () => {
  expect(ask(' 第1集.MP4 ')).toMatchObject({
    defaultPath: '/home/me/图片/第1集.MP4',
    filters: [{ name: '媒体文件', extensions: ['mp4'] }],
  })
})

it.each([
  ['../a.png', '下载文件名无效'],
  ['a\\b.png', '下载文件名无效'],
  ['a\n.png', '下载文件名无效'],
  [`${'a'.repeat(197)}.png`, '下载文件名无效'],
  [undefined, '下载文件名无效'],
  ['a.exe', '素材格式不支持下载'],
  ['png', '素材格式不支持下载'],
])('refuses to save %j', (name, error) => {
  expect(() => ask(name)).toThrow(error)
})

it.each(['下载', 'a\0b', 7])('refuses the folder %j', (folder) => {
  expect(() => ask('a.png', folder)).toThrow('文件路径无效')
})

it('keeps a storyboard picture with its manifest, in a folder of the project and no other', async () => {
  const library = temporaryDirectory()
  const composite = { mimeType: 'image/png', imageModel: 'm', layout: 'grid', sceneCount: 4, bytes: Buffer.from('png') }
  const keep = (projectId: string, extension = 'png') =>
    keepStoryboardComposite(library, 'active', { ...composite, projectId, extension })

  const kept = await keep('../other')
  const folder = join(library, 'media', 'active', 'images')
  const [manifest = '', image = ''] = ['.json', '.png'].map((end) =>
    readdirSync(folder).find((name) => name.endsWith(end)),
  )
  expect(kept).toEqual({ imageUrl: `/library/media/active/images/${image}` })
  expect(readFileSync(join(folder, image), 'utf8')).toBe('png')
  expect(JSON.parse(readFileSync(join(folder, manifest), 'utf8'))).toMatchObject({
    filename: image,
    projectId: 'active',
    prompt: 'Storyboard composite (4 panels)',
    source: { operation: 'storyboard-composite', layout: 'grid', sceneCount: 4 },
  })
  expect(await keep('p1', 'png/../../x')).toBeUndefined()
  expect(readdirSync(join(library, 'media'))).toEqual(['active'])
})
