import type * as client from '@renderer/ai/client'
import { startStore } from '@renderer/testing/store-fixture'
import type { StoryOpeningResult } from '@shared/opening/types'
import { aChapter, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { buildGenerationContext, supplementOpening } from './opening-supplement'

const requestAi = vi.hoisted(() => vi.fn())
vi.mock('@renderer/ai/client', async (original) => ({ ...(await original<typeof client>()), requestAi }))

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

test('an imported book is read on behind the chapters that have their plots, and its author knows what is left', async () => {
  const chapters = Array.from({ length: 200 }, (_, index) =>
    aChapter({
      id: `c${index}`,
      title: `第${index + 1}章`,
      summary: index < 100 ? '' : '他推门，灯灭了。'.repeat(20),
      content: `<p>${'雨'.repeat(2000)}</p>`,
    }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineVolumes: [aVolume()] }, { projects: [aProject()] }))
  store.selectChapter('c199')
  const result: StoryOpeningResult = {
    workflowDocuments: {},
    worldviewEntries: [],
    characters: [],
    organizations: [],
    characterRelationships: [],
    outlineVolumes: [],
    outlineItems: [],
    chapters: [],
    plotThreads: [],
  }
  requestAi.mockResolvedValue({ result })
  const outcome = await supplementOpening(store, store.projects[0]!, store.outlineVolumes[0], '')
  const sent: { title: string; text?: string }[] = requestAi.mock.calls[0]?.[0].context.chapters
  expect(sent.flatMap(({ title, text }) => (text ? title : [])).at(0)).toBe('第57章')
  expect(outcome?.notice).toContain('还有 56 章没有读')
})
