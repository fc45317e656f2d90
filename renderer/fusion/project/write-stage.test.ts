import { startStore } from '@renderer/testing/store-fixture'
import { expect, test } from 'vitest'
import { settledStages } from './reverse-stages'
import { deletedPeopleIn, keptCardsIn, writeStage } from './write-stage'

test('what is derived anew takes the place of what was derived before, not of what the author wrote', async () => {
  const { store } = await startStore()
  store.createFusionProject({ projectKind: 'novel', targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' })
  store.createOrganization({ name: '船帮', description: '作者写的' })
  const world = (content: string) => ({
    worldviewEntries: ['渡口', '灯塔'].map((title) => ({ type: '地理', title, content })),
    organizations: ['船帮', '宅主'].map((name) => ({ name, type: '帮派', description: content, motto: '' })),
  })
  const people = (description: string) => ({
    characters: ['沈舟', '船夫'].map((name) => ({ name, role: '主角', description })),
    relationships: [{ fromName: '沈舟', toName: '船夫', type: '师徒', description, intensity: 60 }],
  })
  writeStage(store, 'world', world('旧'))
  writeStage(store, 'characters', people('旧'))
  const edited = store.worldviewEntries.find(({ title }) => title === '灯塔')
  store.updateWorldviewEntry(edited!.id, { content: '作者改的' })
  const boatman = store.characters.find(({ name }) => name === '船夫')
  store.saveCharacterForm(boatman!.id, { name: '老周', tags: [{ label: '别名：船夫' }] })
  writeStage(store, 'world', world('新'), world('旧'))
  writeStage(store, 'characters', people('新'), people('旧'))
  const shown = {
    worldviewEntries: [
      { title: '渡口', content: '新' },
      { title: '灯塔', content: '塔上没有人' },
    ],
    organizations: [{ name: '船帮', description: '管着渡口' }],
  }
  expect(keptCardsIn(store, shown)).toEqual(['船帮', '灯塔'])
  expect(store.worldviewEntries.map(({ title, content }) => [title, content])).toEqual([
    ['渡口', '新'],
    ['灯塔', '作者改的'],
  ])
  const descriptions = (list: { name: string; description: string }[]) =>
    Object.fromEntries(list.map(({ name, description }) => [name, description]))
  expect(store.organizations).toHaveLength(2)
  expect(descriptions(store.organizations)).toEqual({ 船帮: '作者写的', 宅主: '新' })
  expect(descriptions(store.characters)).toEqual({ 沈舟: '新', 老周: '新' })
  expect(store.characterRelationships.map(({ description }) => description)).toEqual(['新'])

  const volumeId = store.outlineVolumes[0]!.id
  const status = () => store.outlineVolumes[0]!.workflowDocuments.find(({ key }) => key === 'current_status')?.content
  writeStage(store, 'story', { synopsis: '旧梗概' })
  writeStage(store, 'story', { synopsis: '新梗概' }, { synopsis: '旧梗概' })
  expect(status()).toBe('新梗概')
  store.updateWorkflowDocument(volumeId, 'current_status', '写到第三十章')
  writeStage(store, 'story', { synopsis: '再改的梗概' }, { synopsis: '新梗概' })
  expect(status()).toMatch(/^写到第三十章\n\n## 反推故事梗概\n再改的梗概/)
  store.updateWorkflowDocument(volumeId, 'current_status', `${status()}结局在船上`)
  writeStage(store, 'story', { synopsis: '末稿' }, { synopsis: '再改的梗概' })
  expect(status()).toBe('写到第三十章\n\n## 反推故事梗概\n末稿\n结局在船上')
})

test('what the author has deleted or renamed since stays so, and a tie by another name is the same one', async () => {
  const { store } = await startStore()
  const people = (tie: string) => ({
    characters: ['沈舟', '船夫', '店小二'].map((name) => ({ name, role: '主角', description: '反推的' })),
    relationships: [{ fromName: '沈舟', toName: '船夫', type: tie, description: tie, intensity: 60 }],
  })
  const world = (content: string) => ({
    worldviewEntries: ['渡口', '灯塔'].map((title) => ({ type: '地理', title, content: `${title}${content}` })),
  })
  expect(deletedPeopleIn(store, people('师徒'))).toEqual([])
  writeStage(store, 'characters', people('师徒'))
  writeStage(store, 'world', world('旧'))
  const idOf = (list: { id: string; name?: string; title?: string }[], called: string) =>
    list.find(({ name, title }) => called === (name ?? title))!.id
  store.deleteCharacter(idOf(store.characters, '店小二'))
  store.updateWorldviewEntry(idOf(store.worldviewEntries, '渡口'), { title: '老渡口' })
  store.deleteWorldviewEntry(idOf(store.worldviewEntries, '灯塔'))

  expect(deletedPeopleIn(store, people('师徒关系'), people('师徒'))).toEqual(['店小二'])
  writeStage(store, 'characters', people('师徒关系'), people('师徒'))
  writeStage(store, 'world', world('新'), world('旧'))
  expect(store.characters.map(({ name }) => name).toSorted()).toEqual(['沈舟', '船夫'].toSorted())
  expect(store.characterRelationships).toMatchObject([{ description: '师徒关系' }])
  const [tie] = people('旧识').relationships
  const turned = { ...people('旧识'), relationships: [{ ...tie, fromName: '船夫', toName: '沈舟' }] }
  store.deleteCharacterRelationship(store.characterRelationships[0]!.id)
  writeStage(store, 'characters', turned, people('旧识'))
  expect(store.characterRelationships).toEqual([])
  expect(store.worldviewEntries.map(({ title, content }) => [title, content])).toEqual([['老渡口', '渡口新']])

  store.deleteCharacter(idOf(store.characters, '船夫'))
  writeStage(store, 'characters', people('师徒'), people('师徒'), ['店小二'])
  expect(store.characters.map(({ name }) => name).toSorted()).toEqual(['沈舟', '船夫'].toSorted())
  expect(store.characterRelationships).toMatchObject([{ description: '师徒' }])
})

test('somebody who is only called 师父 gets a card of his own, beside the one whom others call so', async () => {
  const { store } = await startStore()
  store.createCharacter({ name: '沈舟', tags: [{ label: '别名：师父' }] })
  writeStage(store, 'characters', { characters: [{ name: '师父', role: '木匠', description: '左手缺一指。' }] })
  expect(store.characters.map(({ name }) => name).toSorted()).toEqual(['师父', '沈舟'])
})

test('somebody whom the list names with a note is one with his card, and keeps his ties', async () => {
  const { store } = await startStore()
  store.createCharacter({ name: '林晚', description: '作者写的' })
  writeStage(store, 'characters', {
    characters: ['林晚（女主）', '沈舟（船夫）'].map((name) => ({ name, role: '主角', description: '反推的' })),
    relationships: [{ fromName: '林晚', toName: '沈舟', type: '旧识', description: '有旧账', intensity: 60 }],
  })
  expect(store.characters.map(({ name }) => name).toSorted()).toEqual(['林晚', '沈舟（船夫）'])
  expect(store.characterRelationships).toMatchObject([{ type: '旧识', description: '有旧账', intensity: 60 }])
})

test('a later stage is told what the author has made of what the earlier ones had settled', async () => {
  const { store } = await startStore()
  store.createFusionProject({ projectKind: 'novel', targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' })
  const drafts = {
    story: { synopsis: '她死在船上' },
    characters: { characters: ['沈舟', '船夫'].map((name) => ({ name, role: '主角', description: '在逃' })) },
    positioning: { genre: '复仇' },
  }
  for (const id of ['story', 'characters', 'positioning'] as const) writeStage(store, id, drafts[id])
  const [lead, boatman] = ['沈舟', '船夫'].map((name) => store.characters.find((one) => one.name === name)!)
  store.saveCharacterForm(lead!.id, { name: '沈青', tags: [], description: '投案了' })
  store.deleteCharacter(boatman!.id)
  store.updateWorkflowDocument('', 'current_status', '她活了下来')
  store.updateProject(store.selectedProjectId, { genre: '悬疑' })
  const reverseStages = store.fusionWorkspace!.reverseStages.map((stage) =>
    stage.id in drafts
      ? { ...stage, status: 'confirmed' as const, draft: drafts[stage.id as keyof typeof drafts] }
      : stage,
  )
  const told = JSON.stringify(settledStages({ ...store.fusionWorkspace!, reverseStages }, store))
  for (const now of ['沈青', '投案了', '她活了下来', '悬疑']) expect(told).toContain(now)
  for (const former of ['在逃', '她死在船上', '复仇', '"船夫"']) expect(told).not.toContain(former)
})
