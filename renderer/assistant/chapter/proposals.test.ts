import { describeUnsaved } from '@renderer/design/unsaved'
import { startStore } from '@renderer/testing/store-fixture'
import { expect, it } from 'vitest'
import { effectScope } from 'vue'
import { createProposals } from './proposals'

it('the studio asks before it closes over edits that wait for the author', async () => {
  const { store } = await startStore()
  const scope = effectScope()
  const { receiveProposal, dismissEditProposal } = scope.run(() => createProposals(store))!
  const propose = (proposalId: string, chapterId: string) => {
    const edit = { proposalId, chapterId, editType: 'replace' as const, preview: '', oldContent: '', newContent: '' }
    receiveProposal(edit, 'p1', proposalId)
  }
  propose('gone', 'deleted-chapter')
  expect(describeUnsaved()).toBeUndefined()
  propose('open', 'p1-c1')
  expect(describeUnsaved()).toContain('待采纳的修改')
  dismissEditProposal('open')
  expect(describeUnsaved()).toBeUndefined()
  scope.stop()
})
