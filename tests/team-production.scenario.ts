import { accepted } from '@main/workspace/testing'
import { aChapter, aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import { openTeam } from './harness/team'

const PROJECT = { projectId: 'p1' }

async function openDrama() {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id, title: `第${id}集`, content: `<p>${id}</p>` }))
  const characters = [aCharacter({ id: 'hero' })]
  const propItems = ['灯', '图'].map((name) => ({ id: name, name }))
  const drama = { projects: [aProject({ projectKind: 'short-drama' })] }
  const { addStudio } = await openTeam()
  const [a, b] = [
    await addStudio({ workspace: aPayload({ chapters, characters, propItems }, drama) }),
    await addStudio(),
  ]
  const imported = accepted(await a.call('importLocalCloudProject', { ...PROJECT, userConfirmed: true }))
  const { cloudProjectId = '' } = imported.result.import
  accepted(await b.call('pullWorkspaceCloudProject', { cloudProjectId }))
  return { a, b }
}

const acquire = async (studio: Studio) =>
  accepted(await studio.call('teamProductionLeaseAcquire', { ...PROJECT, resourceKey: 'chapter:c1:main' })).result

async function submit(studio: Studio, content: string) {
  const { workItems } = accepted(await studio.call('teamProductionBoard', PROJECT)).result
  expect(workItems).toHaveLength(11)
  const { id: workItemId } = workItems.find(({ stage, targetId }) => stage === 'script' && targetId === 'c1')!
  const target = { ...PROJECT, workItemId, targetType: 'chapter', targetId: 'c1' }
  const answer = await studio.call('teamProductionRevisionCreate', { ...target, payload: { content } })
  return { ...PROJECT, workItemId, revisionId: accepted(answer).result.id }
}

const syncNow = (studio: Studio) => studio.call('runWorkspaceCloudAutoSync', { ...PROJECT, reason: 'user-retry' })
const textOf = (studio: Studio) => studio.query("SELECT content FROM chapters WHERE id = 'c1'")

it('only who holds the lease publishes, and the text reaches the whole team', async () => {
  const { a, b } = await openDrama()
  const held = await acquire(a)
  expect(await acquire(b)).toMatchObject({ acquired: false, reason: 'held-by-other', lease: { holderName: '作者甲' } })
  const late = await submit(a, '<p>甲的稿</p>')

  const { leaseId } = held.lease
  accepted(await b.call('teamProductionLeaseForceRelease', { ...PROJECT, leaseId, reason: '换人' }))
  const next = await acquire(b)
  expect(next.lease.fencingToken).toBeGreaterThan(held.lease.fencingToken)
  expect(await a.call('teamProductionRevisionPublish', { ...late, lease: held.lease })).toMatchObject({
    success: false,
    error: '编辑租约已失效，候选版本已保留但不能覆盖正式版',
  })

  const own = await submit(b, '<p>乙的稿</p>')
  const published = accepted(await b.call('teamProductionRevisionPublish', { ...own, lease: next.lease }))
  expect(published.result).toMatchObject({ revision: { state: 'published' }, workItem: { baseRevision: 1 } })
  expect(textOf(b)).toEqual([{ content: '<p>乙的稿</p>' }])
  expect(b.query('SELECT content FROM chapter_versions')).toEqual([{ content: '<p>c1</p>' }])
  const synced = accepted(await syncNow(b)).result
  expect(synced).toMatchObject({ errors: [], overview: { projects: [{ status: 'synced', pendingEntities: 0 }] } })
  await syncNow(a)
  expect(textOf(a)).toEqual([{ content: '<p>乙的稿</p>' }])

  // Whoever leaves keeps nobody waiting.
  await b.quit()
  expect(await acquire(a)).toMatchObject({ acquired: true })
})
