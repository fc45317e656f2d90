import { startStore } from '@renderer/testing/store-fixture'
import { changeEpisode } from '@shared/fusion/board'
import { placeAdaptationCard } from '@shared/fusion/placement'
import { aCard, aDraft, aScript } from '@shared/fusion/testing'
import { fusionWords } from '@shared/fusion/words'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { GenerationRequest } from './generation/request'
import { noteAnew } from './generation/wanted'
import { useFusionActions } from './use-fusion-actions'
import { useFusionBoard } from './use-fusion-board'

vi.mock('@renderer/design/confirm', () => ({ useConfirm: () => async () => true }))

async function openBoard() {
  const script = { screenplay: '△ 林晚踏上跳板。' }
  const answers = [
    { success: false, error: '余额不足' } as const,
    { success: true, result: { script }, meta: normalizeAiRun({ id: 'run' }) } as const,
  ]
  const { store } = await startStore(undefined, { generateAi: async () => answers.shift()! })
  store.createFusionProject({
    ...{ projectKind: 'short-drama', targetEpisodeCount: 20, targetPlatform: '', dramaMode: 'domestic' },
  })
  const studio = useFusionBoard()
  const opened: GenerationRequest[] = []
  const told: string[] = []
  const tell = (text: string) => told.push(text)
  const messages = { success: tell, info: tell, warning: tell, error: tell }
  const dialogs = { ask: (request: GenerationRequest) => opened.push(request), closePreview() {} }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const actions = scope.run(() => useFusionActions(ref(fusionWords('short-drama')), messages, dialogs))!
  return { store, studio, opened, told, actions }
}

test('a rewriting that has failed is asked for again in the same words, one that is done anew', async () => {
  const { studio, opened, told, actions } = await openBoard()
  const episode = { draft: aDraft(), scriptDraft: aScript() }
  studio.updateState((board) => changeEpisode(board, 1, (held) => ({ ...held, ...episode })))
  const range = { start: 1, end: 1, isRewrite: false }
  for (const known of ['', '让反转提前到中段', '']) {
    actions.requestEpisodeScriptGeneration(1)
    expect(opened.at(-1)?.instruction).toBe(known)
    const earlier = told.length
    opened.at(-1)?.submit({ ...range, instruction: '让反转提前到中段' })
    await expect.poll(() => told.length).toBeGreaterThan(earlier)
  }
})

test('what a stopped rewriting has left is named before it is gone on with', async () => {
  const { store, studio, opened, actions } = await openBoard()
  for (const number of [1, 2, 3])
    studio.updateState((board) => changeEpisode(board, number, (held) => ({ ...held, draft: aDraft() })))
  noteAnew(store.selectedProjectId, 'outline', studio.board!.episodes.slice(1, 3))
  actions.openBatchRequirement()
  const [request] = opened
  expect(request?.range).toMatchObject({ start: 2 })
  expect(request?.material?.({ start: 2, end: 20 })).toContain('第2集至第3集上次没有重写完，这次接着重写。')
})

test('whoever writes scripts anew reads which they are in the project, if that numbers them otherwise', async () => {
  const { store, studio, opened, actions } = await openBoard()
  const write = (number: number, title: string) => {
    const outlineItemId = store.createOutlineItem({ title, summary: '过江。' })
    const slot = { draft: aDraft({ title }), outlineItemId, appliedAt: 'then', scriptDraft: aScript() }
    studio.updateState((board) => changeEpisode(board, number, (held) => ({ ...held, ...slot })))
  }
  write(1, '第1集：当票')
  write(2, '第3集：直播')
  actions.openScriptBatch()
  const asked = (end: number) => opened[0]?.rewriteQuestion?.({ start: 1, end })?.content
  expect(asked(1)).toMatch(/^第1集已有正文。/)
  expect(asked(2)).toMatch(/^第1集至第2集（大纲里的第1集、第3集）已有正文。/)
  // What is still to be written in gets the number behind these.
  studio.updateState((board) =>
    changeEpisode(board, 3, (held) => ({ ...held, draft: aDraft(), scriptDraft: aScript() })),
  )
  expect(asked(3)).toMatch(/^第1集至第3集（大纲里的第1集、第3集至第4集）已有正文。/)
})

test('whoever orders outlines around an episode of his own reads what becomes of its card', async () => {
  const { store, studio, opened, actions } = await openBoard()
  studio.updateState((board) => placeAdaptationCard(board, aCard('当票', 1, 1)))
  store.updateChapterContent('<p>她自己写的一集</p>', store.createChapter())
  studio.takeOver()
  actions.openBatchRequirement()
  expect(opened[0]?.material?.({ start: 1, end: 20 })).toBe(
    '只生成第2集至第20集的集纲，其余不动。第1集已有正文，集纲不换；没写进正文的剧情块请拖到后面，或在那一集点“重新生成”。' +
      '这里还没有放上剧情块，会按创作要求和作品里已有的资料来写。',
  )
  actions.openSingleEpisode(1)
  expect(opened[1]?.material?.({ start: 1, end: 1 })).toContain('第1集已有正文，新集纲照正文写')
  // Steps back may offer a former script with an outline that the order renews.
  const former = { dirty: true, scriptDraft: aScript({ generatedAt: '' }) }
  studio.updateState((board) => changeEpisode(board, 1, (held) => ({ ...held, ...former })))
  expect(opened[0]?.material?.({ start: 1, end: 20 })).toMatch(/^第1集已有正文，新集纲照正文写/)
})

test('whoever orders scripts reads which outlines come first, and which texts of his own count as none', async () => {
  const { store, studio, opened, actions } = await openBoard()
  studio.updateState((board) =>
    changeEpisode(board, 1, (held) => ({ ...held, draft: aDraft({ title: '第1集：当票' }) })),
  )
  const own = store.createChapter()
  store.updateChapterContent('<p>她自己写的一集</p>', own)
  const told = () => {
    studio.takeOver()
    actions.openScriptBatch()
    return opened.at(-1)?.material?.({ start: 1, end: 5 })
  }
  expect(told()).toContain('“第1集：新分集”算你另写的')
  store.updateChapter(own, { title: '第1集：当票' })
  expect(told()).toBe('第2集至第5集会先生成集纲。')
  store.createOutlineItem({ title: '第1集：夜宴', summary: '仇人都在席上。' })
  expect(told()).toContain('“第1集：夜宴”算你另写的')
  studio.updateState((board) =>
    changeEpisode(board, 3, (held) => ({ ...held, draft: aDraft(), outlineItemId: 'gone' })),
  )
  expect(told()).toContain('第3集在大纲中已删除，不会写。')
  // Its chapter was deleted, so it is to be written, and nobody has ordered another one before.
  const lost = { draft: aDraft(), scriptDraft: aScript({ status: 'confirmed' }) }
  studio.updateState((board) => changeEpisode(board, 4, (held) => ({ ...held, ...lost })))
  expect(told()).not.toContain('上次没有重写完')
})
