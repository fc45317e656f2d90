import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { buildReferenceAssetLibraries } from '@shared/knowledge/asset-library'
import { buildKnowledgeCenterState } from '@shared/knowledge/center'
import { parseEpisodeOutlineDocument } from '@shared/reference-library/episode-outline'
import { waitFor } from '@tests/waits'
import { expect, test } from 'vitest'
import { isAssetBusy } from '../asset-marks'
import type { RunMessages } from '../deconstruction/messages'
import { activeReferenceOperationId, referenceOperations, stopReferenceOperation } from '../operations'
import {
  continueTenEpisodeBlocks,
  importEpisodeOutline,
  lacksTenEpisodeBlocks,
  reparseEpisodeOutlineAsset,
} from './import-outline'

const outlineOf = (numbers: number[]) => numbers.map((number) => `第${number}集\n她走了${number}里。`).join('\n')
const upTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1)
const meta = normalizeAiRun({ id: 'run' })

async function open(answerAi: (label: string) => string) {
  const file = { text: outlineOf(upTo(25)), parsed: outlineOf(upTo(25)) }
  const asked: unknown[] = []
  const library = libraryOf(1, 1)
  const { store, host } = await startStore(library, {
    async importReferenceEpisodeOutline() {
      const referenceWork = {
        id: 'w',
        title: '归来',
        source: '',
        notes: '',
        fileName: '归来.txt',
        metadata: { episodeOutlineImport: true },
      }
      const episodes = parseEpisodeOutlineDocument(file.parsed)
      const importedAt = '2026-01-01T00:00:00.000Z'
      return { success: true, result: { referenceWork, episodes, fileName: '归来.txt', characterCount: 0, importedAt } }
    },
    readReferenceNovelText: async () => ({ success: true, content: file.text }),
    generateAi: async ({ context }) => {
      asked.push(context.projectId)
      store.selectProject('p2')
      const nodeText = answerAi(String(context.nodeLabel))
      return nodeText ? { success: true, result: { nodeText }, meta } : { success: false, error: '余额不足' }
    },
  } satisfies Partial<PlatformApi>)
  const toasts: string[] = []
  const show = (text: string) => {
    toasts.push(text)
    return { destroy() {} }
  }
  const messages: RunMessages = { info: show, success: show, error: show, loading: show }
  const questions: string[] = []
  const confirm = async ({ content }: { content: string }) => questions.push(content) > 1
  const settled = () => waitFor(() => expect(isAssetBusy('outline')).toBe(false))
  const asset = () =>
    buildReferenceAssetLibraries(
      store.referenceWorks,
      buildKnowledgeCenterState(store.knowledgeDocuments).documents,
    )[0]!
  const blocks = () =>
    store.knowledgeDocuments
      .filter(({ metadata }) => metadata.plotGranularity === 'ten')
      .map(({ title, content }) => `${title.split('｜').at(-1)} ${content}`)
  return { store, host, file, asked, toasts, messages, confirm, questions, settled, asset, blocks }
}

test('a failed block leaves the episodes, and the next run replaces what an earlier one wrote', async () => {
  let run = 1
  const failing = new Set(['1 第011-020集'])
  const opened = await open((label) => (failing.has(`${run} ${label}`) ? '' : `梗概${run}`))
  const { store, file, asked, toasts, messages, confirm, questions, settled, asset, blocks } = opened
  file.parsed = outlineOf([1, 2])
  await importEpisodeOutline(messages)
  await settled()
  expect(toasts).toEqual([
    '已无损导入《归来》25 集，并自动纠正旧进程的解析结果，十集情节块正在后台生成。',
    '《归来》逐集情节已保留，但后台十集块生成失败：余额不足',
  ])
  expect(asked).toEqual(['p1', 'p1'])
  expect(store.knowledgeDocuments).toHaveLength(26)
  expect(new Set(store.knowledgeDocuments.map(({ projectId }) => projectId))).toEqual(new Set(['p1']))
  expect([...referenceOperations.value.values()].at(-1)).toMatchObject({
    status: 'error',
    phaseKey: 'plot-analysis',
    percent: 50,
  })

  expect(lacksTenEpisodeBlocks(asset())).toBe(true)
  failing.clear()
  asked.length = 0
  await continueTenEpisodeBlocks(asset(), messages)
  expect([asked.length, blocks().length, lacksTenEpisodeBlocks(asset())]).toEqual([2, 3, false])

  run = 2
  asked.length = 0
  await reparseEpisodeOutlineAsset(asset(), messages, confirm)
  expect([asked, questions]).toEqual([[], [expect.stringContaining('再次计费（3 次 AI 调用）')]])
  await reparseEpisodeOutlineAsset(asset(), messages, confirm)
  expect(blocks()).toEqual(['第001-010集 梗概2', '第011-020集 梗概2', '第021-025集 梗概2'])

  run = 3
  file.text = outlineOf(upTo(12))
  failing.add('3 第011-012集')
  await reparseEpisodeOutlineAsset(asset(), messages, confirm)
  expect(blocks()).toHaveLength(3)
  failing.clear()
  await reparseEpisodeOutlineAsset(asset(), messages, confirm)
  expect(blocks()).toEqual(['第001-010集 梗概3', '第011-012集 梗概3'])
  expect(store.knowledgeDocuments).toHaveLength(14)
  expect(store.referenceWorks).toMatchObject([
    {
      notes: '已无损导入 12 集情节块，并生成 2 个十集情节块。',
      metadata: { chapterCount: 12, tenEpisodeBlockCount: 2 },
    },
  ])
})

test('the blocks of an import can be stopped, and go on later without the ones that are there', async () => {
  const opened = await open((label) => {
    if (label === '第001-010集') stopReferenceOperation(activeReferenceOperationId.value)
    return '梗概'
  })
  const { asked, toasts, messages, settled, asset, blocks } = opened
  await importEpisodeOutline(messages)
  await settled()
  expect([asked.length, toasts.at(-1)]).toEqual([1, expect.stringContaining('已停止生成')])
  expect(lacksTenEpisodeBlocks(asset())).toBe(true)
  await continueTenEpisodeBlocks(asset(), messages)
  expect([asked.length, blocks().length]).toEqual([3, 3])
})

test('an import that cannot be saved is no success, and costs no request', async () => {
  const { host, asked, toasts, messages } = await open(() => '梗概')
  host.api.saveWorkspace.mockResolvedValue({ success: false, error: '磁盘已满' })
  await importEpisodeOutline(messages)
  expect(toasts).toEqual([expect.stringContaining('磁盘已满')])
  expect(asked).toEqual([])
})
