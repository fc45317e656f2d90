import { volumeOfNumber } from '@renderer/store/item-places'
import { settle, useFakeClock } from '@renderer/store/testing'
import { startStore } from '@renderer/testing/store-fixture'
import { withOrigin } from '@shared/assistant/proposal-origin'
import { normalizeGlobalAssistantProposal, takeInProposal } from '@shared/assistant/proposals'
import { bookOf } from '@shared/chapters/book'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { createUnifiedPatch } from './patch'
import { PROPOSAL_LISTS } from './proposal-lists'
import { keepReplaced, keptTexts } from './replaced-texts'
import {
  buildReviewFiles,
  findLosses,
  findNeeded,
  findNewItems,
  rebasedDraft,
  withoutFiles,
  withTellers,
  writeBack,
} from './review-files'

useFakeClock()

async function review(lists: object) {
  const { store } = await startStore()
  const tags = [{ label: '隐忍', tone: 'danger' as const }]
  const id = store.createCharacter({ name: '林晚', role: '女主', description: '旧人设', tags })
  store.createOutlineItem({ title: '第3集：旧', summary: '旧梗概' })
  const proposal = normalizeGlobalAssistantProposal(lists)!
  const heroine = () => store.characters.find((character) => character.id === id)
  return { store, proposal, files: buildReviewFiles(store, proposal, {}), heroine, tags }
}

test('an edited update changes only what it says, and empties what the author has emptied', async () => {
  const { store, files, heroine, tags } = await review({
    characterUpdates: [{ matchName: '林晚', reason: '改', description: '新人设' }],
    outlineUpdates: [{ matchTitle: '第3集：旧', reason: '改', conflict: '她要账本', summary: '新梗概' }],
  })
  const [person, episode] = files.map(({ id }) => id)
  const [personText = '', episodeText = ''] = files.map(({ newText }) => newText)
  const withoutSummary = { [episode!]: episodeText.replace('新梗概', '') }
  expect(() => writeBack(store, files, withoutSummary)).toThrow('第3集：旧：“摘要”不能为空')
  writeBack(store, files, { [person!]: `${personText}\n第二行`, [episode!]: episodeText.replace('她要账本', '') })
  expect(heroine()).toMatchObject({ role: '女主', description: '新人设\n第二行', tags })
  expect(store.outlineItems.at(-1)).toMatchObject({ title: '第3集：旧', conflict: '', summary: '新梗概' })
  await settle()
})

test('a constraint is shown in words, counts as the author has changed them, and gives way to a later one of its title', async () => {
  const { store, files } = await review({
    constraintCreates: [{ title: '不死人', content: '前十章不死人', scope: 'project', weight: 'core', locked: true }],
  })
  const [{ id, newText } = { id: '', newText: '' }] = files
  expect(newText).toContain('适用范围：整个项目\n权重：核心\n锁定：是')
  writeBack(store, files, { [id]: newText.replace('核心', '重要').replace('锁定：是', '锁定：否') })
  expect(store.projectConstraints[0]?.metadata).toMatchObject({ scope: 'project', weight: 'important', locked: false })
  const later = normalizeGlobalAssistantProposal({ constraintCreates: [{ title: '不死人', content: '谁都可以死' }] })
  const [update] = buildReviewFiles(store, later, {})
  expect(update).toMatchObject({ action: 'update', replaced: [{ field: 'content', now: '前十章不死人' }] })
  writeBack(store, [update!], {})
  const metadata = { scope: 'project', weight: 'important', locked: false }
  expect(store.projectConstraints).toMatchObject([{ title: '不死人', content: '谁都可以死', metadata }])
  await settle()
})

test('a constraint in which a word changes replaces nothing, unless somebody has changed it since', async () => {
  const { store } = await startStore()
  const content = '前十章不死人，第十一章起主角可以失去一个同伴。'
  store.upsertProjectConstraint({ title: '不死人', content })
  const given = { constraintCreates: [{ title: '不死人', content: content.replace('一个', '两个') }] }
  const proposal = normalizeGlobalAssistantProposal(withOrigin(given, 'r1', store))!
  const [update] = buildReviewFiles(store, proposal, {})
  expect(update).toMatchObject({ action: 'update', replaced: [] })
  store.upsertProjectConstraint({ id: update!.target!.id, title: '不死人', content: `${content}他不能是沈舟。` })
  expect(buildReviewFiles(store, proposal, {})[0]).toMatchObject({ replaced: [{ field: 'content' }] })
})

test('a character that is given another name stays known by the one that the book has', async () => {
  const { store, files, heroine, tags } = await review({
    characterUpdates: [{ matchName: '林晚', reason: '改', name: '沈晚秋' }],
  })
  store.updateChapterContent('<p>林晚上了船。</p>')
  writeBack(store, files, {})
  expect(heroine()).toMatchObject({ name: '沈晚秋', tags: [...tags, { label: '别名：林晚' }] })
})

test.each([
  [['果断'], ['别名：小晚', '角色形态:human', '飞书·1234abcd', '果断']],
  [
    ['果断', '别名：晚晚', '角色形态:animal'],
    ['飞书·1234abcd', '果断', '别名：晚晚', '角色形态:animal'],
  ],
])('a character that is given the tags %s has %s', async (given, tags) => {
  const { store } = await startStore()
  const held = ['隐忍', '别名：小晚', '角色形态:human', '飞书·1234abcd']
  store.createCharacter({ name: '林晚', tags: held.map((label) => ({ label })) })
  const lists = { characterUpdates: [{ matchName: '林晚', reason: '改', tags: given }] }
  const files = buildReviewFiles(store, normalizeGlobalAssistantProposal(lists), {})
  const { id, newText } = files[0]!
  expect(newText).toMatch(/画面形态：(?:人|动物)/)
  expect(newText).not.toContain('角色形态')
  // Also once the author has edited the text.
  writeBack(store, files, { [id]: `${newText}，会水` })
  expect(store.characters[0]?.tags.map(({ label }) => label)).toEqual(tags)
  expect(store.characters[0]?.removedLabels).not.toContain('角色形态:human')
  await settle()
})

test('an edit takes in what its record has become meanwhile', async () => {
  const { store, proposal, files, heroine } = await review({
    characterUpdates: [{ matchName: '林晚', reason: '改', description: '新人设' }],
  })
  const { id, newText: base } = files[0]!
  const draft = { base, text: base.replace('新人设', '我写的人设') }
  store.updateCharacter(heroine()!.id, { role: '反派' })
  const [file] = buildReviewFiles(store, proposal, {})
  writeBack(store, [file!], { [id]: rebasedDraft(file!, draft) })
  expect(heroine()).toMatchObject({ role: '反派', description: '我写的人设' })
})

test('only what a proposal has known goes without a question', async () => {
  const { store } = await startStore()
  const [edited, untouched] = ['白鸟崖', '灯塔'].map((title) => store.createWorldviewEntry({ title, content: '旧' }))
  const heroine = store.createCharacter({ name: '林晚', role: '女主', tags: [{ label: '冷' }] })
  store.createCharacter({ name: '陈伯', description: '摆渡四十年。' })
  const update = (matchTitle: string) => ({ matchTitle, reason: '改', content: '新' })
  const lists = {
    worldviewUpdates: ['白鸟崖', '灯塔'].map(update),
    characterCreates: [
      { name: '林晚', description: '会水', tags: ['快'] },
      { name: '陈伯', description: '左耳听不见。' },
    ],
  }
  const proposal = withOrigin(normalizeGlobalAssistantProposal(lists)!, 'reply', store.currentWorkspace)
  store.updateWorldviewEntry(edited!, { title: '白鸟崖（旧称）', content: '作者写的' })
  const files = buildReviewFiles(store, proposal, {})
  expect(findLosses(files, {})).toEqual([
    { name: '白鸟崖（旧称）', isDeletion: false, texts: ['作者写的'] },
    { name: '陈伯', isDeletion: false, texts: ['摆渡四十年。'] },
  ])
  const [first] = files
  expect(findLosses(files.slice(0, 1), { [first!.id]: first!.newText.replace('新', '作者写的') })).toEqual([])
  writeBack(store, files, {})
  expect(store.worldviewEntries.find(({ id }) => id === untouched)).toMatchObject({ content: '新' })
  expect(store.characters.find(({ id }) => id === heroine)).toMatchObject({
    description: '会水',
    tags: [{ label: '冷' }, { label: '快' }],
  })
  await settle()
})

test.each(['novel', 'short-drama'] as const)(
  'an update keeps the number that its unit has got since, in a %s',
  async (projectKind) => {
    const unit = projectKind === 'novel' ? '章' : '集'
    const outlineItems = ['葬礼', '遗嘱'].map((name, at) =>
      anOutlineItem({ id: name, title: `第${at + 1}${unit}：${name}` }),
    )
    const { store } = await startStore(aPayload({ outlineItems }, { projects: [aProject({ projectKind })] }))
    const outlineUpdates = [
      { matchTitle: `第2${unit}：遗嘱`, reason: '改', title: `第2${unit}：钟表铺`, summary: '新' },
    ]
    const proposal = withOrigin(normalizeGlobalAssistantProposal({ outlineUpdates })!, 'reply', store.currentWorkspace)
    store.updateOutlineItem('遗嘱', { title: `第3${unit}：遗嘱` })
    writeBack(store, buildReviewFiles(store, proposal, {}), {})
    expect(store.outlineItems[1]).toMatchObject({ title: `第3${unit}：钟表铺`, summary: '新' })
    await settle()
  },
)

test('a text that mostly goes is asked about, and can be put back', async () => {
  const { store } = await startStore()
  const description = '雾港报社记者，追查沉船案十年，左眉有疤，认死理。'
  const id = store.createCharacter({ name: '林晚', role: '女主', description })
  const review = (text: string) => {
    const lists = { characterUpdates: [{ matchName: '林晚', reason: '补一句', description: text }] }
    const proposal = withOrigin(normalizeGlobalAssistantProposal(lists)!, 'reply', store.currentWorkspace)
    return buildReviewFiles(store, proposal, {})
  }
  expect(findLosses(review(`她会潜水。${description.replace('左眉', '右眉')}`), {})).toEqual([])
  const files = review('她会潜水。')
  expect(files[0]?.replaced).toMatchObject([{ now: description, own: '她会潜水。' }])
  expect(findLosses(files, {})).toEqual([{ name: '林晚', isDeletion: false, texts: [description] }])
  expect(findLosses(files, { [files[0]!.id]: files[0]!.newText.replace('她会', `${description}她会`) })).toEqual([])
  keepReplaced(store, [{ category: files[0]!.list.category, ids: [id] }], () => writeBack(store, files, {}))
  expect(keptTexts(store)).toMatchObject([{ title: '林晚', label: '简介', text: description }])
  keptTexts(store)[0]?.putBack?.()
  expect(store.characters.find((character) => character.id === id)).toMatchObject({ role: '女主', description })
  expect(keptTexts(store)).toMatchObject([{ text: '她会潜水。' }])
  await settle()
})

test('a plot that gets its former number back is in its former place', async () => {
  const titles = ['第1章：甲', '第2章：乙', '第3章：丙']
  const { store } = await startStore(
    aPayload({ outlineItems: titles.map((title) => anOutlineItem({ id: title, title })) }),
  )
  const lists = { outlineUpdates: [{ matchTitle: '第1章：甲', title: '第4章：甲', reason: '后移' }] }
  const files = buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {})
  const written = [{ category: files[0]!.list.category, ids: ['第1章：甲'] }]
  keepReplaced(store, written, () => writeBack(store, files, {}))
  expect(store.outlineItems.map(({ title }) => title)).toEqual(['第2章：乙', '第3章：丙', '第4章：甲'])
  keptTexts(store)[0]?.putBack?.()
  expect(store.outlineItems.map(({ title }) => title)).toEqual(titles)
  await settle()
})

test('a long plan that is written over can be put back whole', async () => {
  const plots = Array.from({ length: 160 }, (_, at) => ({
    id: `o${at}`,
    conflict: `旧冲突${at}`,
    summary: `旧梗概${at}`,
  }))
  const { store } = await startStore(aPayload({ outlineItems: plots.map(anOutlineItem) }))
  const [category] = PROPOSAL_LISTS.flatMap((list) => (list.key === 'outlineUpdates' ? list.category : []))
  keepReplaced(store, [{ category: category!, ids: plots.map(({ id }) => id) }], () => {
    for (const { id } of plots) store.updateOutlineItem(id, { conflict: '新冲突', summary: '新梗概' })
  })
  for (const { putBack } of keptTexts(store)) putBack?.()
  expect(store.outlineItems).toMatchObject(plots)
  await settle()
})

test('of namesakes the author chooses one, and an alias leads to its only bearer', async () => {
  const { store } = await startStore()
  const [written, empty] = ['沈府丫鬟', '待补充'].map((description) =>
    store.createCharacter({ name: '小翠', role: '', description }),
  )
  store.createCharacter({ name: '沈舟', description: '待补充', tags: [{ label: '别名：沈砚' }] })
  const lists = {
    characterCreates: [{ name: '沈砚', description: '船夫' }],
    characterDeletes: [{ matchName: '小翠', reason: '空卡' }],
  }
  const proposal = withOrigin(normalizeGlobalAssistantProposal(lists)!, 'reply', store.currentWorkspace)
  const [boatman, open] = buildReviewFiles(store, proposal, {})
  expect(boatman).toMatchObject({ action: 'update', target: { title: '沈舟' }, replaced: [] })
  expect(open).toMatchObject({ canApply: false, namesakes: [{ place: '没有内容' }, { place: '沈府丫鬟' }] })
  const chosen = buildReviewFiles(store, proposal, { [open!.id]: empty! })
  expect(findLosses(chosen, {})).toEqual([{ name: '小翠（没有内容）', isDeletion: true, texts: [] }])
  writeBack(store, chosen, {})
  expect(store.characters).toMatchObject([{ name: '沈舟', description: '船夫' }, { id: written }])
  await settle()
})

test('a numbered chapter follows the one before it, wherever the author writes', async () => {
  const { store } = await startStore()
  const [first] = store.outlineVolumes
  const second = store.createOutlineVolume({ title: '潮落' })
  for (const [title, volumeId] of [
    ['第15章：夜', first!.id],
    ['第30章：雾', second],
    ['第32章：灯', second],
    ['尾声', second],
  ] as const)
    store.createOutlineItem({ title, volumeId })
  const titles = ['第31章：归途', '第33章：岸', '楔子']
  const feast = { title: '夜宴', summary: '人到齐了', volume: '潮落' }
  const lists = { outlineCreates: [...titles.map((title) => ({ title, summary: '船回来了' })), feast] }
  const files = buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {})
  expect(files[0]?.texts).toMatchObject({ volume: '第二卷：潮落' })
  writeBack(store, files, {})
  const order = ['子', '15', '30', '31', '32', '33', '宴', '声']
  expect(store.outlineItems.map(({ title }) => title.slice(1, 3))).toEqual(order)

  const again = { outlineCreates: [{ title: '第三十一章 归途', summary: '船没有回来' }] }
  const [known] = buildReviewFiles(store, normalizeGlobalAssistantProposal(again)!, {})
  expect(known).toMatchObject({ action: 'update', replaced: [{ field: 'summary', now: '船回来了' }] })
  expect(known?.texts.title).toBe('第31章：归途')
  const renumbered = { outlineUpdates: [{ matchTitle: '第31章 歸途', title: '第三十一章 归途', reason: '统一写法' }] }
  const [renamed] = buildReviewFiles(store, normalizeGlobalAssistantProposal(renumbered)!, {})
  expect(renamed?.texts.title).toBe('第三十一章 归途')
  await settle()
})

test('new plots follow the one before them where nobody moves the others on', async () => {
  const titles = ['第1章：甲', '第2章：乙', '第3章：丙', '第4章：丁']
  const { store } = await startStore(aPayload({ outlineItems: titles.map((title) => anOutlineItem({ title })) }))
  const lists = { outlineCreates: ['第2章：新', '第3章：又'].map((title) => ({ title, summary: '插进来的' })) }
  writeBack(store, buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {}), {})
  expect(store.outlineItems.map(({ title }) => title.slice(-1)).join('')).toBe('甲新又乙丙丁')
  await settle()
})

test('what is planned without a number for an imported book belongs to the volume in which that ends', async () => {
  const outlineVolumes = ['v1', 'v2'].map((id) => aVolume({ id }))
  const chapters = outlineVolumes.map(({ id }) =>
    aChapter({ id: `${id}-c`, volumeId: id, title: '第1章', content: '<p>雨。</p>' }),
  )
  const { store } = await startStore(aPayload({ outlineVolumes, chapters }))
  const lists = { outlineCreates: [{ title: '尾灯', summary: '灯灭了' }] }
  writeBack(store, buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {}), {})
  expect(store.outlineItems).toMatchObject([{ title: '尾灯', volumeId: 'v2' }])
  await settle()
})

test('a new episode goes into the group that its title promises it to, though that is still empty', async () => {
  const outlineVolumes = ['第1-3集', '第4-6集', '第7-9集'].map((title) => aVolume({ id: title, title }))
  const outlineItems = [anOutlineItem({ volumeId: '第1-3集', title: '第3集：验尸' })]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ outlineVolumes, outlineItems }, { projects }))
  const lists = { outlineCreates: [{ title: '第5集：对质', summary: '两人绝交' }] }
  writeBack(store, buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {}), {})
  expect(store.outlineItems.at(-1)).toMatchObject({ title: '第5集：对质', volumeId: '第4-6集' })
  // The first group has one more by now.
  store.createOutlineItem({ title: '第4集：夜宴', volumeId: '第1-3集' })
  expect([4, 5].map((number) => volumeOfNumber(store, number)?.id)).toEqual(['第1-3集', '第4-6集'])
  // The number with which the next group begins ends the one before it, as by hand.
  store.createOutlineItem({ title: '第7集：出海', volumeId: '第7-9集' })
  expect([7, 8].map((number) => volumeOfNumber(store, number)?.id)).toEqual(['第4-6集', '第7-9集'])
  await settle()
})

test('a port and the guild that is called after it are two entries, also when one is written first', async () => {
  const { store, proposal, files } = await review({
    worldviewCreates: ['地理', '势力'].map((type) => ({ title: '盐港', type, content: `${type}的盐港` })),
  })
  writeBack(store, files.slice(0, 1), {})
  const [port, guild] = buildReviewFiles(store, proposal, {})
  expect([port?.action, guild?.action]).toEqual(['update', 'create'])
})

test('two new items for one episode make one, with both texts', async () => {
  const { store, files } = await review({
    outlineCreates: ['第8集：甲', '第八集：乙'].map((title) => ({ title, summary: title })),
  })
  writeBack(store, files, {})
  expect(store.outlineItems.slice(-1)).toMatchObject([{ title: '第8集：甲', summary: '第8集：甲\n第八集：乙' }])
  expect(store.outlineItems).toHaveLength(2)
})

test('a new outline item goes into the volume that it names, and else into that of the open chapter', async () => {
  const { store } = await startStore()
  const opened = store.outlineVolumes[0]!.id
  const [second, third] = ['潮落', '归航'].map((title) => store.createOutlineVolume({ title }))
  store.createOutlineItem({ title: '尾声', summary: '灯灭了' })
  const review = (volume?: string) => {
    const lists = { outlineCreates: [{ title: '尾声', summary: '船回来了', volume }] }
    return buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {})
  }
  const [named] = review('第2卷')
  expect(named).toMatchObject({ action: 'create', newText: expect.stringContaining('所属：第二卷：潮落\n') })
  writeBack(store, [named!], {})
  const [edited] = review('归航')
  writeBack(store, [edited!], { [edited!.id]: edited!.newText.replace('船', '人') })
  expect(store.outlineItems.map(({ volumeId, summary }) => [volumeId, summary])).toEqual([
    [opened, '灯灭了'],
    [second, '船回来了'],
    [third, '人回来了'],
  ])
  expect(review()[0]?.target?.record).toMatchObject({ volumeId: opened })
  await settle()
})

test('what a request said beside a plan is no part of it, and no change that somebody made since', async () => {
  const { store } = await startStore()
  const id = store.createOutlineItem({ title: '第1章：渡口', summary: '林晚捞起一盏河灯。' })
  const aside = '（正文中是“第2章：河灯”）（原计划，正文可能已改）'
  const told = { outlineItems: [{ id, title: '第1章：渡口', summary: `${aside}林晚捞起一盏河灯。` }] }
  const update = {
    matchTitle: '第1章：渡口',
    reason: '改名',
    summary: `${aside}林夜捞起一盏河灯。（正文结尾：灯灭了（熄）。）`,
  }
  const draft = withOrigin({ outlineUpdates: [update] }, 'r1', told)
  const files = buildReviewFiles(store, normalizeGlobalAssistantProposal(draft)!, {})
  expect(files[0]?.replaced).toEqual([])
  writeBack(store, files, {})
  expect(store.outlineItems[0]?.summary).toBe('林夜捞起一盏河灯。')
  await settle()
})

test('a plan in two volumes brings both into a work that has but its first', async () => {
  const { store } = await startStore()
  const outlineCreates = ['第一卷：夜航', '第一卷：夜航', '第二卷：归航', '第二卷：归航'].map((volume, at) => ({
    ...{ title: `第${at + 1}章：其${at}`, summary: `事${at}` },
    volume,
  }))
  const files = buildReviewFiles(store, normalizeGlobalAssistantProposal({ outlineCreates })!, {})
  expect(files.map(({ texts }) => texts.volume)).toEqual(outlineCreates.map(({ volume }) => volume))
  writeBack(store, files, {})
  const [first, second] = store.outlineVolumes
  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(['夜航', '归航'])
  expect(store.outlineItems.map(({ volumeId }) => volumeId)).toEqual(
    [first, first, second, second].map((one) => one!.id),
  )
  await settle()
})

test.each(['章', '集'])(
  'texts without a plan go along with theirs into its volumes, the second one first: 第1%s',
  async (unit) => {
    const [projectKind, volume] = unit === '章' ? (['novel', '卷'] as const) : (['short-drama', '组'] as const)
    const chapters = [1, 2, 3, 4].map((number) =>
      aChapter({ id: `c${number}`, title: `第${number}${unit}：旧${number}`, content: '<p>灯灭了。</p>' }),
    )
    const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind })] }))
    const outlineCreates = [1, 2, 3, 4].map((number) => ({
      ...{ title: `第${number}${unit}：新${number}`, summary: `事${number}` },
      volume: number < 3 ? `第一${volume}：夜航` : `第二${volume}：归航`,
    }))
    const proposal = withTellers(store, normalizeGlobalAssistantProposal({ outlineCreates })!)
    for (const name of ['归航', '夜航']) {
      const files = buildReviewFiles(store, proposal, {}).filter(({ texts }) => texts.volume?.includes(name))
      expect(store.episodesMovedBy(findNewItems(store, files, {}))).toEqual([])
      writeBack(store, files, {})
    }
    const inVolumes = store.outlineVolumes.map(({ id, title }) => [
      title,
      ...store.chapters.flatMap((chapter) =>
        chapter.volumeId === id ? `${chapter.title} ${bookOf(store).itemOf(chapter)?.summary}` : [],
      ),
    ])
    expect(inVolumes).toEqual([
      ['夜航', `第1${unit}：旧1 事1`, `第2${unit}：旧2 事2`],
      ['归航', `第3${unit}：旧3 事3`, `第4${unit}：旧4 事4`],
    ])
    await settle()
  },
)

test.each(['novel', 'short-drama'] as const)(
  'each volume of a plan keeps its items and its place, whichever is taken over first: %s',
  async (projectKind) => {
    const [unit, volume] = projectKind === 'novel' ? ['章', '卷'] : ['集', '组']
    const { store } = await startStore(aPayload({}, { projects: [aProject({ projectKind })] }))
    const names = ['夜航', '潮落', '归航']
    const outlineCreates = names.flatMap((name, at) =>
      [1, 2].map((nth) => ({
        title: `第${2 * at + nth}${unit}：${name}${nth}`,
        summary: `${name}${nth}的事`,
        volume: `第${'一二三'[at]}${volume}：${name}`,
      })),
    )
    let proposal = normalizeGlobalAssistantProposal({ outlineCreates })
    for (const name of ['归航', '潮落', '夜航']) {
      const files = buildReviewFiles(store, proposal, {}).filter(({ title }) => title.includes(name))
      expect(files.map(({ texts }) => texts.volume)).toEqual(
        Array(2).fill(outlineCreates[2 * names.indexOf(name)]!.volume),
      )
      writeBack(store, files, {})
      proposal = withoutFiles(proposal!, files)
    }
    const inVolumes = store.outlineVolumes.map(({ id, title }) => [
      title,
      ...store.outlineItems.filter(({ volumeId }) => volumeId === id).map((item) => item.title.slice(-3)),
    ])
    expect(inVolumes).toEqual(names.map((name) => [name, `${name}1`, `${name}2`]))
    await settle()
  },
)

test.each([
  ['novel', '第5章：断刀', 'outlineUpdates', 'matchTitle'],
  ['novel', '第5章：断刀', 'outlineCreates', 'title'],
  ['short-drama', '第5集：断刀', 'outlineUpdates', 'matchTitle'],
  ['short-drama', '第5集：断刀', 'outlineCreates', 'title'],
])(
  'an item stays in its volume when a model names one that there is not: %s %s, %s',
  async (projectKind, title, list, member) => {
    const { store } = await startStore(
      aPayload(
        { outlineItems: [anOutlineItem({ title, summary: '旧' })] },
        { projects: [aProject({ projectKind } as object)] },
      ),
    )
    const given = { [member]: title, volume: '主线', reason: '改', summary: '刀断了' }
    writeBack(store, buildReviewFiles(store, normalizeGlobalAssistantProposal({ [list]: [given] })!, {}), {})
    expect(store.outlineVolumes).toHaveLength(1)
    expect(store.outlineItems).toMatchObject([{ title, summary: '刀断了' }])
    await settle()
  },
)

test('of several items with one title, the one of the named volume is updated, and a new one replaces no other', async () => {
  const { store } = await startStore()
  const last = store.createOutlineVolume({ title: '潮落' })
  const review = (lists: object) => buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {})
  store.createOutlineItem({ title: '尾聲', summary: '船回来了', volumeId: last })
  const [created] = review({ outlineCreates: [{ title: '尾聲', summary: '灯灭了' }] })
  expect(created?.action).toBe('create')
  writeBack(store, [created!], {})
  const update = { matchTitle: '尾聲', reason: '改', summary: '灯亮了' }
  writeBack(store, review({ outlineUpdates: [{ ...update, matchVolume: '第二卷' }] }), {})
  const third = store.createOutlineVolume({ title: '归航' })
  const misplaced = { ...update, matchVolume: '归航' }
  expect(review({ outlineUpdates: [misplaced] })[0]?.canApply).toBe(false)
  store.createOutlineItem({ title: '第9章：渡口', summary: '夜', volumeId: last })
  const [only] = review({ outlineUpdates: [{ ...misplaced, matchTitle: '第9章：渡口' }] })
  expect(only?.target?.record).toMatchObject({ volumeId: last })
  writeBack(store, [only!], {})
  expect(store.outlineItems.some(({ volumeId }) => volumeId === third)).toBe(false)
  expect(store.outlineItems.map(({ volumeId, summary }) => [volumeId === last, summary])).toEqual([
    [false, '灯灭了'],
    [true, '灯亮了'],
    [true, '灯亮了'],
  ])
  await settle()
})

test('a model that knows only the beginning of a text takes nothing of its end', async () => {
  const { store } = await startStore()
  const description = '林晚在雾港长大，母亲留下一本账，上面记着盐帮的每一笔债。她从不上夜船。'
  const id = store.createCharacter({ name: '林晚', description })
  const propose = (text: string) => {
    const lists = { characterUpdates: [{ matchName: '林晚', reason: '改', description: text }] }
    return buildReviewFiles(store, normalizeGlobalAssistantProposal(lists)!, {})
  }
  const shown = description.slice(0, 20).replace('雾港', '渡口')
  expect(propose('渡口…（后略）她怕水。')[0]).toMatchObject({ action: 'update', canApply: false })
  writeBack(store, propose(`${shown}…（后略）她怕水。`), {})
  const written = `${description.replace('雾港', '渡口')}她怕水。`
  expect(store.characters.find((character) => character.id === id)).toMatchObject({ description: written })
  await settle()
})

test('one bad edit stops the whole write-back', async () => {
  const { store, files, heroine } = await review({
    characterDeletes: [{ matchName: '林晚', reason: '重复' }],
    organizationCreates: [{ name: '盐帮', type: '帮派', description: '贩盐' }],
  })
  expect(() => writeBack(store, files, { [files[1]!.id]: '名称：盐帮\n类型：' })).toThrow('盐帮：“类型”不能为空')
  expect(heroine()).toBeDefined()
})

test('a new item for what exists is shown as the update that it is', async () => {
  const { files } = await review({
    outlineCreates: [{ title: '第三集：新', summary: '新梗概' }],
    characterCreates: [{ name: '林晚', description: '新人设' }],
  })
  expect(files.map(({ action }) => action)).toEqual(['update', 'update'])
  expect(createUnifiedPatch(files[1]!)).toMatch(
    /^diff --git a\/大纲\/第一卷：未命名分卷\/1-第三集：新\.md.*\n-摘要：旧梗概\n.*\n\+摘要：新梗概\n$/s,
  )
})

test('a person whose name comes in the other script is the same', async () => {
  const { store } = await startStore()
  store.createCharacter({ name: '陳平安' })
  const proposal = normalizeGlobalAssistantProposal({ characterCreates: [{ name: '陈平安', description: '少年' }] })!
  writeBack(store, buildReviewFiles(store, proposal, {}), {})
  expect(store.characters.filter(({ description }) => description === '少年')).toMatchObject([{ name: '陳平安' }])
  expect(store.characters.filter(({ name }) => name === '陈平安')).toEqual([])
  await settle()
})

test.each([
  ['novel', '章', 'all'],
  ['short-drama', '集', 'all'],
  ['novel', '章', 'alone'],
  ['short-drama', '集', 'alone'],
] as const)(
  'a unit that is inserted gets its number, and those behind it move, also in the next volume: %s%s, %s',
  async (projectKind, unit, chosen) => {
    const ranges = ['第21-22集', '第23-30集']
    const outlineVolumes = ranges.map((title) => aVolume({ id: title, title }))
    const outlineItems = [21, 22, 23].map((number) => {
      const volumeId = ranges[number < 23 ? 0 : 1]
      const texts = { title: `第${number}${unit}：甲${number}`, summary: `甲${number}的剧情` }
      return anOutlineItem({ id: `i${number}`, volumeId, ...texts })
    })
    const projects = [aProject({ projectKind })]
    const { store } = await startStore(aPayload({ outlineVolumes, outlineItems }, { projects }))
    const proposal = takeInProposal(null, {
      outlineCreates: [{ title: `第22${unit}：新来的`, summary: '插进来的剧情' }],
      outlineUpdates: [22, 23].map((number) => ({
        matchTitle: `第${number}${unit}：甲${number}`,
        title: `第${number + 1}${unit}：甲${number}`,
        reason: '顺延',
        ...(number === 23 && { conflict: '新冲突' }),
      })),
    })!
    const files = buildReviewFiles(store, proposal, {})
    const written = files.filter(({ action }) => chosen === 'all' || action === 'create')
    const needed = findNeeded(store, files, written)
    writeBack(store, [...written, ...needed], {})
    expect(store.outlineItems.map(({ title, summary }) => [title, summary])).toEqual([
      [`第21${unit}：甲21`, '甲21的剧情'],
      [`第22${unit}：新来的`, '插进来的剧情'],
      [`第23${unit}：甲22`, '甲22的剧情'],
      [`第24${unit}：甲23`, '甲23的剧情'],
    ])
    expect(store.outlineVolumes.map(({ title }) => title)).toEqual(
      projectKind === 'novel' ? ranges : ['第21-23集', '第24-30集'],
    )
    const left = withoutFiles(proposal, written, needed)
    if (chosen === 'all') return expect(left).toBeNull()
    expect(left?.outlineUpdates).toEqual([{ matchTitle: `第24${unit}：甲23`, reason: '顺延', conflict: '新冲突' }])
    writeBack(store, buildReviewFiles(store, left, {}), {})
    expect(store.outlineItems.map(({ conflict }) => conflict === '新冲突')).toEqual([false, false, false, true])
  },
)

test.each([
  ['novel', ['夜航', '归航'], ['第4章：丁', '第5章：戊'], ['第6章：丁', '第7章：戊']],
  ['short-drama', ['第1-3集', '第4-5集'], ['第4集：丁', '第5集：戊'], ['第6集：丁', '第7集：戊']],
  // Each volume begins with a first chapter of its own, and the author writes in the second.
  ['novel', ['夜航', '归航'], ['第1章：丁', '第2章：戊'], ['第1章：丁', '第2章：戊']],
] as const)(
  'of two new plots in one request, the second ends the volume, whatever moves: %s %j %j',
  async (projectKind, volumes, later, moved) => {
    const unit = projectKind === 'novel' ? '章' : '集'
    const titled = (names: string) => [...names].map((name, at) => `第${at + 1}${unit}：${name}`)
    const [former, now] = [titled('甲乙丙'), titled('甲新乙丙末')]
    const outlineVolumes = volumes.map((title, at) => aVolume({ id: `v${at}`, title }))
    const outlineItems = [former, later].flatMap((titles, at) =>
      titles.map((title) => anOutlineItem({ id: title, volumeId: `v${at}`, title })),
    )
    const chapters = outlineItems.map((item) => aChapter({ ...item, outlineItemId: item.id, content: '<p>雨。</p>' }))
    const projects = [aProject({ projectKind })]
    const { store } = await startStore(aPayload({ outlineVolumes, outlineItems, chapters }, { projects }))
    store.selectChapter(later[1])
    const update = (matchTitle: string, title: string) => ({ matchTitle, title, reason: '顺延' })
    const outlineUpdates = [
      update(former[1]!, now[2]!),
      update(former[2]!, now[3]!),
      ...later.map((title, at) => update(title, moved[at]!)),
    ].filter(({ matchTitle, title }) => matchTitle !== title)
    const outlineCreates = [now[4]!, now[1]!].map((title) => ({ title, summary: '插进来的' }))
    const proposal = normalizeGlobalAssistantProposal({ outlineCreates, outlineUpdates })
    writeBack(store, buildReviewFiles(store, proposal, {}), {})
    expect(store.outlineItems.map(({ volumeId, title }) => volumeId + title)).toEqual([
      ...now.map((title) => `v0${title}`),
      ...moved.map((title) => `v1${title}`),
    ])
    await settle()
  },
)

test('where every volume counts from 1, the next plots all go on from the last one of the volume that is written', async () => {
  const volumes = [6, 4, 3]
  const outlineVolumes = volumes.map((_, at) => aVolume({ id: `v${at}` }))
  const outlineItems = volumes.flatMap((count, volume) =>
    Array.from({ length: count }, (_, at) =>
      anOutlineItem({ id: `i${volume}-${at}`, volumeId: `v${volume}`, title: `第${at + 1}章：旧` }),
    ),
  )
  const chapters = [aChapter({ volumeId: 'v2', title: '第3章：旧' })]
  const { store } = await startStore(aPayload({ outlineVolumes, outlineItems, chapters }))
  const outlineCreates = [4, 5, 6, 7].map((number) => ({ title: `第${number}章：新`, summary: '接着写' }))
  writeBack(store, buildReviewFiles(store, normalizeGlobalAssistantProposal({ outlineCreates }), {}), {})
  expect(store.outlineItems.slice(-4)).toMatchObject(outlineCreates.map(({ title }) => ({ title, volumeId: 'v2' })))
  await settle()
})

test('a plot is inserted among those of written chapters, by either door: its author has numbered these', async () => {
  const names = ['甲', '乙', '丙']
  const outlineItems = names.map((name, at) => anOutlineItem({ id: name, title: `第${at + 1}章：${name}` }))
  const chapters = outlineItems.map(({ id, title }) =>
    aChapter({ id: `c${id}`, title, outlineItemId: id, content: '<p>雾没有散。</p>' }),
  )
  const inserted = { title: '第2章：新', summary: '插进来的' }
  const moved = [2, 3].map((number) => {
    const name = names[number - 1]!
    return { id: name, matchTitle: `第${number}章：${name}`, title: `第${number + 1}章：${name}`, reason: '顺延' }
  })
  const { store: byAssistant } = await startStore(aPayload({ outlineItems, chapters }))
  const proposal = normalizeGlobalAssistantProposal({ outlineCreates: [inserted], outlineUpdates: moved })
  writeBack(byAssistant, buildReviewFiles(byAssistant, proposal, {}), {})
  await settle()
  const { store: byHand } = await startStore(aPayload({ outlineItems, chapters }))
  for (const { id, title } of moved.toReversed()) byHand.updateOutlineItem(id, { title }, { fromForm: true })
  byHand.createOutlineItem(inserted)
  await settle()
  for (const store of [byAssistant, byHand]) {
    expect(store.outlineItems.map(({ title }) => title)).toEqual(['第1章：甲', '第2章：新', '第3章：乙', '第4章：丙'])
    expect(store.chapters.map(({ title, outlineItemId }) => title + outlineItemId)).toEqual(
      names.map((name, at) => `第${at + 1}章：${name}${name}`),
    )
  }
})

test.each([
  [0, ['1葬礼', '2新一', '4遗嘱', '5钟表铺']],
  [1, ['1葬礼', '2遗嘱', '3新二', '5钟表铺']],
])('of two that are inserted, new %s is taken first: the plots stay in their order', async (first, afterFirst) => {
  const outlineItems = ['葬礼', '遗嘱', '钟表铺'].map((name, at) => anOutlineItem({ title: `第${at + 1}集：${name}` }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ outlineItems }, { projects }))
  const lists = {
    outlineCreates: ['第2集：新一', '第3集：新二'].map((title) => ({ title, summary: title })),
    outlineUpdates: [
      { matchTitle: '第2集：遗嘱', title: '第4集：遗嘱', reason: '顺延' },
      { matchTitle: '第3集：钟表铺', title: '第5集：钟表铺', reason: '顺延' },
    ],
  }
  const proposal = normalizeGlobalAssistantProposal(lists)!
  const files = buildReviewFiles(store, proposal, {})
  const [taken] = files.slice(first)
  const needed = findNeeded(store, files, [taken!])
  writeBack(store, [taken!, ...needed], {})
  expect(store.outlineItems.map(({ title }) => title.replace(/第|集：/g, ''))).toEqual(afterFirst)
  writeBack(store, buildReviewFiles(store, withoutFiles(proposal, [taken!], needed), {}), {})
  const titles = ['葬礼', '新一', '新二', '遗嘱', '钟表铺'].map((name, at) => `第${at + 1}集：${name}`)
  expect(store.outlineItems.map(({ title }) => title)).toEqual(titles)
  await settle()
})

test('items are written in their order, and those without a target stay', async () => {
  const { store, proposal, files } = await review({
    constraintCreates: [{ title: '不死人', content: '前十章不死人', locked: false, weight: 'important' }],
    characterUpdates: [{ matchName: '林', reason: '改', role: '反派' }],
    worldviewCreates: ['雾港', '盐道'].map((title) => ({ title, type: '地理', content: '事' })),
    characterCreates: ['沈舟', '周屿'].map((name) => ({ name, description: '人' })),
    organizationCreates: ['盐帮', '漕帮'].map((name) => ({ name, type: '帮派', description: '贩盐' })),
    outlineCreates: ['甲', '乙', '丙', '丁'].map((title) => ({ title, summary: '事' })),
  })
  const written = files.filter(({ canApply }) => canApply)
  expect(writeBack(store, written, {})).toEqual([
    '已写回 1 条项目约束',
    '已写回世界观：雾港、盐道',
    '已写回人物：沈舟、周屿',
    '已写回组织：盐帮、漕帮',
    '已写回大纲：甲、乙、丙 等 4 条',
  ])
  expect(store.worldviewEntries.map(({ title }) => title)).toEqual(['雾港', '盐道'])
  expect(store.characters.map(({ name }) => name)).toEqual(['沈舟', '周屿', '林晚'])
  expect(store.organizations.map(({ name }) => name)).toEqual(['盐帮', '漕帮'])
  expect(store.outlineItems.slice(-4).map(({ title }) => title)).toEqual(['甲', '乙', '丙', '丁'])
  expect(store.projectConstraints[0]?.metadata).toMatchObject({ locked: false, weight: 'important' })
  expect(withoutFiles(proposal, written)).toEqual({
    ...proposal,
    constraintCreates: [],
    worldviewCreates: [],
    characterCreates: [],
    organizationCreates: [],
    outlineCreates: [],
  })
})
