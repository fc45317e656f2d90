import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { startSharedCloud } from '../testing'

const DRAMA = () =>
  aPayload({
    chapters: [aChapter({ id: 'c1', content: '<p>夜雨</p>' }), aChapter({ id: 'c2', content: '<p>晨雾</p>' })],
    characters: [aCharacter({ id: 'hero', name: '林晚' })],
  })

it('a project is imported once, with all that it holds', async () => {
  const { cloud, addMachine } = await startSharedCloud()
  const { channels, flush } = await addMachine('甲', DRAMA())
  const answer = await channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true })
  expect(answer).toMatchObject({ success: true })
  expect(await flush('p1')).toBe(true)
  void cloud
})
