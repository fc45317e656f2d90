import type * as client from '@renderer/ai/client'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, it, vi } from 'vitest'
import { expandOutline } from './outline-expansion'

const refusal = '抱歉，我无法写这场冲突。'

vi.mock('@renderer/ai/client', async (original) => ({
  ...(await original<typeof client>()),
  requestAi: async () => ({ result: { title: '旧信', conflict: '', summary: '信到了。', wordTarget: '', refusal } }),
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
