import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import { storedFile, writePicture } from './harness/assets'
import { APP_STORE } from './harness/interface'
import { openTeam } from './harness/team'

const API = '/api/desktop/workspace-sync/'

const rename = (studio: Studio, name: string) =>
  studio.page.evaluate(`${APP_STORE}.updateCharacter('hero', { name: '${name}' })`)

const nameAt = (studio: Studio) =>
  studio.query<{ name: string }>("SELECT name FROM characters WHERE id = 'hero'")[0]?.name

const syncNow = (studio: Studio) => studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })

it('a hard end between a patch and its answer neither loses an edit nor doubles one', async () => {
  const { cloud, addStudio } = await openTeam()
  const workspace = aPayload({ chapters: [aChapter()], characters: [aCharacter({ id: 'hero', name: '林晚' })] })
  const [a, b] = [await addStudio({ workspace }), await addStudio()]
  const imported = await a.call('importLocalCloudProject', { projectId: 'p1', userConfirmed: true })
  if (!imported.success) throw new Error(imported.error)
  const { cloudProjectId = '' } = imported.result.import
  expect(await b.call('pullWorkspaceCloudProject', { cloudProjectId })).toMatchObject({ success: true })

  // The cloud has taken the first name, but its answer never arrives.
  const path = `${API}projects/${cloudProjectId}/patch`
  cloud.fault({ path, stall: 'answer' })
  await a.page.evaluate(`${APP_STORE}.openProject('p1')`)
  await rename(a, '林夜')
  await cloud.waitForRequest(path)
  await rename(a, '林霜')
  await expect.poll(() => nameAt(a)).toBe('林霜')
  await a.killHost()
  await a.start()
  await a.call('scheduleWorkspaceCloudSync', { reason: 'startup-pending', immediate: true })
  await expect.poll(() => syncNow(b).then(() => nameAt(b))).toBe('林霜')
  const operations = cloud.requestsTo(path).map(({ body }) => asRecord(body).operationId)
  expect(operations).toEqual([operations[0], operations[0], operations[2]])
  const histories = await b.call('getWorkspaceCloudProjectHistories', { projectId: 'p1' })
  expect(histories.success && histories.result.map(({ revision }) => revision)).toEqual([3, 2, 1])
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})

it('a first upload that is cut short goes on after the start, into the same work', async () => {
  const { cloud, addStudio } = await openTeam()
  const characterImages = Array.from({ length: 30 }, (_, index) => `assets/projects/p1/characters/hero/${index}.png`)
  const a = await addStudio({
    workspace: aPayload({ chapters: [aChapter()], characters: [aCharacter({ id: 'hero', characterImages })] }),
    prepare: (folder) =>
      Promise.all(
        characterImages.map((image, index) => writePicture(storedFile(folder, image), `rgb(${index * 8}, 90, 90)`)),
      ),
  })
  const commit = `${API}assets/commit`
  // The host does not see this call through.
  void a.call('importLocalCloudProject', { projectId: 'p1', userConfirmed: true }).catch(() => {})
  await cloud.waitForRequest(commit, 5)
  const halt = cloud.fault({ path: commit, stall: 'headers', times: Number.POSITIVE_INFINITY })
  await a.killHost()
  halt.release()
  await a.start()
  await a.call('scheduleWorkspaceCloudSync', { reason: 'startup-pending', immediate: true })

  const b = await addStudio()
  const previews = await b.call('getWorkspaceCloudProjectPreviews', { ownerType: 'team' })
  const [work, ...others] = (previews.success && previews.result.projects) || []
  expect(others).toEqual([])
  await b.call('pullWorkspaceCloudProject', { cloudProjectId: work!.cloudProjectId })
  const filesAt = (studio: Studio) => studio.query('SELECT local_path FROM cloud_sync_assets').length
  await expect.poll(() => syncNow(b).then(() => filesAt(b))).toBe(30)
  expect(filesAt(a)).toBe(30)
})
