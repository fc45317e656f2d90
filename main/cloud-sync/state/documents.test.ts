/*
 * Takes a project through a cloud outage and checks what listWaitingDocuments answers about its
 * split document: nothing while in step, 'publishing' after an edit, 'publish-failed' after a
 * retry that fails, and nothing again once it is sent.
 */
import { aChapter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, openOnTwoMachines, retrySync } from '../testing'

const book = () =>
  aPayload({ chapters: [aChapter()], chapterParallelDocuments: [aParallelDocument({ id: 'd', content: '<p>一</p>' })] })

it('tells of storyboards that do not reach the cloud, until they have', async () => {
  const { cloud, a } = await openOnTwoMachines('personal', book())
  const waiting = async () => {
    const answer = await a.channels.invoke('listWaitingDocuments', { projectId: 'p1' })
    return answer.success && answer.result
  }
  expect(await waiting()).toEqual([])
  // The fault repeats without limit, so no attempt gets through before the release and both
  // waiting states can be seen.
  const fault = cloud.fault({ path: '/api/desktop/workspace-sync/', status: 503, times: Number.POSITIVE_INFINITY })
  await edit(a, ({ workspaces }) => (workspaces.p1!.chapterParallelDocuments[0]!.content = '<p>二</p>'))
  expect(await waiting()).toEqual([{ documentId: 'd', state: 'publishing' }])
  await retrySync(a)
  expect(await waiting()).toEqual([{ documentId: 'd', state: 'publish-failed' }])
  fault.release()
  await retrySync(a)
  expect(await waiting()).toEqual([])
})
