import type * as client from '@renderer/ai/client'
import { startStore } from '@renderer/testing/store-fixture'
import { bookOf } from '@shared/chapters/book'
import type { StoryOpeningResult } from '@shared/opening/types'
import { aChapter, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { buildGenerationContext, supplementOpening } from './opening-supplement'

const requestAi = vi.hoisted(() => vi.fn())
vi.mock('@renderer/ai/client', async (original) => ({ ...(await original<typeof client>()), requestAi }))

const NOTHING: StoryOpeningResult = {
  workflowDocuments: {},
  worldviewEntries: [],
  characters: [],
  organizations: [],
  characterRelationships: [],
  outlineVolumes: [],
  outlineItems: [],
  chapters: [],
  plotThreads: [],
}

test('a book of 3,000 chapters sends no more than a model takes, and what is around the open chapter', async () => {
  const chapters = Array.from({ length: 3000 }, (_, index) =>
    aChapter({ id: `c${index}`, title: `第${index + 1}章`, summary: '他推门，灯灭了。'.repeat(20) }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  store.selectChapter('c1500')
  const context = buildGenerationContext(store, store.projects[0]!, store.outlineVolumes[0])
  expect(JSON.stringify(context).length).toBeLessThan(100_000)
  expect(context.chapters).toContainEqual(expect.objectContaining({ title: '第1501章' }))
  expect(context.chapters.length).toBeGreaterThan(20)
})

test('an imported book is read on behind the chapters that have their plots, and its author knows what is left', async () => {
  const chapters = Array.from({ length: 200 }, (_, index) =>
    aChapter({
      id: `c${index}`,
      title: `第${index + 1}章`,
      summary: index < 100 ? '' : '他推门，灯灭了。'.repeat(20),
      content: `<p>${'雨'.repeat(2000)}</p>`,
    }),
  )
  chapters.push(aChapter({ id: 'copy', title: '第200章（冲突副本）', summary: '', content: '<p>雨</p>' }))
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  store.selectChapter('c199')
  const [title, summary] = ['第100章', '他出海了。']
  const [item, chapter] = [
    { title, summary, conflict: '', wordTarget: '', volumeTitle: '' },
    { title, summary, outlineTitle: title, wordTarget: '' },
  ]
  requestAi.mockResolvedValue({ result: { ...NOTHING, outlineItems: [item], chapters: [chapter] } })
  const outcome = await supplementOpening(store, store.projects[0]!, store.outlineVolumes[0], '')
  const sent: { title: string; text?: string }[] = requestAi.mock.calls[0]?.[0].context.chapters
  expect(sent.flatMap(({ title, text }) => (text ? title : [])).at(0)).toBe('第81章')
  expect(sent.at(-1)).toMatchObject({ title: '第200章', volumeTitle: store.outlineVolumes[0]?.title })
  expect(outcome?.notice).toContain('还有 80 章没有读（《第1章》至《第80章》）')
  const read = store.chapters.find((each) => each.title === title)!
  expect(bookOf(store).toldPlotOf(read, '雨'.repeat(2000))).toEqual({ summary })
})

test('whoever tells how things stand by now hears how the book ends, wherever its author is', async () => {
  const chapters = Array.from({ length: 200 }, (_, index) =>
    aChapter({
      id: `c${index}`,
      title: `第${index + 1}章`,
      summary: '他推门，灯灭了。'.repeat(20),
      content: '<p>雨</p>',
    }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  store.selectChapter('c11')
  requestAi.mockResolvedValue({ result: NOTHING })
  await supplementOpening(store, store.projects[0]!, store.outlineVolumes[0], '')
  const sent: { title: string }[] = requestAi.mock.lastCall?.[0].context.chapters
  expect([sent[0]?.title, sent.at(-1)?.title]).toEqual(['第1章', '第200章'])
})

test('what the author has deleted or renamed stays so the second time, and is told to the model', async () => {
  const { store } = await startStore(aPayload({ outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  const tie = (toName: string, type: string) => ({
    fromName: '闻度',
    toName,
    type,
    description: '旧事。',
    intensity: 60,
  })
  const result: StoryOpeningResult = {
    ...NOTHING,
    characters: ['闻度', '周屿', '孟七'].map((name) => ({
      name,
      role: '配角',
      description: `${name}的来历。`,
      tags: [],
    })),
    organizations: ['盐帮', '漕会'].map((name) => ({ name, type: '帮派', description: `${name}的来历。`, motto: '' })),
    characterRelationships: [tie('周屿', '旧友'), tie('周屿', '债主'), tie('孟七', '仇人')],
    worldviewEntries: ['南汊场', '盐引'].map((title) => ({ type: '地点', title, content: `${title}的来历。` })),
    plotThreads: ['缺角的印', '空引'].map((title) => ({ title, description: '', openedInChapterTitle: '', tags: [] })),
  }
  requestAi.mockResolvedValue({ result })
  const supplement = () => supplementOpening(store, store.projects[0]!, store.outlineVolumes[0], '')
  await supplement()

  const named = <T extends object>(list: T[], name: string) =>
    list.find((one) => Object.values(one).includes(name)) as T & { id: string }
  store.deleteCharacter(named(store.characters, '孟七').id)
  store.updateCharacter(named(store.characters, '周屿').id, { name: '周淮' })
  store.deleteOrganization(named(store.organizations, '盐帮').id)
  store.updateOrganization(named(store.organizations, '漕会').id, { name: '漕行' })
  store.deleteCharacterRelationship(named(store.characterRelationships, '债主').id)
  store.updateCharacterRelationship(named(store.characterRelationships, '旧友').id, { type: '挚友' })
  store.updateWorldviewEntry(named(store.worldviewEntries, '南汊场').id, { title: '北汊场' })
  store.deleteWorldviewEntry(named(store.worldviewEntries, '盐引').id)
  store.updatePlotThread(named(store.plotThreads, '空引').id, { title: '谁开的空引' })
  store.deletePlotThread(named(store.plotThreads, '缺角的印').id)

  const material = () => [
    store.characters.map(({ name }) => name),
    store.organizations.map(({ name }) => name),
    store.characterRelationships.map(({ type }) => type),
    store.worldviewEntries.map(({ title }) => title),
    store.plotThreads.map(({ title }) => title),
  ]
  const before = material()
  expect((await supplement())?.notice).toContain(
    '你删除过的没有再写入：孟七、盐帮、闻度与周淮的债主关系、盐引、缺角的印',
  )
  expect(material()).toEqual(before)
  const userPrompt = requestAi.mock.lastCall?.[0].context.userPrompt
  expect(userPrompt).toContain(
    '角色“孟七”已删去；组织“盐帮”已删去；设定“盐引”已删去；线索“缺角的印”已删去；闻度与周淮的债主关系已删去；',
  )
  expect(userPrompt).toContain(
    '“周屿”改名为“周淮”；“漕会”改名为“漕行”；“南汊场”改名为“北汊场”；“空引”改名为“谁开的空引”。',
  )

  store.createCharacter({ name: '孟七' })
  store.createOrganization({ name: '盐帮' })
  // One that was added by mistake says nothing of others between the two.
  const [fromCharacterId, toCharacterId] = ['闻度', '孟七'].map((name) => named(store.characters, name).id)
  store.createCharacterRelationship({ fromCharacterId, toCharacterId })
  store.deleteCharacterRelationship(store.characterRelationships[0]?.id ?? '')
  await supplement()
  expect(named(store.characters, '孟七')).toMatchObject({ description: '孟七的来历。' })
  expect(named(store.organizations, '盐帮')).toMatchObject({ description: '盐帮的来历。' })
  expect(store.characterRelationships.map(({ type }) => type)).toEqual(['挚友', '仇人'])
})

test('a working file that the model has refused is named', async () => {
  const { store } = await startStore(aPayload({ outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  const [refused, ...written] = store.outlineVolumes[0]!.workflowDocuments
  const workflowDocuments = Object.fromEntries(written.map(({ key }) => [key, '雾港终年有雾。']))
  requestAi.mockResolvedValue({ result: { ...NOTHING, workflowDocuments, refusal: '抱歉，我无法创作。' } })
  const outcome = await supplementOpening(store, store.projects[0]!, store.outlineVolumes[0], '')
  expect(outcome?.notice).toContain(`。《${refused!.title}》没有写出，`)
  expect(outcome?.hasOpenEnds).toBe(true)
})
