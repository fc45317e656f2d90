import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { buildGenerationContext } from './opening-supplement'

test('a book of 3,000 chapters sends no more than a model takes, and what is around the open chapter', async () => {
  const chapters = Array.from({ length: 3000 }, (_, index) =>
    aChapter({ id: `c${index}`, title: `第${index + 1}章`, summary: '他推门，灯灭了。'.repeat(20) }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  store.selectChapter('c1500')
  const context = buildGenerationContext(store, store.projects[0]!, store.outlineVolumes[0])
  expect(JSON.stringify(context).length).toBeLessThan(100_000)
  expect(context.chapters).toContainEqual(expect.objectContaining({ title: '第1501章' }))
  expect(context.chapters.length).toBeGreaterThan(20)
})
