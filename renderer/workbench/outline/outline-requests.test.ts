import { auditMaterial } from '@renderer/ai/context/audit-material'
import { cardMaterial } from '@renderer/ai/context/card'
import { buildInspirationContext } from '@renderer/ai/inspiration-pack'
import { startStore } from '@renderer/testing/store-fixture'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { CONSTRAINT_MARK } from '@shared/knowledge/constraints'
import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  anOutlineItem,
  aPayload,
  aProject,
  aVolume,
} from '@shared/testing/builders'
import { expect, it } from 'vitest'
import {
  buildBatchRequest,
  buildItemEnhanceRequest,
  buildItemRequest,
  buildVolumeEnhanceRequest,
} from './outline-requests'

it('tells the AI of chapters that were written without a plan, in their place', async () => {
  const written = { summary: '从《雾港.txt》导入，约 4 字。', content: '<p>船开了。</p>' }
  const chapters = [
    aChapter({ title: '第一章', outlineItemId: 'o1', content: '<p>灯灭了。</p>' }),
    aChapter({ id: 'c2', title: '第八章', ...written }),
    aChapter({ id: 'c3', title: '第9章', content: '' }),
  ]
  const outlineItems = [anOutlineItem({ title: '第一章' }), anOutlineItem({ id: 'o3', title: '第三章' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context.outlineTitles).toEqual(['第一章', '第八章', '第三章'])
  expect(context.currentVolumeOutlineItems?.[1]).toMatchObject({ title: '第八章', summary: '船开了。', status: 'done' })
})

it.each([
  ['第20章 第21章', '第18章 第19章 第20章 第21章'],
  ['第1章 第2章 第20章', '第1章 第2章 第18章 第19章 第20章'],
  ['归航', '第18章 第19章 归航'],
])('goes on behind the last plot of a volume of which no chapter was planned: %s', async (planned, told) => {
  const outlineItems = planned.split(' ').map((title) => anOutlineItem({ id: title, title }))
  const chapters = ['第18章', '第19章'].map((title) => aChapter({ id: title, title, content: '<p>灯灭了。</p>' }))
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context.outlineTitles).toEqual(told.split(' '))
})

it('tells a volume that was written without any plan before the plan of the next one', async () => {
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2' })]
  const outlineItems = [anOutlineItem({ title: '归航', volumeId: 'v2' })]
  const chapters = [aChapter({ title: '夜渡', content: '<p>灯灭了。</p>' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes }))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[1]!)
  expect(context.outlineTitles).toEqual(['夜渡', '归航'])
})

it('tells new plots how the last chapter before them ends, whatever was planned', async () => {
  const texts = { 第1章: '灯灭了。', 第2章: '两人都死了。', 求月票: '谢谢。', 第3章: '', 第4章: '船开了。' }
  const chapters = Object.entries(texts).map(([title, text]) =>
    aChapter({ id: title, title, volumeId: title === '第4章' ? 'v2' : 'v1', content: text && `<p>${text}</p>` }),
  )
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2' })]
  const { store } = await startStore(aPayload({ chapters, outlineVolumes }))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context).toMatchObject({ chapterTitle: '第2章', chapterContent: '两人都死了。' })
  expect(context.outlineTitles).toEqual(['第1章', '第2章'])
})

it('takes what the author says to his readers for no chapter, also where he speaks of the story’s people', async () => {
  const texts = {
    第1章: '灯灭了。',
    第2章: '船开了。',
    第3章: '她死了。',
    说两句心里话: '谢谢大家。',
    关于结局: '不少读者问起，林晚非死不可。',
  }
  const chapters = Object.entries(texts).map(([title, text], at) =>
    aChapter({ id: title, title, outlineItemId: at < 3 ? `o${at}` : '', content: `<p>${text}</p>` }),
  )
  const outlineItems = [0, 1, 2, 3].map((at) => anOutlineItem({ id: `o${at}`, title: `第${at + 1}章` }))
  const { store } = await startStore(aPayload({ chapters, outlineItems, characters: [aCharacter()] }))
  store.selectChapter('关于结局')
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context).toMatchObject({ chapterTitle: '第3章', outlineTitles: ['第1章', '第2章', '第3章', '第4章'] })
  expect((await buildItemRequest(store, store.outlineVolumes[0]!)).context.chapterContent).toBe('')
  store.updateChapter('关于结局', { content: '<p>林晚谢谢大家。</p>' })
  expect((await buildBatchRequest(store, store.outlineVolumes[0]!)).context.chapterTitle).toBe('关于结局')
})

it('tells the plan in the order of its chapters', async () => {
  const titles = ['第1章', '第2章', '第3章']
  const outlineItems = titles.map((title) => anOutlineItem({ id: `o${title}`, title }))
  const chapters = ['第1章', '第3章', '第2章'].map((title) =>
    aChapter({ id: title, title, outlineItemId: `o${title}` }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context.outlineTitles).toEqual(['第1章', '第3章', '第2章'])
})

it('tells the AI of all that the author has forbidden', async () => {
  const rules = Array.from({ length: 6 }, (_, index) => aKnowledgeDocument({ id: `k${index}`, ...CONSTRAINT_MARK }))
  const { store } = await startStore(aPayload({ outlineVolumes: [aVolume()] }, { knowledgeDocuments: rules }))
  const { context } = await buildVolumeEnhanceRequest(store, store.outlineVolumes[0]!)
  expect(context.knowledgeDocuments).toHaveLength(6)
})

it('tells the AI how the last volume ended when the next one is planned', async () => {
  const outlineItems = Array.from({ length: 900 }, (_, index) =>
    anOutlineItem({
      id: `o${index}`,
      title: `节点${index}`,
      summary: index === 899 ? '柳十娘沉了船。' : '雨'.repeat(200),
    }),
  )
  const outlineVolumes = [aVolume({ title: '夜航' }), aVolume({ id: 'v2', title: '归航' })]
  const characters = Array.from({ length: 400 }, (_, index) => aCharacter({ id: `r${index}`, name: `客${index}` }))
  const { store } = await startStore(
    aPayload({ outlineItems, outlineVolumes, characters: [...characters, aCharacter({ name: '柳十娘' })] }),
  )
  const planned = await buildBatchRequest(store, store.outlineVolumes[1]!)
  const made = await buildVolumeEnhanceRequest(store, { title: '终航', wordTarget: '', summary: '' }, 'v2')
  for (const { context } of [planned, made]) {
    expect(context.previousVolume).toMatchObject({ title: '夜航' })
    expect(context.previousVolume?.lastOutlineItems.at(-1)).toMatchObject({ summary: '柳十娘沉了船。' })
    expect(context.characters?.[0]).toMatchObject({ name: '柳十娘' })
  }
  expect(planned.context.outlineTitles).toContain('节点899')
})

it('tells a node nothing that lies behind it, also before it has a chapter, and a volume how the next one begins', async () => {
  const chapters = [1, 3, 5].map((number) =>
    aChapter({
      ...{ id: `c${number}`, title: `第${number}章`, content: '<p>船开了。</p>' },
      outlineItemId: number < 5 ? `o${number}` : '',
    }),
  )
  const outlineVolumes = [aVolume({ title: '夜航' }), aVolume({ id: 'v2', title: '归航' })]
  const outlineItems = [1, 2, 3, 4].map((number) =>
    anOutlineItem({
      id: `o${number}`,
      title: `第${number}章`,
      volumeId: number < 4 ? 'v1' : 'v2',
      summary: '林晚过江。',
    }),
  )
  const plotThreads = [1, 3].map((number) => ({ title: `线${number}`, openedInChapterId: `c${number}` }))
  const { store } = await startStore(
    aPayload({ chapters, outlineVolumes, outlineItems, plotThreads, characters: [aCharacter()] }),
  )
  const toldOf = async (number: number) => {
    const item = store.outlineItems[number - 1]!
    const { context } = await buildItemEnhanceRequest(store, item, item.id)
    return { threads: context.plotThreads?.map(({ title }) => title), ...context.passagesAbout }
  }
  expect(await Promise.all([2, 3].map(toldOf))).toEqual([
    { threads: ['线1'], plan: '第2章\n\n林晚过江。', until: 'c1' },
    { threads: ['线1', '线3'], plan: '第3章\n\n林晚过江。', until: 'c3', chapterId: 'c3' },
  ])
  const fresh = { ...store.outlineItems[0]!, title: '第5章：来信', summary: '' }
  expect((await buildItemEnhanceRequest(store, fresh)).context.passagesAbout).toMatchObject({ chapterId: 'c5' })
  const saved = store.createOutlineItem(fresh)
  // Its author says that it tells something else.
  store.updateChapter('c5', { outlineItemId: '' })
  expect((await buildItemEnhanceRequest(store, fresh, saved)).context.passagesAbout?.chapterId).toBeUndefined()
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context.nextVolume).toMatchObject({ title: '归航', firstOutlineItems: [{ title: '第4章' }] })
})

it('tells where a node stands, under the numbers of today, and a plot of one sentence once', async () => {
  const titles = ['第1章', '第2章', '第3章']
  const outlineItems = titles.map((title, at) =>
    anOutlineItem({ id: `o${at}`, title, conflict: '船沉了', summary: '船沉了。' }),
  )
  const chapters = [aChapter({ title: '第2章', outlineItemId: 'o0' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }))
  const form = outlineItems[0]!
  const placeOf = async (title: string, ...ids: string[]) => {
    const { context } = await buildItemEnhanceRequest(store, { ...form, title }, ...ids)
    expect(context.currentVolumeOutlineItems?.[0]).toMatchObject({ conflict: '', summary: '船沉了。' })
    return context.userPrompt?.match(/（(.*?)）/)?.[1]
  }
  expect(await placeOf('第2章', 'o1')).toBe('在《第2章》之后、《第4章》之前')
  expect(await placeOf('夜渡', '', 'o1')).toBe('在《第3章》之后、《第4章》之前')
  expect(await placeOf('第1章：夜渡')).toBe('在《第2章》之后、《第3章》之前')
  expect(await placeOf('夜渡')).toBe('在《第4章》之后')
})

it('tells the plan as it was written, in chapters as long as the others, and where the text may have left it', async () => {
  const titles = ['第1章', '第2章', '第3章', '第4章']
  const outlineItems = titles.map((title, at) =>
    anOutlineItem({ id: `o${at}`, title, wordTarget: '2000', summary: '王虎死了。', conflict: '王虎必须死' }),
  )
  const told = { summary: '王虎逃走了。', summarySource: sourceMarkOf('他逃了。') }
  const chapters = titles.map((title, at) =>
    aChapter({
      ...(at < 2 && told),
      id: `c${at}`,
      title,
      outlineItemId: `o${at}`,
      content: at < 3 ? '<p>他逃了。</p>' : '',
    }),
  )
  const outdated = { humanized: [], outgrown: [], storyboards: [], reviews: [], summaries: ['c1'] }
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }), {
    listOutdated: async () => ({ success: true, ...outdated }),
  })
  const left = { wordTarget: '2000', summary: '（原计划，正文可能已改）王虎死了。' }
  const plan = [{ summary: '王虎逃走了。', conflict: '' }, left, left, { summary: '王虎死了。' }]
  const item = { ...outlineItems[3]!, title: '第5章' }
  const batch = await buildBatchRequest(store, aVolume())
  for (const { context } of [batch, await buildItemEnhanceRequest(store, item)])
    expect(context.currentVolumeOutlineItems).toMatchObject(plan)
  const statuses = batch.context.currentVolumeOutlineItems?.map(({ status }) => status)
  expect(statuses).toEqual(['done', 'done', 'done', 'planned'])
  expect((await buildVolumeEnhanceRequest(store, aVolume({ id: '' }))).context.previousVolume).toMatchObject({
    lastOutlineItems: plan,
  })
  store.selectChapter('c3')
  const inspiration = buildInspirationContext(store, store.currentProject!, '')
  for (const { outlineItems } of [
    await auditMaterial(store, 'p1'),
    await cardMaterial(store, [], []),
    await inspiration,
  ])
    expect(outlineItems?.map(({ summary }) => summary)).toEqual(plan.map(({ summary }) => summary))
})

it('tells whoever plans a drama how each script ends that may have left its plot', async () => {
  const [told, left, blank] = ['王虎逃走了。', '王虎死了。', '王虎回来了。']
  const scripts = [{ summary: told, summarySource: sourceMarkOf('他逃了。') }, {}, { content: '' }]
  const chapters = scripts.map((script, at) =>
    aChapter({ id: `c${at}`, title: `第${at + 1}集`, outlineItemId: `o${at}`, content: '<p>他逃了。</p>', ...script }),
  )
  const outlineItems = [told, left, blank].map((summary, at) =>
    anOutlineItem({ id: `o${at}`, title: `第${at + 1}集`, summary, conflict: '官兵在追。' }),
  )
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }, { projects }))
  const plan = [told, `（原计划，正文可能已改）${left}（正文结尾：他逃了。）`, blank].map((summary, at) => ({
    summary,
    conflict: at === 0 ? '' : '官兵在追。',
  }))
  for (const { context } of [
    await buildBatchRequest(store, store.outlineVolumes[0]!),
    await buildItemRequest(store, store.outlineVolumes[0]!),
    await buildItemEnhanceRequest(store, store.outlineItems[2]!, 'o2'),
  ])
    expect(context.currentVolumeOutlineItems).toMatchObject(plan)
})

it('tells an audit of the whole book what holds at its end, and not where its author is', async () => {
  const outlineVolumes = ['还在牢里。', '出狱一年。'].map((content, at) =>
    aVolume({
      id: `v${at}`,
      workflowDocuments: [{ key: 'current_status', title: '项目概况', content, updatedAt: '' }],
    }),
  )
  const chapters = outlineVolumes.map(({ id }) => aChapter({ id, volumeId: id, content: '<p>船开了。</p>' }))
  const { store } = await startStore(aPayload({ chapters, outlineVolumes }))
  store.selectChapter('v0')
  const told = [await auditMaterial(store, 'p1'), await auditMaterial(store, 'p1', '第一卷有没有漏洞？')]
  expect(told.map(({ workflowDocuments: [document] }) => document?.content)).toEqual(['出狱一年。', '还在牢里。'])
})

it('tells of a split chapter what each part tells, and the plan of the other as a plan', async () => {
  const outlineItems = [anOutlineItem({ id: 'o1', title: '第1章：遗嘱', summary: '遗嘱是假的。' })]
  const half = { outlineItemId: 'o1', content: '<p>他逃了。</p>' }
  const chapters = [
    aChapter({
      ...half,
      id: 'c1',
      title: '第1章：遗嘱',
      summary: '遗嘱不见了。',
      summarySource: sourceMarkOf('他逃了。'),
    }),
    aChapter({ ...half, id: 'c2', title: '第2章：遗嘱（下）' }),
  ]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }))
  const { outlineItems: told } = await auditMaterial(store, 'p1')
  expect(told).toMatchObject([{ summary: '遗嘱不见了。\n（原计划，正文可能已改）遗嘱是假的。' }])
})

it('tells whoever plans the last episode of a drama that it is the last', async () => {
  const titles = ['第1集', '第2集', '第3集']
  const outlineItems = titles.map((title) => anOutlineItem({ id: title, title }))
  const outlineVolumes = [aVolume({ wordTarget: '3集' })]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters: [], outlineItems, outlineVolumes }, { projects }))
  const volume = store.outlineVolumes[0]!
  const enhance = (at: number) => buildItemEnhanceRequest(store, store.outlineItems[at]!, store.outlineItems[at]!.id)
  const forms = async (...requests: Promise<{ context: { workForm?: string } }>[]) =>
    (await Promise.all(requests)).map(({ context }) => context.workForm)
  const last = '微短剧剧本（共 3 集，第3集是最后一集）'
  expect(await forms(enhance(1), enhance(2), buildBatchRequest(store, volume))).toEqual([
    '微短剧剧本',
    last,
    '微短剧剧本',
  ])
  store.deleteOutlineItem('第3集')
  expect(await forms(buildItemRequest(store, volume), buildBatchRequest(store, volume))).toEqual([last, last])
})
