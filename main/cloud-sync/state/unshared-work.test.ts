import { ONE_OF_EACH } from '@main/assets/testing'
import { keepChapterVersion } from '@main/workspace/chapters'
import { editChapter } from '@main/workspace/testing'
import { aChapter, aPayload } from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { expect, it } from 'vitest'
import { logOverwrittenTexts } from '../pull/replaced-record'
import { edit, type Machine, openOnTwoMachines } from '../testing'

const unsharedOn = async ({ channels }: Machine) => {
  const answer = await channels.invoke('readUnsharedWork', { projectId: 'p1' })
  return answer.success && answer.result
}

const NOTHING = { chapters: 0, others: 0, copies: 0, replacedTexts: 0, settings: [] }

it('tells what would go with this copy of a team’s work, since the team does not have it', async () => {
  const { a, b } = await openOnTwoMachines('team', aPayload({ ...ONE_OF_EACH, chapters: [aChapter()] }))
  for (const machine of [a, b]) expect(await unsharedOn(machine)).toEqual(NOTHING)
  await a.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  await edit(a, (page) => {
    editChapter(page, 'c1', { content: '<p>没有发布</p>' })
    page.workspaces.p1!.characters[0]!.description = '改过'
    page.workspaces.p1!.outlineVolumes[0]!.title = '第二稿'
  })
  expect(await unsharedOn(a)).toEqual({ ...NOTHING, chapters: 1, others: 2 })
})

it('names what was kept of replaced texts, and the settings that the cloud has otherwise', async () => {
  const { a, b, addMachine, cloudProjectId } = await openOnTwoMachines(
    'team',
    aPayload({ chapters: [aChapter()], characterUnifiedPrefix: '水墨' }),
  )
  expect((await b.load()).workspaces.p1).toMatchObject({ characterUnifiedPrefix: '水墨' })
  for (const machine of [a, b]) expect(await unsharedOn(machine)).toEqual(NOTHING)

  keepChapterVersion(b.db, 'p1', aChapter())
  keepChapterVersion(b.db, 'p1', aChapter({ title: conflictCopyTitle('第1章') }))
  logOverwrittenTexts(b.db, [{ projectId: 'p1', name: '林晚', text: '旧的简介'.repeat(1000) }])
  await edit(b, (page) => {
    page.projects[0]!.writingStylePrompt = '不写梦境'
    page.projects[0]!.cover = 'assets/projects/p1/covers/new.png'
    page.workspaces.p1!.sceneUnifiedPrefix = '夜景'
  })
  const settings = ['写作风格的补充要求', '统一前缀']
  expect(await unsharedOn(b)).toEqual({ ...NOTHING, copies: 1, replacedTexts: 1, settings })
  const c = await addMachine('乙')
  await c.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  expect(await unsharedOn(c)).toEqual(NOTHING)
})
