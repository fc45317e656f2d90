import { rmSync } from 'node:fs'
import { createImageLists } from '@main/assets/image-lists'
import { aPicture } from '@main/assets/testing'
import { createImageWorker } from '@main/assets/worker/client'
import { startSignedIn } from '@main/cloud/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import { normalizeCharacter } from '@shared/characters/normalize'
import { rememberingDeletions } from '@shared/extraction/deletions'
import { isImportIncomplete } from '@shared/feishu/types'
import { normalizePropItems } from '@shared/props/normalize'
import { withUpdatedScene } from '@shared/scenes/editing'
import { normalizeSceneLocations } from '@shared/scenes/normalize'
import { NEW_CHARACTER_DESCRIPTION, UNSET_ROLE } from '@shared/stand-ins/texts'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { createFeishuBridge, FEISHU, FEISHU_FILES } from '@tests/harness/feishu-bridge'
import { expect, test, vi } from 'vitest'
import { startFeishu } from './start'

const folder = 'assets/projects/p1/characters/lin'
const lin = (characterImages: string[] = []) =>
  aCharacter({ id: 'lin', name: '林岚', description: '作者写的简介', characterImages })
const row = (syncKey: string, displayName: string, more: object = {}) => ({ syncKey, displayName, ...more })

async function start(members: Parameters<typeof aPayload>[0] = {}, files: Record<string, Buffer> = {}) {
  const base = createFeishuBridge()
  const [{ cloud, client }, workspace] = await Promise.all([
    startSignedIn({ routes: base.routes }),
    openSeededWorkspace(aPayload(members)),
  ])
  const { store, channels } = workspace
  for (const [path, bytes] of Object.entries(files)) await store.assets.saveBufferToAsset(bytes, path)
  const lists = createImageLists({
    workspace: store,
    assets: store.assets,
    worker: createImageWorker(store.dataDirectory),
    cloud: client,
  })
  const timing = { pollIntervalMs: 1, retryPausesMs: [1, 1] }
  const lifecycle = startFeishu({
    channels,
    shell: { openExternal: vi.fn() },
    cloud: client,
    workspace: store,
    lists,
    scheduleCloudSync() {},
    timing,
  })
  base.state.binding = { id: 'binding-1', baseUrl: 'https://feishu.invalid/base' }
  const tryImport = () => channels.invoke('importFeishuAssets', { projectId: 'p1', sourceUrl: 'link' })
  return {
    ...workspace,
    base,
    cloud,
    lists,
    tryImport,
    quit: lifecycle.finish!,
    publish: () => channels.invoke('publishFeishuGraphAssets', { projectId: 'p1' }),
    downloads: () => cloud.requestsTo(({ path, method }) => method === 'GET' && path.startsWith(FEISHU_FILES)).length,
    book: async () => (await workspace.stored()).workspaces.p1!,
    async importBase() {
      const answer = await tryImport()
      if (!answer.success) throw new Error(answer.error)
      return answer.summary
    },
  }
}

test('a publish sends the sound pictures once, and tells of the others without a path', async () => {
  const [good, huge] = [await aPicture('red'), Buffer.concat([await aPicture('blue')], 21 * 2 ** 20)]
  const images = ['good', 'missing', 'huge'].map((name) => `${folder}/${name}.png`)
  const { publish, cloud } = await start({ characters: [lin(images)] }, { [images[0]!]: good, [images[2]!]: huge })
  expect(await publish()).toMatchObject({
    success: true,
    result: { status: 'partial' },
    error: expect.stringMatching(/^林岚第 2 张：图片读取或转换失败.*；林岚第 3 张：图片超过飞书单素材 20 MB/),
  })
  expect(cloud.requestsTo(`${FEISHU}/publish-jobs`)[0]?.body).toMatchObject({
    assets: [{ assetKey: 'character:lin:0', fileName: '林岚-1.png' }],
    preflightFailures: [
      { error: '图片读取或转换失败，请确认原文件仍然存在且可访问' },
      { error: '图片超过飞书单素材 20 MB 限制（21.0 MB）' },
    ],
  })
  await publish()
  expect(cloud.requestsTo(FEISHU_FILES).map(({ headers }) => [headers.authorization, headers['x-signed']])).toEqual([
    [undefined, '1'],
  ])
})

test('a table gets what was written, by the names of today, and what it says fills what nobody has written', async () => {
  const images = ['日常', '嫁衣'].map((name) => `${folder}/${name}.png`)
  const appearanceVariants = [
    { id: 'base', isBase: true },
    { id: 'wedding', name: '嫁衣', images: [images[1]] },
  ]
  const nobody = { ...lin(images), description: NEW_CHARACTER_DESCRIPTION, role: UNSET_ROLE }
  const characters = [normalizeCharacter({ ...nobody, appearanceVariants })]
  const chapters = ['第1集：夜渡', '第2集：新的一集', '第3集：雨夜'].map((title, at) =>
    aChapter({ id: `c${at}`, title }),
  )
  const inn = { id: 'inn', name: '客栈', chapterTitles: ['第2集：雨夜', '第1集：开篇', '第12章：沉船'] }
  const { publish, importBase, cloud, base, book } = await start(
    { characters, chapters, sceneLocations: normalizeSceneLocations([inn]) },
    { [images[0]!]: await aPicture('red'), [images[1]!]: await aPicture('blue') },
  )
  await publish()
  expect(cloud.requestsTo(`${FEISHU}/publish-jobs`)[0]?.body).toMatchObject({
    assets: [{ fileName: '林岚-1.png' }, { fileName: '林岚-嫁衣-2.png' }],
    entities: {
      characters: [{ originalDescription: '', descriptionSummary: '' }],
      sceneLocations: [{ episodes: ['第1集：夜渡', '第3集：雨夜', '第12章：沉船'] }],
    },
  })
  expect((await importBase()).warnings).toEqual([])
  base.state.rows.character = [row('c1', '林岚', { sourceId: 'lin', originalDescription: '船家的女儿' })]
  await importBase()
  expect((await book()).characters[0]?.description).toBe('船家的女儿')
})

test('a publish that goes on in the cloud is the only one, and does not fail with one answer about it', async () => {
  const { publish, cloud, base } = await start({ characters: [lin()] })
  const job = `${FEISHU}/publish-jobs/job-1`
  base.state.holdsJob = true
  const published = publish()
  await vi.waitFor(() => expect(cloud.requestsTo(({ path }) => path === job)).not.toEqual([]))
  expect(await publish()).toMatchObject({ success: false, error: '当前项目正在同步到飞书，请等待本次同步完成' })
  cloud.fault({ path: job, status: 502, body: '' })
  cloud.fault({ path: job, close: 'at-once' })
  base.state.holdsJob = false
  expect(await published).toMatchObject({ success: true, result: { status: 'succeeded' } })
})

test('a publish whose upload is refused, or would leave the machine unencrypted, commits nothing', async () => {
  const { publish, cloud, base, channels } = await start(
    { characters: [lin([`${folder}/a.png`])] },
    { [`${folder}/a.png`]: await aPicture('red') },
  )
  const latestJob = async () => {
    const answer = await channels.invoke('getFeishuPublishingStatus', { projectId: 'p1' })
    return answer.success && answer.result.latestJob
  }
  const upload = cloud.fault({ path: FEISHU_FILES, status: 403, stall: 'headers' })
  const published = publish()
  await vi.waitFor(() => expect(cloud.requestsTo(FEISHU_FILES)).not.toEqual([]))
  expect(await latestJob()).toMatchObject({ status: 'awaiting_assets' })
  upload.release()
  expect(await published).toMatchObject({ success: false, error: '上传 林岚-1.png 失败：HTTP 403' })
  expect(await latestJob()).toMatchObject({ status: 'failed', errorMessage: expect.stringContaining('没有传完素材') })
  base.state.uploadUrl = 'http://storage.invalid/a?signature=1'
  expect(await publish()).toMatchObject({ success: false, error: expect.stringContaining('必须使用 https') })
  expect(cloud.requestsTo(({ path }) => path.endsWith('/commit'))).toEqual([])
})

test('what was published comes back without doubling a record or a picture, or changing a text', async () => {
  const sceneLocations = normalizeSceneLocations([
    { id: 'inn', name: '客栈', description: '临河', visualDescription: '木楼' },
  ])
  const characters = [{ ...lin([`${folder}/a.png`]), appearanceDescription: '青衣' }]
  const { publish, importBase, book, downloads } = await start(
    { characters, sceneLocations },
    { [`${folder}/a.png`]: await aPicture('red') },
  )
  const texts = async () => {
    const { characters, sceneLocations, sceneFamilies } = await book()
    return [characters, sceneLocations, sceneFamilies.map(({ id, name }) => [id, name])]
  }
  const before = await texts()
  await publish()
  await importBase()
  expect((await importBase()).tables.character).toMatchObject({ created: 0, images: 0, skippedImages: 1 })
  expect([await texts(), downloads()]).toEqual([before, 1])
})

test('the way back from a publish costs imported records no variant, and fills no field with a summary', async () => {
  const { base, publish, importBase, book, store } = await start()
  base.state.rows.character = [row('c1', '林岚'), row('v1', '冬装', { rowRole: 'variant', parentSyncKey: 'c1' })]
  base.state.rows.scene = [row('f1', '客栈', { notes: '木楼' }), row('s1', '大堂', { parentSyncKey: 'f1' })]
  await importBase()
  await publish()
  await store.rewriteProject('p1', (stored) => {
    const sceneFamilies = stored.workspace.sceneFamilies.map((family) => ({ ...family, name: '悦来客栈' }))
    return { ...stored, workspace: { ...stored.workspace, sceneFamilies } }
  })
  const before = await book()
  await importBase()
  expect(await book()).toEqual(before)
})

test('what the author has deleted stays away with its looks, and is filled once he makes it again', async () => {
  const { base, importBase, book, store } = await start()
  base.state.rows.character = [
    row('c1', '林岚'),
    row('c2', '孟七', { originalDescription: '盐帮的打手' }),
    row('v1', '孟七-冬装', { rowRole: 'variant', parentSyncKey: 'c2' }),
  ]
  base.state.rows.scene = [row('f1', '盐场', {}), row('s1', '账房', { parentSyncKey: 'f1' })]
  base.state.rows.prop = [row('p1', '铜镜')]
  await importBase()
  const change = (update: (workspace: ProjectWorkspace) => ProjectWorkspace) =>
    store.rewriteProject('p1', (stored) => ({ ...stored, workspace: update(stored.workspace) }))
  await change((held) =>
    rememberingDeletions(held, {
      ...held,
      characters: held.characters.filter(({ name }) => name !== '孟七'),
      sceneLocations: [],
      sceneFamilies: [],
      propItems: [],
    }),
  )
  const summary = await importBase()
  expect([summary.deletedRows, isImportIncomplete(summary)]).toEqual([['孟七', '盐场', '账房', '铜镜'], false])
  expect(await book()).toMatchObject({
    characters: [{ name: '林岚' }],
    sceneFamilies: [],
    sceneLocations: [],
    propItems: [],
  })
  await change((held) => ({
    ...held,
    characters: [...held.characters, normalizeCharacter({ id: 'own', name: '孟七' })],
  }))
  await importBase()
  expect((await book()).characters.find(({ id }) => id === 'own')).toMatchObject({ description: '盐帮的打手' })
})

test('a match keeps the author’s words and pictures; a record of the import follows its row', async () => {
  const { base, importBase, book, lists, store } = await start(
    {
      characters: [lin([`${folder}/own.png`])],
      sceneLocations: normalizeSceneLocations([{ id: 'inn', name: '客栈' }]),
    },
    { [`${folder}/own.png`]: await aPicture('red') },
  )
  const images = [base.attach('a.png', await aPicture('blue')), base.attach('b.png', await aPicture('green'))]
  base.state.rows.character = [
    row('c1', '林岚', { originalDescription: '表里的简介', notes: '青衣', images }),
    row('v1', '林岚-冬装', { rowRole: 'variant', parentSyncKey: 'v1' }),
  ]
  base.state.rows.scene = [row('s1', '客栈', { originalDescription: '临河的两层木楼' })]
  base.state.rows.prop = [row('p1', '铜镜', { notes: '旧', episodes: '第1集 她说，别回头、第2集、尾声' }), 7]
  await importBase()
  const [own, first, second] = (await book()).characters[0]!.characterImages
  expect(await book()).toMatchObject({
    characters: [{ description: '作者写的简介', appearanceDescription: '青衣' }],
    sceneLocations: [{ description: '临河的两层木楼' }],
    propItems: [{ name: '铜镜', chapterTitles: ['第1集 她说，别回头', '第2集', '尾声'] }, { name: '未命名道具' }],
  })
  expect((await book()).characters[0]?.appearanceVariants.at(-1)).toMatchObject({ name: '林岚-冬装', isBase: false })

  const entity = { projectId: 'p1', entityType: 'character', entityId: 'lin' } as const
  await lists.persistWorkspaceImageEntityOperation({
    ...entity,
    operation: 'remove',
    images: [],
    removedImages: [first!],
  })
  rmSync(store.assets.assetFilePathFromRelative(second!))
  base.state.rows.character.pop()
  base.state.rows.prop[0] = row('p1', '古铜镜', { notes: '' })
  await store.rewriteProject('p1', ({ workspace, ...stored }) => {
    const { sceneLocations: held, sceneFamilies } = workspace
    const sceneLocations = withUpdatedScene(held, held[0]!.id, { name: '悦来客栈' }, sceneFamilies)
    return { ...stored, workspace: { ...workspace, sceneLocations } }
  })
  expect(await importBase()).toMatchObject({
    removedCharacterVariants: 1,
    tables: { character: { images: 1, skippedImages: 1 } },
  })
  expect(await book()).toMatchObject({
    characters: [{ characterImages: [own, second] }],
    sceneLocations: [{ id: 'inn', name: '悦来客栈' }],
    propItems: [{ name: '古铜镜', visualDescription: '旧' }, {}],
  })
})

test('halls of two houses stay apart, whichever of them the author has', async () => {
  const { base, importBase, book } = await start({
    sceneFamilies: ['林宅', '沈府'].map((name, at) => ({ id: `house-${at}`, name })),
    sceneLocations: normalizeSceneLocations([
      { id: 'hall', name: '正厅', familyId: 'house-0' },
      { id: 'gate', name: '大门', familyId: 'elsewhere' },
    ]),
  })
  const rooms = (name: string) => ['沈府', '林宅'].map((house) => row(house + name, name, { parentSyncKey: house }))
  base.state.rows.scene = [row('林宅', '林宅'), row('沈府', '沈府'), ...rooms('正厅'), ...rooms('大门')]
  for (const created of [1, 0]) {
    expect(await importBase()).toMatchObject({
      tables: { scene: { created } },
      unmatchedRows: [{ name: '大门' }, { name: '大门' }],
    })
    const halls = (await book()).sceneLocations.filter(({ name }) => name === '正厅')
    expect(halls.map(({ id, familyId }) => [id === 'hall', familyId])).toEqual([
      [false, 'house-1'],
      [true, 'house-0'],
    ])
  }
})

test('what the author has changed in an imported record stays, and the rest of it follows its row', async () => {
  const { base, importBase, book, store } = await start()
  const rows = (description: string, notes: string) => {
    const texts = { originalDescription: description, notes }
    base.state.rows.character = [
      row('c1', '林岚', texts),
      row('v1', '冬装', { ...texts, rowRole: 'variant', parentSyncKey: 'c1' }),
    ]
    base.state.rows.scene = [row('f1', '客栈', texts), row('s1', '大堂', { ...texts, parentSyncKey: 'f1' })]
    base.state.rows.prop = [row('p1', '铜镜', texts)]
  }
  const write = <T extends object>(record: T) => ({ ...record, description: '作者写的' })
  rows('一', '甲')
  await importBase()
  await store.rewriteProject('p1', ({ workspace, ...stored }) => ({
    ...stored,
    workspace: {
      ...workspace,
      characters: workspace.characters.map(write),
      sceneFamilies: workspace.sceneFamilies.map(write),
      sceneLocations: workspace.sceneLocations.map(write),
      propItems: workspace.propItems.map(write),
    },
  }))
  for (const [description, notes] of [
    ['二', '乙'],
    ['三', ''],
    ['四', '丙'],
  ] as const) {
    rows(description, notes)
    await importBase()
  }
  expect(await book()).toMatchObject({
    characters: [{ description: '作者写的', appearanceDescription: '丙' }],
    sceneFamilies: [{ description: '作者写的', sharedVisualRules: '丙' }],
    sceneLocations: [{ description: '作者写的', visualDescription: '丙' }],
    propItems: [{ description: '作者写的', visualDescription: '丙' }],
  })
  expect((await book()).characters[0]?.appearanceVariants.at(-1)?.deltaDescription).toBe('丙')
  expect((await importBase()).warnings).toEqual([])
  rows('五', '丙')
  expect((await importBase()).warnings).toEqual(['飞书里改过，但保留了你写的文字：林岚、客栈、大堂、铜镜'])
  // As in a work that has come from another machine.
  await store.writeRecords((db) => {
    db.exec('DELETE FROM feishu_imported_cells')
    return { patches: [] }
  })
  expect((await importBase()).warnings).toEqual(['飞书里改过，但保留了你写的文字：林岚、大堂、铜镜'])

  const rewriteLook = (deltaDescription: string) =>
    store.rewriteProject('p1', ({ workspace, ...stored }) => {
      const [character] = workspace.characters
      const looks = character!.appearanceVariants.map((look) => (look.isBase ? look : { ...look, deltaDescription }))
      return { ...stored, workspace: { ...workspace, characters: [{ ...character!, appearanceVariants: looks }] } }
    })
  base.state.rows.character.pop()
  await rewriteLook('作者写的')
  expect(await importBase()).toMatchObject({ removedCharacterVariants: 0 })
  await rewriteLook('丙')
  expect(await importBase()).toMatchObject({ removedCharacterVariants: 1 })
})

test('what the author does during an import stays done', async () => {
  const propItems = normalizePropItems([{ id: 'mirror', name: '铜镜' }])
  const { base, importBase, tryImport, book, lists, store, load, save } = await start({
    characters: [lin()],
    chapters: [aChapter()],
    propItems,
  })
  const [portrait, mirror] = [base.attach('a.png', await aPicture('blue')), base.attach('b.png', await aPicture('red'))]
  base.state.rows.character = [row('c1', '林岚', { images: [portrait] })]
  base.state.rows.prop = [row('p1', '铜镜', { images: [mirror] })]
  const download = base.hold(portrait)
  const importing = importBase()
  await download.asked

  expect(await tryImport()).toMatchObject({ error: '当前项目的飞书资产正在同步，请等待本次同步完成' })
  await expect(store.steps.refuseDeletion({ projectId: 'p1', chapterIds: [], deletedOnly: false })).rejects.toThrow(
    '仍有素材任务运行',
  )
  await store.writeChapter('p1', 'c1', { content: '<p>新写的</p>' })
  const upload = { projectId: 'p1', entityType: 'character', entityId: 'lin', operation: 'add' } as const
  await lists.persistWorkspaceImageEntityOperation({ ...upload, images: [`${folder}/upload.png`], removedImages: [] })
  const page = await load()
  page.workspaces.p1!.propItems = []
  await save({ ...page, __explicitCloudDeletes: [{ projectId: 'p1', entityType: 'prop_item', entityId: 'mirror' }] })
  download.release()
  await importing

  expect(await book()).toMatchObject({
    chapters: [{ content: '<p>新写的</p>' }],
    characters: [{ characterImages: [`${folder}/upload.png`, expect.stringContaining('/feishu-')] }],
    propItems: [],
  })
})

test('a card that an extraction makes during an import is not made a second time', async () => {
  const { base, importBase, book, store } = await start()
  const portrait = base.attach('a.png', await aPicture('blue'))
  base.state.rows.character = [
    row('c1', '林岚', { images: [portrait], originalDescription: '船家的女儿' }),
    row('v1', '冬装', { rowRole: 'variant', parentSyncKey: 'c1' }),
  ]
  base.state.rows.scene = [row('f1', '客栈'), row('s1', '大堂', { parentSyncKey: 'f1' })]
  const download = base.hold(portrait)
  const importing = importBase()
  await download.asked
  await store.rewriteProject('p1', ({ workspace, ...stored }) => ({
    ...stored,
    workspace: {
      ...workspace,
      characters: [aCharacter({ id: 'lin', name: '林岚', description: '' })],
      sceneLocations: normalizeSceneLocations([{ id: 'hall', name: '大堂' }]),
    },
  }))
  download.release()
  expect((await importing).tables.character).toMatchObject({ created: 1, updated: 1 })
  const { characters, sceneLocations } = await book()
  expect(sceneLocations.map(({ id }) => id)).toEqual(['hall'])
  expect(characters).toMatchObject([
    { id: 'lin', description: '船家的女儿', characterImages: [expect.stringContaining('/feishu-')] },
  ])
  expect(characters[0]?.appearanceVariants.at(-1)?.name).toBe('冬装')
})

test('a file that fails costs only itself', async () => {
  const { base, importBase, book, downloads } = await start()
  const picture = await aPicture('red')
  const images = [
    base.attach('a.png', picture),
    base.attach('b.png', Buffer.concat([picture], 21 * 2 ** 20)),
    base.attach('c.png', Buffer.from('<html>')),
    base.attach('d.png', picture),
  ]
  base.fail(images[0]!)
  base.state.rows.character = [
    row('c1', '林岚', { images, voiceAttachments: [base.attach('词.txt', picture, 'text/plain')] }),
  ]
  expect((await importBase()).warnings).toEqual([
    '林岚 图片同步失败：图片下载失败：HTTP 500',
    '林岚 图片同步失败：图片超过 20 MB 限制',
    '林岚 图片同步失败：附件不是图片：image/png',
    '林岚 有 1 个非音频附件，已忽略',
    '林岚 配音列中没有受支持的音频文件',
  ])
  expect([(await book()).characters[0]?.characterImages.length, downloads()]).toEqual([1, 10])
})

test('only a Base that was read whole removes anything, and only empty shells of earlier imports', async () => {
  const tags = ['飞书·00000000']
  const shells = [
    { id: 'shell', name: '空壳', tags },
    { id: 'told', name: '有字', tags, description: '一句话' },
    { id: 'own', name: '作者记下的' },
  ]
  const characters = [
    {},
    { tags: [] },
    { identityAnchors: { face: '左眉有疤' } },
    { defaultVoiceProfile: { description: '沙哑' } },
  ].map((fields, index) => normalizeCharacter({ id: `extra-${index}`, name: `路人${index}`, tags, ...fields }))
  const { base, cloud, importBase, tryImport, book } = await start({
    propItems: normalizePropItems(shells),
    characters,
  })
  const before = await book()
  cloud.fault({
    path: `${FEISHU}/asset-sync/run`,
    status: 400,
    body: { error: { message: '没有权限' }, message: '别的' },
  })
  expect(await tryImport()).toMatchObject({ success: false, error: '没有权限' })
  await importBase()
  expect((await book()).propItems).toEqual(before.propItems)
  base.state.rows.prop = [row('p1', '铜镜')]
  base.state.rows.character = [row('c1', '林岚')]
  expect(await importBase()).toMatchObject({ removedProps: 1, removedCharacters: 1 })
  expect((await book()).propItems.map(({ name }) => name)).toEqual(['铜镜', '有字', '作者记下的'])
})

test('an import that is cut off changes nothing, and the next fetches only the rest', async () => {
  const { base, tryImport, importBase, book, downloads, quit } = await start()
  const images = [base.attach('a.png', await aPicture('red')), base.attach('b.png', await aPicture('blue'))]
  base.state.rows.scene = [row('s1', '客栈', { images })]
  const download = base.hold(images[1]!)
  const importing = tryImport()
  await download.asked
  quit()
  expect([(await importing).success, (await book()).sceneLocations]).toEqual([false, []])
  download.release()
  expect((await importBase()).tables.scene).toMatchObject({ created: 1, images: 1, skippedImages: 1 })
  expect([downloads(), (await book()).sceneFamilies.map(({ name }) => name)]).toEqual([3, ['客栈族组']])
})
