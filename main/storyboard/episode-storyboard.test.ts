import { openSeededWorkspace } from '@main/workspace/testing'
import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it, vi } from 'vitest'
import { type EpisodeStoryboardPorts, makeEpisodeStoryboard } from './episode-storyboard'

const STORYBOARD = '## 视频编号 01｜上船\n\n林晚踏上跳板。\n\n## 视频编号 02｜灯\n\n对岸亮起一盏灯。'
const REQUEST = {
  ...{ taskId: 't1', projectId: 'p1', chapterId: 'c2', model: 'm' },
  skill: { id: 'director-storyboard-short-drama', name: '分镜', version: '1.16.0', scope: 'cloud' },
  options: { duration: 15, segments: 2, source: 'novel', performance: 'native', aspect: '9:16' },
} as const

it('keeps text of a broken run until a whole storyboard takes its place, and tells the open pages', async () => {
  const storyboardCreative = normalizeStoryboardCreativeConfig({ projectTone: '冷，少说话' })
  const chapters = [
    aChapter({ id: 'c1', content: '<p>雨停了。</p>' }),
    aChapter({ id: 'c2', title: '第2集', content: '<p>林晚上船。</p>' }),
  ]
  const workspace = await openSeededWorkspace(
    aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama', storyboardCreative })] }),
  )
  const { store, channels } = workspace
  const run = vi.fn()
  const ports = {
    workspace: store,
    ai: { runStreamingAgentTask: run, recordRun: (meta: object) => ({ id: 'run-1', ...meta }) },
    knowledge: { retrieveKnowledgeContext: () => ({ usedKnowledge: [] }) },
  } as unknown as EpisodeStoryboardPorts
  const onProgress = vi.fn()
  const make = () => makeEpisodeStoryboard(ports, REQUEST, { signal: new AbortController().signal, onProgress })
  const documents = async () => (await store.readProject('p1'))?.workspace.chapterParallelDocuments ?? []

  run.mockImplementationOnce(async (_request, _knowledge, _signal, { onTextDelta }) => {
    onTextDelta(STORYBOARD.slice(0, 40))
    throw new Error('连接中断')
  })
  await expect(make()).rejects.toThrow('连接中断；已收到的 40 字已保存到“拆分稿 · 分镜 · 未完成”')
  expect(await documents()).toMatchObject([{ chapterId: 'c2', title: '拆分稿 · 分镜 · 未完成' }])

  run.mockImplementationOnce(async (_request, _knowledge, _signal, { onTextDelta }) => {
    for (const character of STORYBOARD) onTextDelta(character)
    await store.writeChapter('p1', 'c2', { content: '<p>林晚没有上船。</p>' })
    return { text: STORYBOARD, result: { content: STORYBOARD }, meta: { model: 'm' } }
  })
  const made = await make()
  expect(made).toMatchObject({ content: STORYBOARD, isOutdated: true })
  const stored = await documents()
  expect(stored).toMatchObject([{ id: made.documentId, title: '拆分稿 · 分镜', aiRunId: 'run-1', modelKey: 'm' }])
  expect(stored[0]?.content).toContain('<h2>视频编号 01｜上船</h2>')
  expect(onProgress.mock.lastCall).toEqual([1])
  expect(run.mock.lastCall?.[0]).toMatchObject({
    task: SCRIPT_SPLIT_TASK,
    context: {
      chapterContentSnapshot: '林晚上船。',
      scriptSplitStoryboardContinuity: { chapterId: 'c1' },
      scriptSplitStoryboardCreative: { projectTone: '冷，少说话' },
    },
  })
  const changes = channels.events('onWorkspacePatch').flatMap((patch) => patch.changes)
  const ofDocuments = changes.filter(({ entityType }) => entityType === 'chapter_parallel_document')
  expect(ofDocuments.map(({ op }) => op)).toEqual(['upsert', 'upsert', 'delete'])

  run.mockImplementationOnce(async () => {
    await store.writeRecords((db) => {
      db.prepare('UPDATE chapter_parallel_documents SET content = ?').run('<p>作者改过</p>')
      return { patches: [] }
    })
    return { text: `<SOURCE>\n${STORYBOARD}`, result: { content: STORYBOARD }, meta: { model: 'm' } }
  })
  expect(await make()).toMatchObject({ content: STORYBOARD, documentId: made.documentId })
  const texts = Object.fromEntries((await documents()).map(({ title, content }) => [title, content]))
  expect(texts).toEqual({ '拆分稿 · 分镜': stored[0]?.content, '拆分稿 · 分镜（冲突副本）': '<p>作者改过</p>' })

  const refusal = '抱歉，我只能写到这里。'
  run.mockResolvedValueOnce({ text: refusal, result: { content: refusal }, meta: { model: 'm' } })
  await expect(make()).rejects.toThrow('AI 的回答里没有分镜，原来的拆分稿保持不变；')
  expect((await documents()).find(({ id }) => id === made.documentId)?.content).toBe(stored[0]?.content)
})
