import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { openSeededWorkspace } from '@main/workspace/testing'
import { normalizeSettings } from '@shared/ai/settings'
import type { AgentRunParams, AgentRunResult } from '@shared/ai/tools'
import type { WritingRuntime } from '@shared/cloud/types'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { aChapter, aCharacter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import type { ManagedCodexTask } from '../types'
import { loadScriptSplitCodexImageAttachments } from './attachments'
import { createScriptSplitWithImages } from './run'

const PNG = Buffer.from('89504e470d0a1a0a', 'hex')
const FOLDER = 'assets/projects/p1'
const BLOCKING_MAP = '站位图-前厅-0123456789abcdef.png'

async function openEpisode() {
  const character = (id: string, name: string, files: string[]) =>
    aCharacter({ id, name, characterImages: files.map((file) => `${FOLDER}/characters/${id}/${file}`) })
  const temporary = (id: string, path: string, name = id) => ({ id, name, path: `${FOLDER}/${path}`, createdAt: '' })
  const overrides = {
    excludedCharacterIds: ['zhou'],
    temporaryImages: [
      temporary('own', 'episodes/c1/own.png'),
      temporary('map', `misc/${BLOCKING_MAP}`, BLOCKING_MAP),
      temporary('foreign', 'episodes/c2/foreign.png'),
      temporary('misc', 'misc/picture.png', 'picture.png'),
    ],
  }
  const payload = aPayload({
    characters: [
      character('lin', '林晚', ['1.png', 'gone.png', '3.png']),
      character('zhou', '周叔', ['1.png']),
      character('chen', '陈默', ['linked.png', 'text.png']),
      { ...character('su', '苏青', ['1.png']), tags: [{ label: '别名：青姐' }] },
    ],
    outlineItems: [anOutlineItem({ id: 'i1', summary: '青姐在门外等着。' })],
    chapters: [
      aChapter({
        outlineItemId: 'i1',
        content: '<p>林晚、周叔和陈默走进前厅。</p>',
        assetAssociationOverrides: normalizeChapterAssetAssociationOverrides(overrides),
      }),
    ],
  })
  const { store, dataDirectory } = await openSeededWorkspace(payload)
  const place = (path: string) => {
    const file = join(dataDirectory, FOLDER, path)
    mkdirSync(dirname(file), { recursive: true })
    return file
  }
  const pictures = ['characters/lin/1.png', 'characters/lin/3.png', 'characters/su/1.png', 'episodes/c1/own.png']
  for (const path of [...pictures, `misc/${BLOCKING_MAP}`]) writeFileSync(place(path), PNG)
  writeFileSync(place('characters/chen/text.png'), 'no picture')
  symlinkSync(place('characters/lin/1.png'), place('characters/chen/linked.png'))

  const warnings: string[] = []
  const load = (assetKeys: unknown, assetImageIndexes: unknown = {}) =>
    loadScriptSplitCodexImageAttachments(
      store,
      { projectId: 'p1', chapterId: 'c1', assetKeys, assetImageIndexes },
      (warning) => warnings.push(warning),
    )
  return { store, load, warnings }
}

test('the chosen pictures are loaded in their order; what is gone is skipped with a warning', async () => {
  const { load, warnings } = await openEpisode()
  const keys = ['character:lin', 'temporary:map', ' character:lin ', 'temporary:own']
  const attachments = await load(keys, { 'character:lin': [0, '2', 1, 7, 'x'], 'temporary:own': [] })
  expect(attachments.map(({ name }) => name)).toEqual(['林晚（第 1 张）', '林晚（第 3 张）', BLOCKING_MAP])
  expect(attachments[0]!.image).toEqual({ bytes: PNG, mimeType: 'image/png' })
  expect(warnings).toEqual([
    '跳过已失效的图片选择 character:lin：图片索引无效',
    '跳过已失效的图片选择 temporary:own：图片索引无效',
    '跳过已失效的图片选择 character:lin（第 2 张）：图片文件不存在',
    '跳过已失效的图片选择 character:lin（第 8 张）：所选图片索引不存在',
  ])
  // She is in the episode by its outline alone, which calls her by an alias.
  expect((await load(['character:lin', 'character:su'])).map(({ name }) => name)).toEqual(['林晚', '苏青'])
})

test.each([
  ['character:zhou', '所选正式资产不属于当前分集关联集合：character:zhou'],
  ['character:nobody', '所选本集资产已不存在或不属于当前项目：character:nobody'],
  ['character:chen', '所选本集资产封面不是普通文件：陈默'],
  ['temporary:foreign', '所选临时素材不是当前分集的受管图片：foreign'],
  ['temporary:misc', '所选临时素材不是当前分集的受管图片：picture.png'],
  ['voice:lin', '拆剧本资产选择无效'],
])('%s does not go with the episode', async (key, message) => {
  const { load } = await openEpisode()
  await expect(load([key])).rejects.toThrow(message)
})

test('a text is no picture, and damaged exclusions are not taken for none', async () => {
  const { load, store } = await openEpisode()
  await expect(load(['character:chen'], { 'character:chen': 1 })).rejects.toThrow('格式不受支持：陈默')
  const db = await store.ensureWorkspaceDb()
  db.prepare('UPDATE chapter_asset_associations SET overrides_json = ?').run('{"excludedCharacterIds":"zhou"}')
  await expect(load(['character:zhou'])).rejects.toThrow('overrides_json 损坏')
})

const RUNTIME: WritingRuntime = {
  modelKey: 'line::gpt',
  protocol: 'responses',
  supportsTools: true,
  supportsStreaming: true,
  supportsImageInput: true,
  isDefault: true,
}

test('a Responses line gets the pictures through the agent, a chat line as parts, a blind one none', async () => {
  const { store } = await openEpisode()
  const tasks: ManagedCodexTask[] = []
  const calls: AgentRunParams[] = []
  const { runSplitWithImages } = createScriptSplitWithImages({
    workspace: store,
    runManagedCodexTask: async (task) => {
      tasks.push(task)
      return { finalText: '经由代理', usage: { totalTokens: 9 } }
    },
    model: {
      runAgent: async (params) => {
        calls.push(params)
        return { finalText: '直接调用' } as AgentRunResult
      },
    },
  })
  const onUsage = vi.fn()
  const choice = { projectId: 'p1', chapterId: 'c1', assetKeys: ['character:lin'], assetImageIndexes: {} }
  const run = (changes: Partial<WritingRuntime>) => {
    const settings = { ...normalizeSettings({ model: 'line::gpt' }, ''), writingRuntime: { ...RUNTIME, ...changes } }
    const prompts = { systemPrompt: '你是导演', userPrompt: '拆第一集' }
    const params = {
      settings,
      ...prompts,
      tools: [],
      ctx: { projectId: 'p1' },
      handlers: { onTextDelta() {} },
      onUsage,
    }
    return runSplitWithImages(params, choice)
  }

  expect(await run({})).toMatchObject({ finalText: '经由代理', streamCompleted: true })
  expect(onUsage).toHaveBeenCalledWith({ totalTokens: 9 })
  expect(tasks[0]).toMatchObject({ modelKey: 'line::gpt', images: [{ bytes: PNG }] })
  expect(tasks[0]!.userPrompt).toMatch(/^拆第一集\n\n## 本集资产图片附件\n[\s\S]+\n1\. 角色：林晚$/)

  expect(await run({ protocol: 'chat-completions' })).toMatchObject({ finalText: '直接调用' })
  expect(calls[0]!.userContent).toEqual([
    { type: 'text', text: tasks[0]!.userPrompt },
    { type: 'image', image: PNG, mediaType: 'image/png' },
  ])
  expect(await run({ protocol: 'chat-completions', supportsImageInput: false })).toBeUndefined()
  await run({ supportsImageInput: false })
  expect(tasks[1]).toMatchObject({ images: [], userPrompt: expect.stringContaining('本次未提交图片') })
})
