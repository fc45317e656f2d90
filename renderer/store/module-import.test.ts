import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { ProjectKind } from '@shared/projects/types'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { buildChapterTextImportPayload, buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import { parseOutlineUnits, parseTextUnits } from '@shared/transfer/units'
import { expect, test } from 'vitest'

const chaptersOf = (text: string, projectKind: ProjectKind) =>
  buildChapterTextImportPayload({ projectKind, projectTitle: '' }, 'a.txt', parseTextUnits(text, projectKind))
const outlineOf = (text: string, projectKind: ProjectKind) =>
  buildOutlineTextImportPayload({ projectKind, projectTitle: '' }, 'a.txt', parseOutlineUnits(text, projectKind))

test('an overwriting import changes nothing when an old text cannot be read', async () => {
  const { store, host } = await startStore(libraryOf(3))
  host.api.readChapterFromDb.mockResolvedValue({ success: false, error: '磁盘错误' })
  const payload = chaptersOf('第1章\n新\n第3章\n新', 'novel')
  await expect(store.importModuleData('chapters', payload, 'overwrite')).rejects.toThrow('“第3章”正文读取失败')
  await store.persistWorkspace()
  expect(host.storage.payload.workspaces.p1?.chapters.map(({ content }) => content)).toEqual([
    '<p>正文1</p>',
    '<p>正文2</p>',
    '<p>正文3</p>',
  ])
})

test('script and outline of a short drama find each other by episode number', async () => {
  const chapters = [aChapter({ title: '第1集：重逢' })]
  const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }))
  await store.importModuleData('chapters', chaptersOf('第一集\n甲\n第二集 离港\n乙', 'short-drama'), 'overwrite')
  const outline = '第一组 上\n第1集 相见\n剧情一\n第二组 下\n第2集 告别\n剧情二\n第3集 归来\n剧情三'
  await store.importModuleData('outline', outlineOf(outline, 'short-drama'), 'overwrite')
  await store.importModuleData('outline', outlineOf('第2集 诀别\n改过的剧情', 'short-drama'), 'overwrite')

  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(['第一组 上', '第二组 下'])
  expect(store.outlineItems.map(({ summary }) => summary)).toEqual(['剧情一', '改过的剧情', '剧情三'])
  const bound = store.outlineItems.map(({ id, volumeId }) => ({ outlineItemId: id, volumeId }))
  expect(store.chapters).toMatchObject([
    { ...bound[0], id: 'c1', title: '第1集：重逢', content: '<p>甲</p>' },
    { ...bound[1], title: '第2集：离港', content: '<p>乙</p>' },
    { ...bound[2], title: '第3集：归来', content: '' },
  ])

  await store.importModuleData('outline', outlineOf(outline, 'short-drama'), 'copy')
  expect(store.chapters.slice(0, 3)).toMatchObject(bound)
  expect([store.outlineVolumes.length, store.outlineItems.length, store.chapters.length]).toEqual([4, 6, 6])
})
