import { startStore } from '@renderer/testing/store-fixture'
import { CONSTRAINT_MARK } from '@shared/knowledge/constraints'
import { aChapter, aKnowledgeDocument, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildBatchRequest, buildVolumeEnhanceRequest } from './outline-requests'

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

it('tells the AI of all that the author has forbidden', async () => {
  const rules = Array.from({ length: 6 }, (_, index) => aKnowledgeDocument({ id: `k${index}`, ...CONSTRAINT_MARK }))
  const { store } = await startStore(aPayload({ outlineVolumes: [aVolume()] }, { knowledgeDocuments: rules }))
  const { context } = buildVolumeEnhanceRequest(store, store.outlineVolumes[0]!)
  expect(context.knowledgeDocuments).toHaveLength(6)
})
