import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildBatchRequest } from './outline-requests'

it('tells the AI of chapters that were written without a plan, in their place', async () => {
  const written = { summary: '从《雾港.txt》导入，约 4 字。', content: '<p>船开了。</p>' }
  const chapters = [
    aChapter({ title: '第一章', outlineItemId: 'o1', content: '<p>灯灭了。</p>' }),
    aChapter({ id: 'c2', title: '第二章', ...written }),
    aChapter({ id: 'c3', title: '第9章', content: '' }),
  ]
  const outlineItems = [anOutlineItem({ title: '第一章' }), anOutlineItem({ id: 'o3', title: '第三章' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes: [aVolume()] }))
  const { context } = await buildBatchRequest(store, store.outlineVolumes[0]!)
  expect(context.outlineTitles).toEqual(['第一章', '第二章', '第三章'])
  expect(context.currentVolumeOutlineItems?.[1]).toMatchObject({ title: '第二章', summary: '船开了。', status: 'done' })
})
