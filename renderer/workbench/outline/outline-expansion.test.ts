import type * as client from '@renderer/ai/client'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, it, vi } from 'vitest'
import { expandOutline, expandVolume } from './outline-expansion'

const refusal = '抱歉，我无法写这场冲突。'

const plotOf = (title: string) => ({ title, conflict: '', summary: '信到了。', wordTarget: '' })

vi.mock('@renderer/ai/client', async (original) => ({
  ...(await original<typeof client>()),
  requestAi: async ({ task }: { task: string }) => ({
    result:
      task === 'outline-item'
        ? { ...plotOf('旧信'), refusal }
        : {
            entries: [
              ...['第 2 章 码头', '第3章：码头'].map(plotOf),
              { ...plotOf('第4章：火漆'), summary: '' },
              plotOf('第5章：旧信'),
            ],
          },
  }),
}))

it.each([
  ['novel', '第四章', '第五章：旧信', 4],
  ['short-drama', '第4集', '第5集：旧信', 5],
] as const)(
  'plans on from where an imported %s ends, and says what the model has refused',
  async (projectKind, lastTitle, planned, chapterCount) => {
    const titles = ['序章', '第1章', '第2章', lastTitle]
    const chapters = titles.map((title, at) =>
      aChapter({ id: `c${at}`, title, volumeId: at < 2 ? 'v1' : 'v2', content: '<p>船开了。</p>' }),
    )
    const outlineVolumes = [aVolume({ id: 'v1' }), aVolume({ id: 'v2' })]
    const { store } = await startStore(
      aPayload({ chapters, outlineVolumes }, { projects: [aProject({ projectKind })] }),
    )
    const { notice } = await expandOutline(store, store.currentProject!)
    expect(notice).toContain(refusal)
    expect(store.outlineItems).toMatchObject([{ title: planned, volumeId: 'v2' }])
    expect(store.chapters).toHaveLength(chapterCount)
  },
)

it('adds no node again that the answer repeats, and names the one that it left out', async () => {
  const outlineItems = ['第1章：雨夜', '第2章：码头'].map((title, at) => anOutlineItem({ id: `o${at}`, title }))
  const { store } = await startStore(aPayload({ outlineItems }))
  const { notice } = await expandVolume(store, store.currentProject!, store.outlineVolumes[0]!)
  expect(notice).toContain('2 个大纲节点，没有写出《火漆》')
  const titles = store.outlineItems.map(({ title }) => title)
  expect(titles).toEqual(['第1章：雨夜', '第2章：码头', '第3章：码头', '第4章：旧信'])
})
