import { startStore } from '@renderer/testing/store-fixture'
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
import { nextTick } from 'vue'
import { projectMaterial } from './contexts'

it("takes the end of an imported book for its author's place until he opens a chapter, and knows what he laid down", async () => {
  const chapters = ['v1', 'v1', 'v2'].map((volumeId, at) =>
    aChapter({ id: `c${at}`, volumeId, summary: `事${at}`, content: at < 2 ? '<p>船开了。</p>' : '' }),
  )
  const notes = '# 伏笔悬念\n\n## 分卷补全后待观察钩子：卷二\n- 铜铃是谁的'
  const documents = (content: string) => [{ key: 'pending_hooks' as const, title: '伏笔悬念', content, updatedAt: '' }]
  const outlineVolumes = [
    aVolume({ id: 'v1', workflowDocuments: documents('旧信藏在船底') }),
    aVolume({ id: 'v2', workflowDocuments: documents(notes) }),
  ]
  const { store } = await startStore(aPayload({ chapters, outlineVolumes }))
  store.openProject('p1')
  expect(store.selectedChapterId).toBe('c0')
  // The page shows the first chapter by itself.
  store.openChapterStudio()
  await nextTick()
  expect(store.authorChapterId()).toBe('c1')
  store.updateChapterContent('<p>船又开了。</p>')
  expect(store.authorChapterId()).toBe('c0')
  store.selectChapter('c2')
  const { workflowDocuments } = projectMaterial(store, store.projects[0]!, '')
  expect(workflowDocuments).toMatchObject([{ content: '旧信藏在船底\n\n## 分卷补全后待观察钩子：卷二\n- 铜铃是谁的' }])
})

it('knows of a long book what was asked about, and where the author is', async () => {
  const ids = Array.from({ length: 300 }, (_, index) => String(index).padStart(3, '0'))
  const { store } = await startStore(
    aPayload({
      characters: ids.map((id) => aCharacter({ id, name: `客${id}` })),
      outlineItems: ids.map((id) => anOutlineItem({ id: `o${id}`, title: `节点${id}` })),
      chapters: ids.map((id) => aChapter({ id: `c${id}`, outlineItemId: `o${id}`, summary: `客${id}上船。` })),
      plotThreads: ids.map((id) => ({ id, title: `线${id}` })),
    }),
  )
  store.selectChapter('c250')
  const material = projectMaterial(store, store.projects[0]!, '客120要在节点010之后回来')
  expect(material.characters.slice(0, 2)).toMatchObject([{ name: '客120' }, { name: '客250' }])
  expect(material.outlineItems.map(({ id }) => id)).toEqual(expect.arrayContaining(['o010', 'o249', 'o251']))
  expect(material.outlineItems.filter(({ isCurrent }) => isCurrent)).toMatchObject([{ id: 'o250' }])
  expect(material.plotThreads[0]).toMatchObject({ title: '线299' })
})

it('knows of a long outline the chapters that are asked about by their numbers', async () => {
  const numbers = Array.from({ length: 300 }, (_, at) => at + 1)
  const { store } = await startStore(
    aPayload({
      outlineItems: numbers.map((number) => anOutlineItem({ id: `o${number}`, title: `第${number}章：夜航` })),
      chapters: [aChapter({ outlineItemId: 'o280' })],
    }),
  )
  store.selectChapter('c1')
  const asked = '第十二章太慢，第20-21章的船夫改成渔夫'
  const ids = projectMaterial(store, store.projects[0]!, asked).outlineItems.map(({ id }) => id)
  expect(ids).toEqual(expect.arrayContaining(['o12', 'o20', 'o21']))
})

it('takes no reference work for the story, however many episodes of it there are', async () => {
  const metadata = { referenceWorkId: 'drama' }
  const episodes = Array.from({ length: 40 }, (_, at) =>
    aKnowledgeDocument({ id: `e${at}`, projectId: '', sourceType: 'reference-beat-unit', metadata }),
  )
  const library = {
    projects: [aProject({ selectedReferenceWorkIds: ['own', 'drama'] })],
    referenceWorks: [{ id: 'drama', title: '闪婚' }],
    knowledgeDocuments: [...episodes, aKnowledgeDocument({ sourceLabel: '设定' })],
  }
  const { store } = await startStore(aPayload({}, library))
  const { knowledgeDocuments } = projectMaterial(store, store.projects[0]!, '')
  expect(knowledgeDocuments.slice(0, 2).map(({ sourceLabel }) => sourceLabel)).toEqual([
    '设定',
    '参考作品，不是本书的内容',
  ])
})
