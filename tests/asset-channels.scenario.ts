import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { AN_ORDER, aPicture, ONE_OF_EACH, pngDataUrl } from '@main/assets/testing'
import { ASSET_KIND_LIST, ASSET_KINDS, type AssetKind } from '@shared/assets/kinds'
import { SCENE_FOUR_VIEW_PROMPT } from '@shared/scenes/edit-prompts'
import { aPayload } from '@shared/testing/builders'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { waitFor, waitUntil } from './waits'

const GATEWAY = '/api/desktop/tansy-image'
const { scene, prop } = ASSET_KINDS
const SCENE = { ...AN_ORDER, sceneId: 'scene' }
const PROP = { ...AN_ORDER, propId: 'prop' }

const open = () => openStudio({ workspace: aPayload(ONE_OF_EACH) })
const fileOf = (studio: Studio, path: string) => join(studio.userDataDir, 'data', path)

function listOf(studio: Studio, { table, column }: AssetKind): string[] {
  return JSON.parse(studio.query<{ list: string }>(`SELECT ${column} AS list FROM ${table}`)[0]!.list)
}

/** Answers the new paths; none when the save failed. */
async function save(studio: Studio, kind: AssetKind, dataUrl: string, more = {}): Promise<string[]> {
  const answer = await studio.call(kind.saveMember, { projectId: 'p1', [kind.idField]: kind.kind, dataUrl, ...more })
  return answer.success ? answer.addedImages : []
}

function remove(studio: Studio, { kind, entityType }: AssetKind, removedImages: string[]) {
  const entity = { projectId: 'p1', entityType, entityId: kind }
  return studio.call('queueWorkspaceImageEntityOperation', { ...entity, imagePatchOperation: 'remove', removedImages })
}

test('a deletion and uploads during a retouch all count, and only what was never deleted is recovered', async () => {
  const studio = await open()
  const { cloud } = studio
  const [red, green, blue, grey, gold] = await Promise.all(
    ['red', 'green', 'blue', 'grey', 'gold'].map(async (colour) => pngDataUrl(await aPicture(colour))),
  )
  const expected: string[][] = []
  for (const [index, kind] of ASSET_KIND_LIST.entries()) {
    const [a = '', b = ''] = [...(await save(studio, kind, red!)), ...(await save(studio, kind, green!))]
    const release = cloud.images.hold()
    const retouch =
      kind.kind === 'scene'
        ? studio.call('upscaleSceneAssetImage', { ...SCENE, imagePath: a })
        : studio.call('editGraphAssetImage', {
            ...AN_ORDER,
            entityType: kind.entityType,
            entityId: kind.kind,
            imagePath: a,
          })
    await cloud.waitForRequest(`${GATEWAY}/upscale`, index + 1)
    await remove(studio, kind, [b])
    const uploads: string[] = []
    for (const dataUrl of [blue!, gold!.slice(0, 200), grey!]) uploads.push(...(await save(studio, kind, dataUrl)))
    release()
    const answer = await retouch
    const result = await save(studio, kind, answer.success ? answer.result.dataUrl : '', { existingImages: [a, b] })
    expected.push([a, ...uploads, ...result])
  }
  await studio.restart()
  expect(expected.map(({ length }) => length)).toEqual([4, 4, 4])
  expect(ASSET_KIND_LIST.map((kind) => listOf(studio, kind))).toEqual(expected)

  const sent = cloud.requestsTo(`${GATEWAY}/edit`).length
  expect(await studio.call('generatePropAssetImage', { ...PROP, imagePaths: ['assets/../workspace.db'] })).toEqual({
    success: false,
    error: '只能引用当前道具图片或当前项目已启用的道具风格参考图',
  })
  expect(cloud.requestsTo(`${GATEWAY}/edit`)).toHaveLength(sent)

  const [listed = ''] = listOf(studio, prop)
  const unlisted = ['assets/projects/p1/scenes/scene/scene-palette-1.png', `${dirname(listed)}/lost.png`]
  for (const path of [...unlisted, 'assets/projects/p1/props/nobody/a.png', `${dirname(listed)}/not-a.jpg`]) {
    mkdirSync(dirname(fileOf(studio, path)), { recursive: true })
    writeFileSync(fileOf(studio, path), await aPicture('gold'))
  }
  writeFileSync(fileOf(studio, `${dirname(listed)}/copy.png`), readFileSync(fileOf(studio, listed)))
  expect(await studio.call('recoverLocalWorkspaceImages', { projectId: 'p1' })).toMatchObject({
    recoveredPaths: unlisted,
    workspace: {
      sceneLocations: [{ sceneImages: expected[1], colorPaletteImages: [unlisted[0]] }],
      propItems: [{ propImages: [...expected[2]!, unlisted[1]] }],
    },
  })
})

test('a paid picture outlives a crash and a quit, once; one that the author stopped comes when it is ordered again', async () => {
  const studio = await open()
  const { cloud } = studio
  const recover = () => studio.call('recoverWorkspaceImageTasks', undefined)

  /** Resolves once the cloud draws it. */
  async function orderAndHold() {
    const release = cloud.images.hold()
    const sent = () => cloud.requestsTo(`${GATEWAY}/generate`).length
    const before = sent()
    const answer = studio.call('generatePropAssetImage', { ...PROP, requestId: 'job' }).catch(() => undefined)
    await waitUntil(() => sent() > before)
    return { release, answer }
  }

  const stopped = await orderAndHold()
  expect(await studio.call('deleteLocalProject', { projectId: 'p1' })).toMatchObject({
    error: '该项目仍有素材任务运行，请完成或取消任务后重试删除',
  })
  await studio.call('cancelAiTask', 'job')
  expect(await stopped.answer).toEqual({ success: false, error: '任务已停止' })
  expect(await recover()).toMatchObject({ recovered: 0 })

  for (const [index, end] of (['killHost', 'quit'] as const).entries()) {
    const { release } = await orderAndHold()
    await studio[end]()
    release()
    stopped.release()
    await studio.start()
    await waitFor(async () => {
      await recover()
      expect(listOf(studio, prop)).toHaveLength(index + 1)
    })
  }
  const history = () => studio.call('listCloudMediaHistory', { projectId: 'p1' })
  await waitFor(async () => expect(await history()).toMatchObject({ items: { length: 2 } }))
  expect(await recover()).toMatchObject({ success: true, recovered: 0, failed: 0 })
  expect(listOf(studio, prop)).toEqual([1, 2].map(() => expect.stringMatching(/prop-task-image-[\w-]+\.png$/)))
})

test('a nine-grid is checked and cut, four views are split, and a template is saved and copied', async () => {
  const studio = await open()
  const { cloud, page } = studio
  const plain = { picture: await aPicture('teal') }
  const orderBoard = () => studio.call('generateSceneAssetImage', { ...SCENE, requireNineGrid: true })

  cloud.images.queueOutcome(plain)
  expect(await orderBoard()).toMatchObject({ providerTrace: { model: '示例', mode: 'generate', referenceCount: 0 } })
  const prompts = cloud.requestsTo(`${GATEWAY}/generate`).map(({ body }) => String(body.prompt))
  expect(prompts.map((prompt) => prompt.includes('上一次结果未通过九宫格版式校验'))).toEqual([false, true])
  cloud.images.queueOutcome(plain)
  cloud.images.queueOutcome(plain)
  expect(await orderBoard()).toMatchObject({
    error: '默认生图模型九宫格版式校验失败：未检测到贯穿画面的 3×3 白色分隔线',
  })
  await studio.call('recoverWorkspaceImageTasks', undefined)
  const [imagePath = '', ...others] = listOf(studio, scene)
  expect(others).toEqual([])

  const upscaleShot = () => studio.call('upscaleSceneAssetImage', { ...SCENE, imagePath, nineGridShotNumber: 9 })
  expect(await upscaleShot()).toMatchObject({ success: true })
  const sent = (await cloud.waitForRequest(`${GATEWAY}/upscale`)).form
    .getAll('image')
    .filter((part) => part instanceof Blob)
  const cell = sharp(await sent[0]?.arrayBuffer())
  const { width, height } = await cell.metadata()
  const corner = sharp(fileOf(studio, imagePath)).extract({ left: 640 - width, top: 360 - height, width, height })
  // The white lines end at 428 and 241; a pale sky beside them is cut off too.
  expect([sent.length, width > 190 && width <= 212, height > 108 && height <= 119]).toEqual([1, true, true])
  expect((await cell.raw().toBuffer()).equals(await corner.ensureAlpha().raw().toBuffer())).toBe(true)
  cloud.images.queueOutcome({ picture: readFileSync(fileOf(studio, imagePath)) })
  expect(await upscaleShot()).toMatchObject({ error: '镜 9 高清结果校验失败：高清结果仍是九宫格，没有输出所选单镜头' })

  const views = await studio.call('upscaleSceneAssetImage', { ...SCENE, imagePath, prompt: SCENE_FOUR_VIEW_PROMPT })
  const parts = await save(studio, scene, views.success ? views.result.dataUrl : '', { splitFourView: true })
  expect(parts.map((path) => path.slice(-6))).toEqual(['-a.png', '-b.png', '-c.png', '-d.png'])

  const template = { templateId: 'sword-immortal', imageIndex: 1 }
  const target = join(studio.filesDir, '剑仙.webp')
  const download = studio.call('downloadCharacterTemplateImage', template)
  expect(await studio.choosePath(target)).toMatch(/清冷剑仙-2\.webp$/)
  expect([await download, (await sharp(target).metadata()).format]).toEqual([{ success: true }, 'webp'])
  expect(await studio.call('copyCharacterTemplateImage', template)).toEqual({ success: true })
  expect(await page.evaluate('navigator.clipboard.read().then(([item]) => item.types)')).toEqual(['image/png'])
  expect(await studio.call('copyCharacterTemplateImage', { ...template, imageIndex: 0.5 })).toMatchObject({
    error: '角色展示图不存在，请重新选择',
  })
})
