import { ONE_OF_EACH } from '@main/assets/testing'
import { editChapter } from '@main/workspace/testing'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, type Machine, openOnTwoMachines } from '../testing'

const unsharedOn = async ({ channels }: Machine) => {
  const answer = await channels.invoke('readUnsharedWork', { projectId: 'p1' })
  return answer.success && answer.result
}

it('tells what would go with this copy of a team’s work, since the team does not have it', async () => {
  const { a, b } = await openOnTwoMachines('team', aPayload({ ...ONE_OF_EACH, chapters: [aChapter()] }))
  for (const machine of [a, b]) expect(await unsharedOn(machine)).toEqual({ chapters: 0, others: 0 })
  await a.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  await edit(a, (page) => {
    editChapter(page, 'c1', { content: '<p>没有发布</p>' })
    page.workspaces.p1!.characters[0]!.description = '改过'
    page.workspaces.p1!.outlineVolumes[0]!.title = '第二稿'
  })
  expect(await unsharedOn(a)).toEqual({ chapters: 1, others: 2 })
})
