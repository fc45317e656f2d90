import { startStore } from '@renderer/testing/store-fixture'
import { createDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { aPayload, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { useReviewSetup } from './use-review-setup'

test('what the author leaves out of the documents is not told by the overview', async () => {
  const workflowDocuments = createDefaultWorkflowDocuments().map((document) =>
    document.key === 'current_status' ? { ...document, content: '沈青禾还在牢里。' } : document,
  )
  await startStore(aPayload({ outlineVolumes: [aVolume({ workflowDocuments })] }))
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
