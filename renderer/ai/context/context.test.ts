import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { writingStylePresets } from '@shared/ai/writing-styles'
import { bookOf } from '@shared/chapters/book'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { updatedCharacter } from '@shared/characters/editing'
import { changeEpisode } from '@shared/fusion/board'
import { aBoard } from '@shared/fusion/testing'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { normalizeProjectSkills } from '@shared/projects/skills'
import type { ProjectRecord } from '@shared/projects/types'
import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  anOutlineItem,
  aProject,
  aVolume,
  aWorkspace,
} from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { expect, test, vi } from 'vitest'
import { createAskedTest } from './asked-units'
import { FINE_STORYBOARD_CONTINUATION_INTENT_RE, SHORT_DRAMA_HUMANIZE_INTENT_RE } from './assistant-vocabulary'
import { castAround } from './cast'
import { buildChapterFirstDraftContext } from './chapter-context'
import { type ChapterView, pickRelevantInspirationEntries } from './inspiration'
import { readNeighbourhood } from './neighbourhood'
import { formInPlan, placeInPlan } from './place'
import { loadEnabledProjectSkillsContext } from './project-skills'
import { buildReferenceContext, buildReferenceUsageLabel, buildSelectedReferenceWorksPayload } from './references'
import { storyMaterialAround } from './story-material'

const works = normalizeReferenceWorks(['甲', '乙', '丙', '丁'].map((title) => ({ id: `id-${title}`, title })))
const ids = works.map(({ id }) => id)
const documentOf = (work: string, members: Partial<KnowledgeDocument>) =>
  aKnowledgeDocument({ sourceType: 'reference-summary', metadata: { sourceTitle: work }, ...members })

test('a summary is a placeholder when it says nothing else, and the outline speaks first unless it is one', () => {
  expect(['', '待 AI 生成', '待补充分集集纲。', '暂无', '无', '无集纲'].every(isPlaceholderSummary)).toBe(true)
  expect(['无冲突', '待ai生成', '她暂无退路', '暂无证据，沈砚只能放走周岳'].some(isPlaceholderSummary)).toBe(false)

  const items = [
    anOutlineItem({ id: 'elsewhere', volumeId: 'v2', summary: '别卷的' }),
    anOutlineItem({ id: 'named', title: ' 夜渡 ', summary: '同名的' }),
    anOutlineItem({ id: 'blank', summary: '暂无' }),
  ]
  const resolve = (outlineItemId: string, summary: string, ...others: string[]) => {
    const chapters = [outlineItemId, ...others].map((id, at) =>
      aChapter({ id: `c${at}`, title: '夜渡', summary, outlineItemId: id }),
    )
    return bookOf({ chapters, outlineItems: items }).summaryOf(chapters[0]!)
  }
  expect([
    resolve('named', '章节自己的'),
    resolve('blank', '章节自己的'),
    resolve('named', '章节自己的', 'named'),
    resolve('elsewhere', '章节自己的'),
    resolve('', '暂无'),
  ]).toEqual(['同名的', '章节自己的', '章节自己的', '别卷的', '暂无'])
})

test('later chapters hear what a written one tells, else what was planned for it', async () => {
  const items = ['夜渡', '渡口', '来信'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, title: `第${at + 1}章：${name}`, summary: '王虎死了。', conflict: '王虎必须死' }),
  )
  const told = { summary: '王虎逃走了。', summarySource: sourceMarkOf('王虎逃了。') }
  const chapters = items.map(({ id, title }, at) => aChapter({ id: `c${at}`, title, outlineItemId: id, ...told }))
  const texts = new Map([
    ['c0', '第1章：夜渡\n王彪逃了。'],
    ['c1', '王彪没有逃。'],
    ['c2', '王彪逃了。'],
  ])
  const characters = [aCharacter({ name: '王彪', formerNames: ['王虎'] })]
  const book = aWorkspace({ chapters, outlineItems: items, characters })
  const around = await readNeighbourhood(book, chapters[2]!, async () => texts)
  expect(around.relatedChapters).toMatchObject([{ summary: '王虎逃走了。' }, { summary: '王虎死了。', isPlan: true }])
  // Whoever writes it anew goes by its plan.
  expect(around.chapter.summary).toBe('王虎死了。')
  expect(around.outlineItems).toMatchObject([
    { summary: '王虎逃走了。', conflict: '' },
    { summary: '王虎死了。' },
    { summary: '王虎死了。' },
  ])
})

test('of a chapter far back that nobody has planned or summed up, its first and last lines are told', async () => {
  const chapters = Array.from({ length: 8 }, (_, at) => aChapter({ id: `c${at}`, title: `第${at + 1}章` }))
  chapters[1]!.summary = '她下了船。'
  const text = `她上了船。${'雾很大。'.repeat(500)}\n她烧了账本。`
  const texts = new Map(chapters.map(({ id }) => [id, text]))
  const { earlierChapterSummaries } = await readNeighbourhood(aWorkspace({ chapters }), chapters[7]!, async () => texts)
  const [first, planned] = earlierChapterSummaries
  expect(first?.preview).toMatch(/^她上了船。.*她烧了账本。$/)
  expect(first?.preview?.length).toBeLessThan(450)
  expect(planned).toEqual({ id: 'c1', title: '第2章', summary: '她下了船。', isPlan: true })
})

test('a notice to the readers is no chapter before or behind another, and 间章 is', async () => {
  const texts = {
    第1章: '沈砚出海。',
    间章: '沈砚入梦。',
    说两句心里话: '感谢订阅。',
    第2章: '',
    今天请假: '停更。',
    新年快乐: '谢谢大家。',
    后记: '写这一卷时，沈砚常来我梦里。',
    '【番外】灯会': '沈砚看灯。',
    'IF线：若他没有出海': '沈砚留下。',
    第3章: '沈砚归来。',
    第4章: '',
    第5章: '',
  }
  const chapters = Object.keys(texts).map((title) => aChapter({ id: title, title }))
  const copy = aChapter({ id: 'copy', title: conflictCopyTitle('第1章') })
  const book = aWorkspace({ chapters: [copy, ...chapters], characters: [aCharacter({ name: '沈砚' })] })
  const around = await readNeighbourhood(book, chapters[3]!, async () => new Map(Object.entries(texts)))
  expect(around.relatedChapters.map(({ title }) => title)).toEqual(['第1章', '间章'])
  expect(around).toMatchObject({ textBehind: { title: '第3章' }, chapterIndex: 5 })
  const last = { ...book, chapters: [0, 3, 4].map((at) => chapters[at]!) }
  const { textBehind } = await readNeighbourhood(last, chapters[3]!, async () => new Map(Object.entries(texts)))
  expect(textBehind).toBeNull()
  // The plot that was offered when it was made has not happened.
  const outlineItems = ['沉船', '归来'].map((summary, at) => anOutlineItem({ id: `i${at}`, title: summary, summary }))
  const holders = ['说两句心里话', '第5章']
  const tied = chapters.map((each) => ({ ...each, outlineItemId: `i${holders.indexOf(each.title)}` }))
  const planned = { ...book, chapters: tied, outlineItems }
  const told = await readNeighbourhood(planned, tied.at(-1)!, async () => new Map(Object.entries(texts)))
  expect(told.outlineItems).toMatchObject([{ summary: '归来' }])
  expect(told.earlierChapterSummaries).not.toContainEqual(expect.objectContaining({ summary: '沉船' }))
  // It was inserted, and nobody has named it yet.
  const unnamed = { ...book, chapters: [chapters[0]!, aChapter({ id: '间章', title: '新章节' }), chapters[3]!] }
  const { previous } = await readNeighbourhood(unnamed, chapters[3]!, async () => new Map(Object.entries(texts)))
  expect(previous?.title).toBe('新章节')
  const unnumbered = ['开学', '请假三天', '月考'].map((title) => aChapter({ id: title, title }))
  const school = await readNeighbourhood(aWorkspace({ chapters: unnumbered }), unnumbered[2]!, async () => {
    return new Map([['请假三天', '沈砚病了。']])
  })
  expect(school.previous?.title).toBe('请假三天')
})

test('a chapter that was inserted stands where the list has it, and the plan bears the numbers of the text', async () => {
  const titles = ['第1章：渡口', '第6章：夜宴', '第3章：灯船', '第4章：来信', '尾声']
  const chapters = titles.map((title, at) => aChapter({ id: title, title, outlineItemId: ['i0', '', 'i1', 'i2'][at] }))
  const plots = ['渡口', '灯船', '来信', '归航']
  const outlineItems = plots.map((name, at) => anOutlineItem({ id: `i${at}`, title: `第${at + 1}章：${name}` }))
  const book = aWorkspace({ chapters, outlineItems })
  const texts = new Map(titles.map((title) => [title, `${title}的事。`]))
  const around = await Promise.all(chapters.map((chapter) => readNeighbourhood(book, chapter, async () => texts)))
  expect(around.map(({ previous }) => previous?.title)).toEqual([undefined, ...titles.slice(0, -1)])
  // 归航 is still to be written before the epilogue.
  expect(around.map(({ textBehind }) => textBehind?.title)).toEqual([...titles.slice(1, -1), undefined, undefined])
  expect(around.some(({ previous }) => previous?.missing)).toBe(false)
  const told = [around[2]!.currentOutlineItem, ...around[2]!.outlineItems].map((item) => item?.title)
  expect(told).toEqual(['第3章：灯船', '第1章：渡口', '第3章：灯船', '第4章：来信', '第5章：归航'])
  const moved = { ...book, chapters: [1, 2, 0, 3].map((at) => chapters[at]!) }
  const { outlineItems: plan } = await readNeighbourhood(moved, chapters[0]!, async () => texts)
  expect(plan.map(({ title }) => title)).toEqual(['第3章：灯船', '第1章：渡口', '第4章：来信', '第5章：归航'])
})

test.for<[string, string, string[]]>([
  ['a plot that was brought forward', '第2章：归航', ['第1章：渡口', '第2章：归航', '第5章：远行']],
  [
    'a chapter that is written ahead',
    '第5章：归航',
    ['第2章：灯船', '第3章：来信', '第4章：夜宴', '第5章：归航', '第6章：远行'],
  ],
])('%s says of those before it whether they have happened', async ([, title, told]) => {
  const outlineItems = ['渡口', '灯船', '来信', '夜宴', '归航', '远行'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, title: `第${at + 1}章：${name}` }),
  )
  const chapters = [
    aChapter({ id: 'c0', title: '第1章：渡口', outlineItemId: 'i0' }),
    aChapter({ id: 'c1', title, outlineItemId: 'i4' }),
  ]
  const around = await readNeighbourhood(aWorkspace({ chapters, outlineItems }), chapters[1]!, async () => new Map())
  expect(around.outlineItems.map((item) => item.title)).toEqual(told)
})

test('what is written ahead in the next volume is far off, also behind a chapter that was cut in two', async () => {
  const titles = ['第1章：渡口', '第1章（下）：灯船', '第2章：来信', '第5章：归航']
  const chapters = titles.map((title, at) => aChapter({ id: title, title, volumeId: at < 3 ? 'v1' : 'v2' }))
  const texts = new Map(titles.map((title) => [title, `${title}的事。`]))
  const [, , letter, homecoming] = await Promise.all(
    chapters.map((chapter) => readNeighbourhood(aWorkspace({ chapters }), chapter, async () => texts)),
  )
  expect(letter!.textBehind).toBeNull()
  expect(homecoming!.previous).toMatchObject({ title: '第2章：来信', missing: { first: 3, last: 4 } })
})

test.each([
  ['planned', '第1章', '第3章'],
  ['done', '第1章', '第3章'],
  [undefined, '第1章', '第3章'],
  [undefined, '第1-2章', '第3-4章'],
] as const)('a gap between two chapters whose plot is %s: %s %s', async (status, before, behind) => {
  const titles = [before, '第2章', behind]
  const outlineItems = titles.map((title, at) => anOutlineItem({ id: `i${at + 1}`, title, status }))
  const chapters = [1, 3].map((at) => aChapter({ id: `c${at}`, title: `第${at}章`, outlineItemId: `i${at}` }))
  const texts = new Map(chapters.map(({ id }) => [id, '船沉了。']))
  const book = aWorkspace({ chapters, outlineItems: status ? outlineItems : outlineItems.toSpliced(1, 1) })
  const [first, last] = await Promise.all(chapters.map((each) => readNeighbourhood(book, each, async () => texts)))
  const isMissing = status === 'planned' || behind === '第3-4章'
  expect(last?.previous?.missing).toEqual(isMissing ? { first: 2, last: 2 } : undefined)
  expect(first?.textBehind === null).toBe(isMissing)
})

test('a blank chapter that was inserted between two plots is still to be written', async () => {
  const outlineItems = ['第1章', '第3章'].map((title) => anOutlineItem({ id: title, title }))
  const chapters = ['第1章', '第2章', '第3章'].map((title) => aChapter({ id: title, title, outlineItemId: title }))
  const texts = new Map([['第1章', '船沉了。']])
  const book = aWorkspace({ chapters, outlineItems })
  const { previous } = await readNeighbourhood(book, chapters[2]!, async () => texts)
  expect(previous).toMatchObject({ title: '第1章', missing: { first: 2, last: 2 } })
})

test.each([
  [2, undefined],
  [1, '灯亮了。'],
])('of %i plots, the first is told how an epilogue begins only where that is next', async (planned, opening) => {
  const outlineItems = [1, 2].slice(0, planned).map((at) => anOutlineItem({ id: `i${at}`, title: `第${at}章` }))
  const chapter = aChapter({ id: 'c1', title: '第1章', outlineItemId: 'i1', content: '' })
  const chapters = [chapter, aChapter({ id: 'end', title: '尾声' })]
  const texts = new Map([['end', '灯亮了。']])
  const { textBehind } = await readNeighbourhood(aWorkspace({ chapters, outlineItems }), chapter, async () => texts)
  expect(textBehind?.openingText).toBe(opening)
})

test.each(['', '<p>她上了船。</p>'])(
  'a draft is sent to the ending of the one before it only where that has one: %s',
  async (text) => {
    const chapters = [1, 2].map((at) => aChapter({ id: `c${at}`, title: `第${at}集：夜航`, summary: '她上船。' }))
    const around = await readNeighbourhood(
      aWorkspace({ chapters }),
      chapters[1]!,
      async () => new Map([['c1', text]]),
      true,
    )
    expect(around.relatedChapters.map(({ preview }) => preview)).toEqual([text && '（结尾原文另列）'])
  },
)

test('an episode goes on from the last one that is written, however many were created since', async () => {
  const chapters = ['v1', 'v2'].flatMap((volumeId) =>
    Array.from({ length: 8 }, (_, at) =>
      aChapter({ id: `${volumeId}-${at + 1}`, volumeId, title: `第${at + 1}集`, outlineItemId: volumeId }),
    ),
  )
  const texts = new Map(['v2-2', 'v2-8'].map((id) => [id, '她上了船。']))
  const outlineItems = [anOutlineItem({ id: 'v2', volumeId: 'v2', title: '第1-10集' })]
  for (const created of [chapters, chapters.toSpliced(10, 5)]) {
    const book = aWorkspace({ chapters: created, outlineItems })
    const { previous, outlineChapterSplit } = await readNeighbourhood(book, created.at(-1)!, async () => texts)
    expect(previous).toMatchObject({ title: '第2集', endingText: '她上了船。', missing: { first: 3, last: 7 } })
    expect(outlineChapterSplit).toMatchObject({ currentPart: 8, totalParts: 10 })
    expect((await readNeighbourhood(book, chapters[9]!, async () => texts)).textBehind).toBeNull()
  }
})

test.each([
  ['第三章里他为什么不说？', ['第3章', '第3章']],
  ['第二卷第3章太短', ['第3章']],
  ['3-4章、第11到12章有没有漏洞', ['第3章', '第11-20章', '第3章']],
  ['潮落里谁在说谎？', ['第1章', '第3章']],
  ['他有3个孩子', []],
])('whoever asks “%s” means these items of the plan', (request, expected) => {
  const volumes = [aVolume({ title: '第一卷：潮起' }), aVolume({ id: 'v2', title: '第二卷：潮落' })]
  const titles = ['第1章', '第3章', '第11-20章']
  const items = volumes.flatMap(({ id }, at) =>
    titles.slice(0, 3 - at).map((title) => anOutlineItem({ title, volumeId: id })),
  )
  expect(items.filter(createAskedTest(request, volumes)).map(({ title }) => title)).toEqual(expected)
})

test('a draft context carries the named fields only, and of the threads the open ones', () => {
  const context = buildChapterFirstDraftContext({
    ...aWorkspace({
      characters: [aCharacter({ id: 'lin' })],
      plotThreads: [{ title: '旧信' }, { title: '已了', status: 'resolved' }],
    }),
    project: aProject({ writingStylePresetId: 'gone', writingStylePrompt: ' 少用比喻 ' }),
    chapterContent: ' \n',
    relatedChapters: [],
    earlierChapterSummaries: [],
    userPrompt: '',
    targetWordCount: 3000,
  })
  expect(context).toMatchObject({
    writingStylePrompt: `${writingStylePresets[0].prompt}\n少用比喻`,
    chapterHasExistingContent: false,
    plotThreads: [{ title: '旧信' }],
  })
  expect(Object.keys(context.characters[0] ?? {})).toEqual([
    'id',
    'name',
    'role',
    'description',
    'tags',
    'ageProfile',
    'appearanceDescription',
    'defaultVoiceProfile',
    'formerNames',
  ])
  expect(context).not.toHaveProperty('chapters')
})

test('a renamed character is told with the names that he had, unless another one has them now', () => {
  const named = aCharacter({ id: 'a', tags: [{ label: '别名：晚晚', tone: 'default' }] })
  const renamed = ['沈昭（女主）', '沈昭', '苏晴', '沈昭'].reduce(
    (held, name) => updatedCharacter(held, { name }),
    named,
  )
  const told = (...others: string[]) =>
    castAround(aWorkspace({ characters: [renamed, ...others.map((name) => aCharacter({ id: name, name }))] }), [])
  expect(told().characters[0]?.formerNames).toEqual(['林晚', '苏晴'])
  expect(told('苏晴').characters.find(({ id }) => id === 'a')?.formerNames).toEqual(['林晚'])
})

test('a chapter is told the threads that are open where it stands, and no later secrets', () => {
  const chapters = ['c1', 'c2', 'c3'].map((id) => aChapter({ id }))
  const written = { chapterContent: '', relatedChapters: [], earlierChapterSummaries: [], userPrompt: '' }
  const plotThreads = [
    { title: '早先', openedInChapterId: 'c1' },
    { title: '后来埋下', openedInChapterId: 'c3' },
    { title: '后来收束', openedInChapterId: 'c1', status: 'resolved', closedInChapterId: 'c3' },
    { title: '已经收束', openedInChapterId: 'c1', status: 'resolved', closedInChapterId: 'c1' },
    { title: '未定', description: '船主是她父亲' },
  ]
  const workspace = aWorkspace({ chapters, plotThreads })
  const draft = buildChapterFirstDraftContext({ ...workspace, ...written, chapter: chapters[1], targetWordCount: 1000 })
  expect(draft.plotThreads.map(({ title }) => title)).toEqual(['早先', '后来收束', '未定'])
  expect(draft.plotThreads[2]?.description).toMatch(/本章不得揭示）船主是她父亲$/)
  expect(storyMaterialAround(workspace, []).plotThreads.map(({ title }) => title)).toEqual(['早先', '后来埋下', '未定'])
})

test('of a long book a draft is told what its chapter is about', () => {
  const many = <Entry>(count: number, make: (id: string) => Entry) =>
    Array.from({ length: count }, (_, index) => make(String(index).padStart(3, '0')))
  const context = buildChapterFirstDraftContext({
    ...aWorkspace({
      characters: many(400, (id) =>
        aCharacter({ id, name: `客${id}`, tags: id === '350' ? [{ label: '别名：老鬼' }] : [] }),
      ),
      characterRelationships: many(399, (id) => ({ id, fromCharacterId: id, toCharacterId: '399', type: '旧识' })),
      worldviewEntries: many(300, (id) => ({ title: `城${id}`, content: '雨'.repeat(300) })),
      plotThreads: many(300, (id) => ({ title: `线${id}`, description: '伏'.repeat(100) })),
    }),
    chapter: aChapter({ summary: '客300进了城290。' }),
    chapterContent: '老鬼没有抬头。',
    relatedChapters: [{ title: '', summary: '客200走了。', preview: '' }],
    earlierChapterSummaries: [],
    userPrompt: '收掉线007',
    targetWordCount: 3000,
  })
  expect(context.characters.slice(0, 4).map(({ id }) => id)).toEqual(['300', '350', '200', '000'])
  expect(context.characterRelationships[0]).toMatchObject({ fromCharacterId: '300' })
  const titles = [...context.worldviewEntries, ...context.plotThreads].map(({ title }) => title)
  expect(titles).toEqual(expect.arrayContaining(['城000', '城290', '线007', '线299']))
  expect(JSON.stringify([context.worldviewEntries, context.plotThreads]).length).toBeLessThan(30_000)
})

test('whoever writes in an adaptation is told its tone, and whom no episode may show', () => {
  const fusionWorkspace = {
    adaptationToneProfile: { coreTone: '冷峻的智斗' },
    adaptationOmittedCharacters: ['赵四', '老六'],
    adaptationCharacterMergeLedger: ['甲', '丙'].map((name) => ({
      sourceCharacterName: name,
      targetCharacterName: '乙',
    })),
  }
  // Their author wants them back.
  const characters = [aCharacter({ name: '老六（账房）' }), aCharacter({ id: 'bing', name: '丙' })]
  const written = { chapterContent: '', relatedChapters: [], earlierChapterSummaries: [], userPrompt: '' }
  const draft = buildChapterFirstDraftContext({
    ...aWorkspace({ fusionWorkspace, characters }),
    ...written,
    targetWordCount: 1000,
  })
  expect(draft).toMatchObject({
    adaptationToneProfile: { coreTone: '冷峻的智斗' },
    forbiddenCharacters: ['赵四（改编中不使用）', '甲（已合并至乙）'],
  })
})

test('skills are asked for only when one is enabled for the stage, and their texts are cut', async () => {
  const skills = ['on', 'off'].map((id) => ({ id, name: id, description: '', content: ` ${'字'.repeat(5000)}` }))
  const getProjectSkillsContext = vi.fn(async () => ({ success: true as const, skills }))
  installFakeBridge({ getProjectSkillsContext })
  const projectSkills = normalizeProjectSkills([{ id: 'on', enabled: true, stageIds: ['outline'] }, { id: 'off' }])

  expect(await loadEnabledProjectSkillsContext({ id: 'p1', projectSkills }, 'draft')).toEqual([])
  expect(getProjectSkillsContext).not.toHaveBeenCalled()
  expect(await loadEnabledProjectSkillsContext({ id: 'p1', projectSkills }, 'outline')).toMatchObject([
    { id: 'on', content: '字'.repeat(4000) },
  ])
})

test('inspiration cards rank by what they share with the chapter, and by their age when none does', () => {
  const card = (title: string, content: string, updatedAt: string) => ({
    ...{ type: '', tags: [], sortOrder: 9 },
    ...{ title, content, updatedAt },
  })
  const cards = [card('甲卡', '渡口只剩', 'never'), card('铜铃', '', '2026-01-01'), card('丙卡', '', '2026-02-01')]
  const pick = (content: string) => pickRelevantInspirationEntries(cards, { content }).map(({ title }) => title)
  expect(pick('渡口只剩下最后一条船，船头挂着铜铃在响')).toEqual(['铜铃', '甲卡'])
  expect(pick('毫不相干')).toEqual(['丙卡', '铜铃', '甲卡'])
})

test('a chapter that only gives given names brings its people and the ideas about them', () => {
  const characters = ['苏晚晴', '沈青梧', '林照雪', '楚云深'].map((name) => aCharacter({ id: name, name }))
  const cast = { characters, characterRelationships: [], organizations: [], organizationMemberships: [] }
  const summary = '照雪与云深在渡口重逢，没有人说话。'
  expect(castAround(cast, [summary]).characters.map(({ name }) => name)).toEqual([
    ...['林照雪', '楚云深'],
    ...['苏晚晴', '沈青梧'],
  ])

  const lead = aCharacter({ id: '她', name: '陆鸣', role: '女主角' })
  const many = [...Array.from({ length: 9 }, (_, at) => aCharacter({ id: `${at}`, name: `船家${at}` })), lead]
  expect(castAround({ ...cast, characters: many }, ['她回到渡口。']).characters[7]).toMatchObject({ name: '陆鸣' })

  const idea = (title: string, content: string, updatedAt: string) => ({
    type: '',
    tags: [],
    title,
    content,
    updatedAt,
  })
  const ideas = [
    idea('新卡', '雪还没有停，没有人说话。', '2026-03-01'),
    idea('断剑', '林照雪逼裴玄霜认账。', '2026-01-01'),
    idea('船票', '裴玄霜把船票撕了。', '2025-01-01'),
  ]
  const pick = (chapter: ChapterView) =>
    pickRelevantInspirationEntries(ideas, chapter, 1, characters).map(({ title }) => title)
  expect(pick({ summary })).toEqual(['断剑'])
  expect(pick({ content: '裴玄霜推开船舱的门，船票还在桌上。' })).toEqual(['船票'])
  // What the chapter already tells must not outweigh whom it is about.
  const content = '沈青梧站在廊下，炉火熄灭，灯笼摇晃，客人离开。'
  const room = idea('廊下', '炉火熄灭，灯笼摇晃，客人离开。', '2026-03-01')
  const [first] = pickRelevantInspirationEntries([room, ...ideas], { summary: '林照雪归来。', content }, 1, characters)
  expect(first?.title).toBe('断剑')
})

test('a fingerprint leads the main style within its budget and never enters the beat pool', () => {
  const documents = ['甲', '乙'].flatMap((work) => [
    documentOf(work, { id: `${work}1`, sourceType: 'reference-contract', title: '契约', summary: '约'.repeat(900) }),
    documentOf(work, { id: `${work}2`, title: '风格指纹', summary: '纹'.repeat(3000) }),
  ])
  const context = buildReferenceContext(ids.slice(0, 2), works, documents)
  expect(context.referenceStyleContext).toBe(
    `【甲】\n【风格指纹｜风格指纹】\n${'纹'.repeat(1600)}\n\n【完整契约｜契约】\n${'约'.repeat(200)}`,
  )
  expect(context.referenceBeatPoolContext).toBe(`【乙】\n【完整契约｜契约】\n${'约'.repeat(700)}`)
})

test('the newest style counts, and of each plot what lies at the place of the chapter', () => {
  const style = (id: string, createdAt: string, projectId = 'p1') =>
    documentOf('甲', { id, projectId, title: `风格指纹·${id}`, summary: id.repeat(300), createdAt })
  const node = (work: string, granularity: string, chapterStart: number, chapterEnd = chapterStart) =>
    documentOf(work, {
      id: `${work}${granularity}${chapterStart}`,
      sourceType: 'reference-beat-unit',
      title: `${chapterStart}-${chapterEnd}`,
      content: `${'事'.repeat(400)}。`,
      summary: '事',
      metadata: { sourceTitle: work, chapterStart, chapterEnd },
    })
  const nodesOf = (work: string, count: number) => [
    ...Array.from({ length: count }, (_, at) => node(work, '章', at + 1)),
    ...Array.from({ length: count / 10 }, (_, at) => node(work, '组', at * 10 + 1, at * 10 + 10)),
  ]
  const documents = [
    ...[style('旧一', '2026-01-01T08:00:00Z'), style('旧二', '2026-01-01T08:02:00Z')],
    ...[style('新一', '2026-03-01T08:00:00Z', 'p2'), style('新二', '2026-03-01T08:02:00Z', 'p2')],
    ...nodesOf('乙', 50),
    ...nodesOf('丙', 200),
  ]
  const told = (chapter: number, planned: number) => {
    const context = buildReferenceContext(ids.slice(0, 3), works, documents, { chapter, planned })
    expect(context.referenceStyleContext.match(/(?<=·)../g)).toEqual(['新一', '新二'])
    expect(context.referenceBeatPoolContext.split(`${'事'.repeat(400)}。`)).toHaveLength(5)
    return context.referenceBeatPoolContext.match(/\d+-\d+/g)
  }
  expect(told(25, 120)).toEqual(['11-11', '11-20', '42-42', '41-50'])
  expect(told(110, 120)).toEqual(['46-46', '41-50', '184-184', '181-190'])
  expect(told(12, 12)).toEqual(['12-12', '11-20', '12-12', '11-20'])
})

test('a list of at least twelve earlier chapters begins alike for the next ones', async () => {
  const chapters = Array.from({ length: 60 }, (_, at) => aChapter({ id: `c${at}`, title: `第${at + 1}章` }))
  const around = chapters
    .slice(40)
    .map((chapter) => readNeighbourhood(aWorkspace({ chapters }), chapter, async () => new Map()))
  const lists = (await Promise.all(around)).map(({ earlierChapterSummaries: list }) => list.map(({ title }) => title))
  expect(Math.min(...lists.map(({ length }) => length))).toBe(12)
  expect(new Set(lists.map(([first]) => first)).size).toBeLessThan(5)
})

test('the outline so far is the whole plan of a short work alone', () => {
  const outlineItems = Array.from({ length: 10 }, (_, at) => anOutlineItem({ id: `i${at}` }))
  const outlineVolumes = ['24集', '36集'].map((wordTarget, at) => aVolume({ id: `v${at}`, wordTarget }))
  const plannedOf = (project: Partial<ProjectRecord>, more: Partial<ProjectWorkspace> = {}) =>
    placeInPlan(aProject(project), aWorkspace({ outlineItems, outlineVolumes, ...more }), 9).planned
  expect([
    plannedOf({ projectKind: 'novel', novelLength: 'long' }),
    plannedOf({ projectKind: 'novel', novelLength: 'short' }),
    plannedOf({ projectKind: 'short-drama' }),
    plannedOf({ projectKind: 'novel' }, { fusionWorkspace: { ...aBoard(), targetEpisodeCount: 80 } }),
  ]).toEqual([0, 10, 60, 80])
})

test('an episode is ordered as the last only where its author has said how long the drama is, or that it ends there', () => {
  const formOf = (wordTarget: string, more: Partial<ProjectWorkspace> = {}, count = 1, id = '第2集') => {
    const chapters = [conflictCopyTitle('第1集'), '第1集', '第2集'].map((title) => aChapter({ id: title, title }))
    const book = aWorkspace({ chapters, outlineVolumes: [aVolume({ wordTarget })], ...more })
    return formInPlan(aProject({ projectKind: 'short-drama' }), book, id, count)
  }
  const last = '微短剧剧本（共 2 集，这是最后一集）'
  expect([formOf('2集'), formOf('2集', {}, 1, '第1集'), formOf('60集')]).toEqual([last, '微短剧剧本', '微短剧剧本'])
  // What is planned so far may go on.
  const outlineItems = ['第1集', '第2集'].map((title) => anOutlineItem({ id: title, title }))
  expect(formOf('1集', { outlineItems })).toBe('微短剧剧本')
  const ofSeveral = ['2集', '4集', '5集'].map((length) => formOf(length, {}, 3))
  expect(ofSeveral).toEqual([
    '微短剧剧本（共 2 集，第2集是最后一集）',
    '微短剧剧本（共 4 集，第4集是最后一集）',
    '微短剧剧本',
  ])
  // With one more in the first group, the second still has its own to come.
  const outlineVolumes = ['v0', 'v1'].map((id) => aVolume({ id, wordTarget: '1集' }))
  const ofGroups = (...volumeIds: string[]) => {
    const chapters = volumeIds.map((volumeId, at) => aChapter({ id: `${at}`, title: `第${at + 1}集`, volumeId }))
    return formOf('', { chapters, outlineVolumes }, 1, `${chapters.length - 1}`)
  }
  expect([ofGroups('v0', 'v1'), ofGroups('v0', 'v0')]).toEqual([last, '微短剧剧本'])
  expect(ofGroups('v0', 'v0', 'v1')).toBe('微短剧剧本（共 3 集，这是最后一集）')
  // One that has only changed its group moves no end.
  const moved = outlineItems.map(({ id, title }) => aChapter({ id, title, volumeId: 'v0' }))
  expect(formOf('', { chapters: moved, outlineItems, outlineVolumes })).toBe(last)
  // Nobody knows how far the last group goes on.
  expect(ofGroups('v0', 'v1', 'v1')).toBe('微短剧剧本')
  // A board of eighty, of which the plan has kept two.
  expect(formOf('2集', { fusionWorkspace: aBoard(80) })).toBe(last)
  // A board of three, of which its author has deleted one.
  const fusionWorkspace = changeEpisode(aBoard(3), 3, (slot) => ({ ...slot, chapterId: '第2集' }))
  expect([formOf('3集', { fusionWorkspace }), formOf('9集', { fusionWorkspace })]).toEqual([last, '微短剧剧本'])

  const told = (title: string, summary = '') =>
    formOf('60集', { chapters: [aChapter({ id: '第2集', title, summary })] }) === last
  const ends = [told('第2集：大结局'), told('第2集：归航', '船靠岸。（全剧终）'), told('第2集', '大结局：船靠岸。')]
  const others = [told('第2集：终章前夜'), told('第2集', '她记得原著大结局。'), told('第2集', '两人合唱《终章》。')]
  const before = [told('第2集：大结局（上）'), told('第2集', '船靠岸。下集：大结局'), told('第2集：大结局（下）')]
  expect([ends, others, before]).toEqual([Array(3).fill(true), Array(3).fill(false), [false, false, true]])
})

test('the books of the pool share its room', () => {
  const documents = Object.entries({ 乙: 2, 丙: 2, 丁: 1 }).flatMap(([work, count]) =>
    Array.from({ length: count }, (_, index) => documentOf(work, { id: work + index, summary: '桥'.repeat(700) })),
  )
  const { referenceBeatPoolContext } = buildReferenceContext(ids, works, documents)
  expect(referenceBeatPoolContext.match(/^【.】$/gm)).toEqual(['【乙】', '【丙】', '【丁】'])
})

test('the novel that a drama retells is its original, and that of an original fusion a reference', () => {
  const board = { ...aBoard(), selectedReferenceWorkIds: ids.slice(0, 1) }
  const rolesIn = (adaptationMode: FusionWorkspaceState['adaptationMode']) =>
    buildSelectedReferenceWorksPayload(ids.slice(0, 2), works, {
      ...board,
      adaptationRunId: 'run',
      adaptationMode,
    }).map(({ referenceRole, adaptationRunId = '' }) => referenceRole + adaptationRunId)
  expect(rolesIn('faithful-adaptation')).toEqual(['originalrun', 'beat-pool'])
  expect(rolesIn('original-fusion')).toEqual(['main-style', 'beat-pool'])
})

test('a selection whose main style is gone takes no other for it', () => {
  const selected = ['gone', ...ids.slice(1, 3)]
  const { selectedReferenceWorks } = buildReferenceContext(selected, works, [])
  expect(selectedReferenceWorks.map(({ referenceRole }) => referenceRole)).toEqual(['beat-pool', 'beat-pool'])
  expect(buildReferenceUsageLabel(selected, works)).toBe('本次使用知识来源：桥段池 2 本')
})

test.each([
  ['帮我降低这段的AI感', true, false],
  ['AI味太重，请消除', true, false],
  ['继续生成B07', false, true],
  ['分镜请接着写', false, true],
  ['精细分镜停在B04了，继续', false, true],
  ['继续', false, false],
  ['继续写他们在B2车库的对峙', false, false],
  ['分镜只写到B07，请你继续', false, true],
  ['从B12开始继续生成后面的精细分镜', false, true],
  ['去掉AI写作痕迹', true, false],
  ['他要去B2，接着他们吵起来', false, false],
  ['继续写分镜师的独白', false, false],
  ['让林舟说他要去AI公司，改一下这句', false, false],
  ['让主角消除AI的威胁', false, false],
])('the intents of %s', (message, humanizes, continues) => {
  expect(SHORT_DRAMA_HUMANIZE_INTENT_RE.test(message)).toBe(humanizes)
  expect(FINE_STORYBOARD_CONTINUATION_INTENT_RE.test(message)).toBe(continues)
})

test('the plot of a work is no style', () => {
  const plot = documentOf('甲', { sourceType: 'reference-summary', summary: '逐章情节', metadata: { plotOnly: true } })
  expect(buildReferenceContext([ids[0]!], works, [plot]).referenceStyleContext).toBe('')
})

test('a document that names its work by id serves no other work of that title', () => {
  const document = documentOf('甲', { summary: '别家文风', metadata: { sourceTitle: '甲', referenceWorkId: 'id-乙' } })
  expect(buildReferenceContext(['id-甲'], works, [document]).referenceStyleContext).toBe('')
  expect(buildReferenceContext(['id-乙'], works, [document]).referenceStyleContext).toContain('别家文风')
})
