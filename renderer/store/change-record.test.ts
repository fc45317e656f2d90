import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { reportedChange } from '@shared/changes/reported-change'
import { expect, it } from 'vitest'
import { changeRecord } from './change-record'
import { settle, useFakeClock } from './testing'

useFakeClock()

it('a late answer changes its record in a project that was left, and only where nobody else has written', async () => {
  const { store, host } = await startStore(libraryOf(1, 1))
  const id = store.createCharacter({ name: '林晚', role: '女主', description: '旧', appearanceDescription: '' })
  const address = { projectId: 'p1', list: 'characters', id } as const
  const base = store.characters[0]!
  store.updateCharacter(id, { role: '反派', appearanceDescription: '我写的' })
  store.openProject('p2')

  const answer = reportedChange(base, { appearanceDescription: '生成的', englishName: 'Lin', description: '' })
  expect(changeRecord(store, address, answer, { late: 'yields' })).toEqual([
    { path: ['appearanceDescription'], own: '生成的', now: '我写的' },
  ])
  await settle()
  expect(host.storage.payload.workspaces.p1?.characters).toMatchObject([
    { role: '反派', appearanceDescription: '我写的', englishName: 'Lin', description: '旧' },
  ])

  store.deleteCharacter(id, 'p1')
  expect(changeRecord(store, address, answer, { late: 'yields' })).toBeUndefined()
})

it("a volume's document changes without its neighbours", async () => {
  const { store } = await startStore()
  const volume = store.outlineVolumes[0]!
  const [first, second] = volume.workflowDocuments
  store.updateWorkflowDocument(volume.id, second!.key, '我写的')
  const written = store.outlineVolumes[0]!.workflowDocuments
  const change = reportedChange(volume, { workflowDocuments: [{ key: first!.key, content: '生成的' }] })
  expect(
    changeRecord(store, { projectId: 'p1', list: 'outlineVolumes', id: volume.id }, change, { late: 'yields' }),
  ).toEqual([])
  expect(store.outlineVolumes[0]!.workflowDocuments).toEqual([
    { ...first, content: '生成的', updatedAt: expect.any(String) },
    ...written.slice(1),
  ])
})
