// A script has changed, and its storyboard follows: what was paid for and is still true stays, and nothing old is ordered.
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import type { AiTaskPayload } from '@shared/ai/types'
import { parseStoryboardVideos, wholePromptOf } from '@shared/canvas/storyboard-videos'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { isOfScript } from '@shared/storyboard/present-names'
import { findRenewal, isRemoval, isScriptChange, reportOnScript } from '@shared/storyboard/script-changes'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import type { PagePatch } from '@shared/workspace/patch'
import { aCheckedStoryboard, aSegment } from '@tests/harness/storyboard'
import { waitFor } from '@tests/waits'
import { beforeEach, expect, test } from 'vitest'
import { runScriptSplitBatch } from '../batch'
import { reportHeading } from '../report/report-texts'
import { removeSegment } from '../write-repaired'
import { runScriptSplit } from './run'

const MODEL = 'gpt-5.4'
const SKILL = { id: 'director-storyboard-short-drama', name: '分镜', version: '1.16.0', scope: 'cloud' } as const
const MESSAGE = { info() {}, success() {}, warning() {}, error() {} } as never
const SPEECHES = ['谁在里面？', '站住！', '开灯！', '把箱子给我！', '船要开了。']
const PAGE = '你先把话说清楚。'.repeat(11)

const scriptOf = (spoken: readonly string[]) =>
  spoken.map((text, at) => `1-${at + 1} 仓库${at} 夜 内\n林晚：${text}`).join('\n')
const said = (text: string, speeches: readonly string[]) =>
  speeches.reduce((all, speech, at) => all.replace(`推开第${at + 1}扇铁门`, `$&，说：“${speech}”`), text)
const planOf = (speeches: readonly string[], mark = '') =>
  [
    ['视频编号', '场景', '发生了什么'],
    ['---', '---', '---'],
    ...speeches.map((_, at) => [`0${at + 1}`, '仓库', `有人${mark}`]),
  ]
    .map((cells) => `| ${cells.join(' | ')} |`)
    .join('\n')
const storyboardOf = (speeches: readonly string[], mark = '') =>
  said(
    [
      '# 自动分镜',
      '## 分镜大纲',
      planOf(speeches, mark),
      ...speeches.map((_, at) => aSegment(at + 1, mark)),
      '## 自检',
      '- 已核对',
    ].join('\n'),
    speeches,
  )

beforeEach(() => localStorage.clear())

/** A drama with a storyboard of its first episode, a script that has changed since, and a model with these answers. */
async function startDrama(before: readonly string[], now: readonly string[], ...replies: string[]) {
  const library = libraryOf(2)
  const requests: ScriptSplitTaskContext[] = []
  const { store, bridge } = await startStore(
    { ...library, projects: [{ ...library.projects[0]!, projectKind: 'short-drama' }] },
    {
      async startAiAgentStream(payload) {
        const streamId = `s${requests.push((payload as AiTaskPayload & { context: ScriptSplitTaskContext }).context)}`
        const meta = normalizeAiRun({ id: `run-${streamId}`, model: MODEL })
        bridge.emit('onAiStreamEvent', { streamId, type: 'done', content: replies.shift() ?? '', meta } as never)
        return { success: true, result: { streamId } }
      },
      stopAiStream: async () => ({ success: true, result: { settled: true, alreadySettled: false } }),
    },
  )
  // The project has had another style then, and the skill has been updated since.
  const order = { modelKey: MODEL, skillVersion: '1.15.0', visualStyle: '女频3D（风格化3D动画）' }
  const place = { chapterId: 'p1-c1', ...order, ...sourceFieldsOf(scriptOf(before)) }
  const made = aCheckedStoryboard(scriptOf(before), before.length, place)
  const locks =
    '<h2>视觉与连续性锁定</h2><table><tbody><tr><th>对象</th><th>固定状态</th></tr><tr><td>全片</td><td>白天</td></tr></tbody></table>'
  const rows = before.map((speech, at) => `<tr><td>0${at + 1}</td><td>仓库</td><td>${speech}</td></tr>`)
  const plan = `<h2>分镜大纲</h2><table><tbody><tr><th>视频编号</th><th>场景</th><th>发生了什么</th></tr>${rows.join('')}</tbody></table>`
  const content = said(made.content, before)
    .replace('</h1>', `</h1>${locks}${plan}`)
    .replace(
      /(?=<\/ul>$)/,
      '<li><p>[x] 尾帧：视频02镜01；状态：站住！</p></li><li><p>[x] 尾帧：视频03镜01；状态：开灯！</p></li>',
    )
  const storyboardOptions = { ...made.storyboardOptions!, segmentCount: 'unlimited' as const }
  store.upsertChapterParallelDocument('p1', { ...made, content, storyboardOptions })
  store.updateChapter('p1-c1', { content: scriptOf(now) })
  const textOf = () => getScriptSplitTextFromEditorContent(store.chapterParallelDocuments[0]!.content)
  const videos = () => parseStoryboardVideos(textOf()).videos
  const chapters = store.chapters.slice(0, 1)
  const batch = { chapters, skill: SKILL, modelKey: MODEL, storyboardOptions, skipsMade: true }
  return { store, bridge, requests, storyboardOptions, batch, textOf, videos }
}

test('a segment that follows the new script is not filmed with what was fixed for the old one', async () => {
  const now = SPEECHES.with(1, '别走！')
  const drama = await startDrama(SPEECHES, now, said(aSegment(2), ['', '别走！']))
  const softCheckDocument = drama.store.chapterParallelDocuments[0]!
  await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, { softCheckDocument, repairSegmentVideo: 2 })
  await waitFor(() => expect(drama.videos()[1]?.prompt).toContain('别走'))
  expect(drama.videos().map((video) => wholePromptOf(video).includes('白天'))).toEqual([true, false, true, true, true])
  // Nor do plan and self-check tell the old one.
  expect(drama.textOf()).toContain('| 02 | 仓库 | 第2扇门 |\n| 03 | 仓库 | 开灯！ |')
  expect(drama.textOf()).not.toContain('站住！')
  expect(drama.textOf()).toContain('状态：开灯！')
})

test.each([
  ['most segments have changed', SPEECHES.map((text, at) => (at === 2 ? text : `真的，${text}`)), [3]],
  ['a page was written into one segment', SPEECHES.with(1, PAGE), [1, 3, 4, 5]],
])('where %s a batch orders one new split, and whatever stands stays', async (_, now, standing) => {
  const drama = await startDrama(SPEECHES, now, storyboardOf(now, '，新写'))
  const { store, batch, requests } = drama
  const [before] = [drama.videos()]
  const choices = { ...batch, storyboardAutoSoftCheckEnabled: false }
  expect(await runScriptSplitBatch(store, MESSAGE, choices)).toMatchObject({ success: 1 })
  expect(requests.map(({ scriptSplitSegmentRepairTarget }) => scriptSplitSegmentRepairTarget)).toEqual([undefined])
  expect(drama.videos().flatMap(({ prompt }, at) => (prompt === before?.[at]?.prompt ? at + 1 : []))).toEqual(standing)
  // Of what has given way, the plan tells nothing.
  const planned = [...drama.textOf().matchAll(/^\| 0(\d) \| 仓库 \| 有人，新写 \|$/gm)].map(([, video]) =>
    Number(video),
  )
  expect(planned).toEqual([1, 2, 3, 4, 5].filter((video) => !standing.includes(video)))
})

test('a new split is asked to cut around a page that was written into a scene, whose other segments then stay', async () => {
  const now = SPEECHES.with(1, PAGE)
  const { store, batch, requests, videos } = await startDrama(SPEECHES, now, storyboardOf(now, '，新写'))
  const sceneOf = (speeches: readonly string[]) =>
    `1-1 仓库 夜 内\n${speeches.map((text) => `林晚：${text}`).join('\n')}`
  store.upsertChapterParallelDocument('p1', {
    ...store.chapterParallelDocuments[0]!,
    ...sourceFieldsOf(sceneOf(SPEECHES)),
  })
  store.updateChapter('p1-c1', { content: sceneOf(now) })
  await runScriptSplitBatch(store, MESSAGE, batch)
  expect(requests[0]?.scriptSplitUserPrompt?.split('\n').slice(1)).toEqual([`- 从“林晚：${PAGE}”到“林晚：${PAGE}”`])
  expect(videos().map(({ prompt }) => prompt.includes('新写'))).toEqual([false, true, false, false, false])
  // It is no wish of the author, which the next order would have to repeat.
  expect(store.chapterParallelDocuments[0]?.storyboardUserPrompt).toBeUndefined()
})

test.each([
  ['another speech', '站住！', '别走！', [2], '可逐段重修', '其余不动'],
  ['a page', '站住！', PAGE, 'rest', '要重新拆分', '用“拆分剧本”重拆'],
  ['a word more than the page that it had', PAGE, `${PAGE}走。`, [2], '可逐段重修', '其余不动'],
])(
  'where one segment has %s by now, all who advise advise the same',
  async (_, before, speech, renewal, heading, suggestion) => {
    const script = scriptOf(SPEECHES.with(1, speech))
    const { store } = await startDrama(SPEECHES.with(1, before), SPEECHES.with(1, speech))
    const [storyboard] = store.chapterParallelDocuments
    const report = reportOnScript(storyboard!, script, [])
    expect(findRenewal(storyboard!, script, [])).toEqual(renewal)
    expect(reportHeading(report, { running: false, stale: true })).toContain(heading)
    expect(report?.issues.find(isScriptChange)?.suggestion).toContain(suggestion)
  },
)

test.each(['林晚', '林晓'])(
  'an episode that takes in another one keeps its own segments and their clips: %s',
  async (lead) => {
    const now = [...SPEECHES, '我回来了。', '太晚了。']
    const drama = await startDrama(SPEECHES, now, storyboardOf(now, '，新写'))
    const { store, storyboardOptions } = drama
    const before = drama.videos().map(({ prompt }) => prompt.replaceAll('林晚', lead))
    store.createCharacter({ name: lead, formerNames: ['林晚'] })
    store.updateChapter('p1-c1', { content: scriptOf(now).replaceAll('林晚', lead) })
    await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, { storyboardOptions, storyboardAutoSoftCheckEnabled: false })
    const prompts = drama.videos().map(({ prompt }) => prompt)
    expect(prompts).toHaveLength(7)
    expect(prompts.slice(0, 5)).toEqual(before)
  },
)

test.each<[string, left: number, now: number[], brought: number[], head?: string]>([
  ['whose second half is another one by now brings its segments there', 3, [4, 5], [4, 5]],
  ['that has kept the head of a scene brings its segments, too', 3, [4, 5], [4, 5], '2-1 仓库3 夜 内\n'],
  ['that has gone into another one brings all', 5, [6, 1, 2, 3, 4, 5], [0, 1, 2, 3, 4, 5]],
  ['that has a scene of the same wording keeps its segment', 5, [6, 5], [0, 0]],
])('an episode %s', async (_, left, now, brought, head = '') => {
  const all = [...SPEECHES, '我回来了。']
  const answer = storyboardOf(
    now.map((scene) => all[scene - 1]!),
    '，新写',
  )
  const { store, storyboardOptions, videos } = await startDrama(SPEECHES, SPEECHES.slice(0, left), answer)
  const before = videos().map(({ prompt }) => prompt.replaceAll('林晚', '林晓'))
  // Since then the lead has another name, and the scenes get the number of their episode.
  store.createCharacter({ name: '林晓', formerNames: ['林晚'] })
  const scenes = scriptOf(all)
    .replaceAll('林晚', '林晓')
    .split(/\n(?=1-)/)
  const script = now.map((scene, at) => scenes[scene - 1]!.replace(/^1-\d/, `2-${at + 1}`)).join('\n')
  store.updateChapter('p1-c1', { content: scenes.slice(0, left).join('\n') })
  store.updateChapter('p1-c2', { content: script.replace(head, '') })
  const options = { storyboardOptions, storyboardAutoSoftCheckEnabled: false }
  const made = await runScriptSplit({ id: 'p1-c2' }, SKILL, MODEL, options)
  const { videos: present } = parseStoryboardVideos(getScriptSplitTextFromEditorContent(made!.content))
  expect(present.map(({ prompt }) => before.indexOf(prompt) + 1)).toEqual(brought)
  expect(videos()).toHaveLength(SPEECHES.length)
})

test.each([
  ['split anew', [0, 4, 5]],
  ['shortened', [0, 4, 5]],
  ['deleted', [3, 4, 5]],
  ['split anew on another machine', [0, 4, 5]],
  ['deleted on another machine', [3, 4, 5]],
])('an episode that was %s before has kept what another one tells by now, and only that', async (way, brought) => {
  // Both tell the third scene.
  const [left, now] = [SPEECHES.slice(0, 3), SPEECHES.slice(2)]
  const answers = [...(way === 'split anew' ? [storyboardOf(left, '，重拆')] : []), storyboardOf(now, '，新写')]
  const { store, bridge, storyboardOptions, videos } = await startDrama(SPEECHES, left, ...answers)
  const before = videos().map(({ prompt }) => prompt)
  const options = { storyboardOptions, storyboardAutoSoftCheckEnabled: false }
  const [storyboard] = store.chapterParallelDocuments
  const [entityType, entityId] = ['chapter_parallel_document', storyboard!.id]
  const payload = { ...storyboard, content: storyboardOf(left, '，重拆'), ...sourceFieldsOf(scriptOf(left)) }
  const elsewhere = new Map<string, PagePatch['changes']>([
    ['split anew on another machine', [{ op: 'upsert', entityType, entityId, payload, updatedAt: '' }]],
    [
      'deleted on another machine',
      [
        { op: 'delete', entityType, entityId, updatedAt: '' },
        { op: 'delete', entityType: 'chapter', entityId: 'p1-c1', updatedAt: '' },
      ],
    ],
  ])
  store.updateChapter('p1-c2', { content: scriptOf(SPEECHES).split('\n').slice(4).join('\n') })
  await store.persistWorkspace()
  const changes = elsewhere.get(way)
  if (changes) bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes })
  else if (way === 'deleted') store.dropChapters(['p1-c1'])
  else if (way === 'split anew') await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, options)
  else for (const video of [4, 5]) removeSegment(store, store.chapterParallelDocuments[0]!, scriptOf(left), video)
  const made = await runScriptSplit({ id: 'p1-c2' }, SKILL, MODEL, options)
  const { videos: present } = parseStoryboardVideos(getScriptSplitTextFromEditorContent(made!.content))
  expect(present.map(({ prompt }) => before.indexOf(prompt) + 1)).toEqual(brought)
})

test('a segment that was made anew without its new line has not followed the script', async () => {
  const now = SPEECHES.with(1, '站住！\n林晚：别走！')
  const answers = [
    ['', '站住！'],
    ['', '站住！”又说：“别走！'],
  ].map((speeches) => said(aSegment(2, '，新写'), speeches))
  const { store, batch, requests, videos } = await startDrama(SPEECHES, now, ...answers)
  const leftIn = () => findRenewal(store.chapterParallelDocuments[0]!, scriptOf(now), [])
  for (const left of [[2], [], []]) {
    await runScriptSplitBatch(store, MESSAGE, batch)
    expect(leftIn()).toEqual(left)
  }
  expect([requests.length, videos()[1]?.prompt.includes('别走')]).toEqual([2, true])
})

test('a segment that has left out its new line lacks the old one once that is back, and gets it for nothing', async () => {
  const now = SPEECHES.with(1, '别走！')
  const { store, batch, requests, videos } = await startDrama(SPEECHES, now, said(aSegment(2, '，新写'), ['', '谁？']))
  const before = videos().map(({ prompt }) => prompt)
  const leftOf = (speeches: readonly string[]) =>
    findRenewal(store.chapterParallelDocuments[0]!, scriptOf(speeches), [])
  await runScriptSplitBatch(store, MESSAGE, batch)
  expect([now, SPEECHES, now.with(3, '箱子呢？')].map(leftOf)).toEqual([[2], [2], [2, 4]])

  store.updateChapter('p1-c1', { content: scriptOf(SPEECHES) })
  await runScriptSplitBatch(store, MESSAGE, batch)
  expect([leftOf(SPEECHES), requests.length]).toEqual([[], 1])
  expect(videos().map(({ prompt }) => prompt)).toEqual(before)
})

test('nothing of a storyboard that its author has deleted returns', async () => {
  const now = SPEECHES.map((text, at) => (at === 2 ? text : `真的，${text}`))
  const answers = ['，新写', '，重拆'].map((mark) => storyboardOf(now, mark))
  const { store, storyboardOptions, videos } = await startDrama(SPEECHES, now, ...answers)
  const options = { storyboardOptions, storyboardAutoSoftCheckEnabled: false }
  await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, options)
  expect(videos().map(({ prompt }) => prompt.includes('新写'))).toEqual([true, true, false, true, true])
  store.deleteChapterParallelDocument(store.chapterParallelDocuments[0]!.id)
  await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, options)
  expect(videos().every(({ prompt }) => prompt.includes('重拆'))).toBe(true)
})

test('a line that a repair has missed and the author then wrote in himself is asked of nobody', async () => {
  const script = scriptOf(SPEECHES.with(1, '别走！'))
  const { store, batch } = await startDrama(SPEECHES, SPEECHES.with(1, '别走！'), said(aSegment(2), ['', '谁？']))
  await runScriptSplitBatch(store, MESSAGE, batch)
  const changesIn = () => reportOnScript(store.chapterParallelDocuments[0]!, script, [])?.issues.filter(isScriptChange)
  expect(changesIn()).toHaveLength(1)
  const { id, content } = store.chapterParallelDocuments[0]!
  store.updateChapterParallelDocument(id, { content: content.replace('谁？', '别走！') })
  expect(changesIn()).toEqual([])
})

test('a scene more takes a segment more, and the others keep their clips', async () => {
  const now = [...SPEECHES, '我回来了。']
  const { storyboardOptions, videos } = await startDrama(SPEECHES, now, storyboardOf(now, '，新写'))
  const before = videos().map(({ prompt }) => prompt)
  const options = { ...storyboardOptions, segmentCount: now.length }
  await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, {
    storyboardOptions: options,
    storyboardAutoSoftCheckEnabled: false,
  })
  expect(videos().map(({ prompt }) => prompt)).toEqual([...before, expect.stringContaining('新写')])
})

test('whoever splits all anew where one segment would do gets all anew', async () => {
  const now = SPEECHES.with(1, '别走！')
  const { storyboardOptions, videos } = await startDrama(SPEECHES, now, storyboardOf(now, '，新写'))
  await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, { storyboardOptions, storyboardAutoSoftCheckEnabled: false })
  expect(videos().every(({ prompt }) => prompt.includes('新写'))).toBe(true)
})

test('of a scene that was cut nothing is ordered, its segment can be taken out, and returns with it', async () => {
  const answer = storyboardOf(SPEECHES, '，新写')
  const { store, requests, batch, textOf, videos } = await startDrama(SPEECHES, SPEECHES, answer)
  const before = videos().map(({ prompt }) => prompt)
  const script = scriptOf(SPEECHES).split('\n').toSpliced(4, 2).join('\n')
  store.updateChapter('p1-c1', { content: script })
  expect(await runScriptSplitBatch(store, MESSAGE, batch)).toMatchObject({ skipped: 1 })
  const [storyboard] = store.chapterParallelDocuments
  expect(reportOnScript(storyboard!, script, [])?.issues.filter(isRemoval)).toMatchObject([{ shotIds: ['03'] }])
  removeSegment(store, storyboard!, script, 3)
  expect(videos().map(({ video }) => video)).toEqual([1, 2, 4, 5])
  expect(textOf()).not.toContain('开灯！')
  expect(isOfScript(store.chapterParallelDocuments[0]!, script, [])).toBe(true)
  expect(requests).toEqual([])

  store.updateChapter('p1-c1', { content: scriptOf(SPEECHES) })
  expect(await runScriptSplitBatch(store, MESSAGE, batch)).toMatchObject({ success: 1 })
  expect(videos().map(({ prompt }) => prompt)).toEqual(before)
})

test('a segment that is made anew stands between those that are left', async () => {
  const script = scriptOf(SPEECHES.with(1, '别走！')).split('\n').toSpliced(4, 2).join('\n')
  const drama = await startDrama(SPEECHES, SPEECHES, said(aSegment(2), ['', '别走！']), aSegment(4, '，跑着'))
  const { store, requests } = drama
  store.updateChapter('p1-c1', { content: script })
  const repair = async (repairSegmentVideo: number) => {
    const softCheckDocument = store.chapterParallelDocuments[0]!
    await runScriptSplit({ id: 'p1-c1' }, SKILL, MODEL, { softCheckDocument, repairSegmentVideo })
    await waitFor(() => expect(store.chapterParallelDocuments[0]).not.toBe(softCheckDocument))
  }
  await repair(2)
  expect(requests[0]?.scriptSplitSegmentNextHead).toContain('第4扇铁门')
  removeSegment(store, store.chapterParallelDocuments[0]!, script, 3)
  await repair(4)
  expect(requests[1]?.scriptSplitFocusedPreviousTail).toContain('身后的脚步')
})

test('a line between two segments is told by one of them, and a repair that breaks a rule is paid for once', async () => {
  const script = SPEECHES.map((text) => `林晚：${text}`).join('\n')
  const drama = await startDrama(
    SPEECHES,
    SPEECHES,
    said(aSegment(2), ['', '站住！”又说：“别走！']).replace(/12–15秒/g, '12–19秒'),
  )
  const { store, batch, requests } = drama
  const [made] = store.chapterParallelDocuments
  store.upsertChapterParallelDocument('p1', { ...made!, ...sourceFieldsOf(script) })
  store.updateChapter('p1-c1', { content: script.replace('站住！', '站住！\n林晚：别走！') })
  expect(await runScriptSplitBatch(store, MESSAGE, batch)).toMatchObject({ success: 1 })
  expect(await runScriptSplitBatch(store, MESSAGE, batch)).toMatchObject({ skipped: 1 })
  expect(requests).toHaveLength(1)
  expect(drama.videos()[1]?.prompt).toContain('别走')
})
