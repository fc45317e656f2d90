import { aMutation } from '@main/workspace/testing'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'

test('an acknowledged chapter survives a hard stop of the host', async () => {
  const studio = await openStudio({
    signIn: false,
    workspace: aPayload({ chapters: [aChapter({ content: '<p>旧稿</p>' })] }),
  })
  const mutations = [aMutation('c1', { content: '<p>新的一段</p>' })]
  expect(await studio.call('mutateWorkspaceBatch', { mutations })).toMatchObject({ success: true })
  await studio.killHost()

  await studio.start()
  const answer = await studio.call('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  expect(answer).toMatchObject({ result: { content: '<p>新的一段</p>' } })
})
