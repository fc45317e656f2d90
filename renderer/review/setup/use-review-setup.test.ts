import { startStore } from '@renderer/testing/store-fixture'
import { createDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { aChapter, aPayload, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { useReviewSetup } from './use-review-setup'

const documentsSaying = (content: string) =>
  createDefaultWorkflowDocuments().map((document) =>
    document.key === 'current_status' ? { ...document, content } : document,
  )

test('an episode is judged by what holds in its volume, and not by what happens later', async () => {
  const volumes = ['还在牢里。', '出狱一年。'].map((status, at) =>
    aVolume({ id: `v${at + 1}`, workflowDocuments: documentsSaying(status) }),
  )
  const chapters = volumes.map(({ id }) => aChapter({ id: `c-${id}`, volumeId: id }))
  const { store } = await startStore(aPayload({ outlineVolumes: volumes, chapters }))
  store.selectChapter('c-v1')
  const setup = useReviewSetup()
  setup.resetFromProject()
  const told = () => setup.basis.value?.workflowDocuments.flatMap(({ content, included }) => (included ? content : []))
  expect(told()).toEqual(['还在牢里。'])
  setup.scope.value = 'full-book'
  await nextTick()
  expect(told()).toEqual(['还在牢里。', '出狱一年。'])
  expect(setup.isBasisEdited.value).toBe(false)
})

test('what the author leaves out of the documents is not told by the overview', async () => {
  await startStore(aPayload({ outlineVolumes: [aVolume({ workflowDocuments: documentsSaying('沈青禾还在牢里。') })] }))
  const setup = useReviewSetup()
  setup.resetFromProject()
  const basis = setup.basis.value!
  expect(basis.projectOverview.storyOverview).toContain('还在牢里')
  for (const document of basis.workflowDocuments) document.included = false
  expect(setup.buildConfiguration().contextSnapshot.projectOverview.storyOverview).toBe('')
  basis.projectOverview.storyOverview = '沈青禾出狱一年。'
  expect(setup.buildConfiguration().contextSnapshot.projectOverview.storyOverview).toBe('沈青禾出狱一年。')
  expect(setup.isBasisEdited.value).toBe(true)
  setup.resetFromProject()
  expect(setup.isBasisEdited.value).toBe(false)
})
