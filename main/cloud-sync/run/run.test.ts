import { editChapter } from '@main/workspace/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { startSharedCloud } from '../testing'

const PATCH = '/api/desktop/workspace-sync/projects/'

const drama = () =>
  aPayload({
    chapters: [aChapter({ id: 'c1', content: '<p>夜雨</p>' }), aChapter({ id: 'c2', content: '<p>晨雾</p>' })],
    characters: [aCharacter({ id: 'hero', name: '林晚' })],
  })

type Machine = Awaited<ReturnType<Awaited<ReturnType<typeof startSharedCloud>>['addMachine']>>

/** All that travels, by its hash. */
const recordsOf = ({ db }: Machine) =>
  Object.fromEntries(buildWorkspaceCloudEntities(db, 'p1').map((entity) => [entityKey(entity), entity.payloadHash]))

async function edit({ load, save }: Machine, change: (page: WorkspacePayload) => unknown) {
  const page = await load()
  change(page)
  await save(page)
}

/** Two machines that have the same project: one has imported it, the other has opened it. */
async function openOnTwo(ownerType: CloudOwnerType) {
  const { cloud, addMachine } = await startSharedCloud()
  const a = await addMachine('甲', drama())
  const imported = await a.channels.invoke('importLocalCloudProject', {
    projectId: 'p1',
    userConfirmed: true,
    ownerType,
  })
  const b = await addMachine(ownerType === 'team' ? '乙' : '甲')
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  const opened = await b.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType })
  const patches = () => cloud.requests.filter(({ path }) => path.endsWith('/patch')).length
  return { cloud, a, b, imported, opened, patches }
}

it.each<CloudOwnerType>(['personal', 'team'])(
  'a %s project opens elsewhere as it is, and then nobody sends anything',
  async (ownerType) => {
    const { a, b, imported, opened, patches } = await openOnTwo(ownerType)
    expect(imported).toMatchObject({ success: true, result: { chapterVerification: { remoteChapterCount: 2 } } })
    expect(opened).toMatchObject({ success: true, result: { localProjectId: 'p1', skippedEntities: [] } })
    expect(recordsOf(b)).toEqual(recordsOf(a))
    for (const machine of [a, b, a, b]) expect(await machine.flush('p1')).toBe(true)
    expect(patches()).toBe(0)
    void editChapter
    void PATCH
  },
)

it('an edit travels, and the order with it', async () => {
  const { a, b, patches } = await openOnTwo('personal')
  await edit(a, (page) => {
    page.workspaces.p1!.characters[0]!.name = '林夜'
    page.workspaces.p1!.chapters.reverse()
  })
  await a.flush('p1')
  await b.flush('p1')
  const { characters, chapters } = (await b.load()).workspaces.p1!
  expect(characters[0]!.name).toBe('林夜')
  expect(chapters.map(({ id }) => id)).toEqual(['c2', 'c1'])
  for (const machine of [a, b, a, b]) await machine.flush('p1')
  expect(patches()).toBe(1)
})
