import { startStore } from '@renderer/testing/store-fixture'
import { expect, it } from 'vitest'
import { createProposals } from './proposals'

it('edits that wait for the author are there after a restart, and only the newest of a reply', async () => {
  const { store } = await startStore()
  const { receiveProposal, dismissEditProposal } = createProposals(store)
  const edit = {
    chapterId: 'p1-c1',
    editType: 'replace',
    preview: '',
    oldContent: '<p>旧</p>',
    newContent: '<p>新</p>',
  }
  receiveProposal({ ...edit, proposalId: 'first' }, 'p1', 'reply')
  receiveProposal({ ...edit, proposalId: 'both' }, 'p1', 'reply')
  receiveProposal({ ...edit, proposalId: 'later' }, 'p1', 'other reply')
  receiveProposal({ ...edit, proposalId: 'refused' }, 'p1', 'third reply')
  dismissEditProposal('refused')
  receiveProposal({ ...edit, proposalId: 'of a deleted project' }, 'gone', 'fourth reply')
  receiveProposal({ ...edit, proposalId: 'of a deleted chapter', chapterId: 'gone' }, 'p1', 'fifth reply')

  expect(createProposals(store).pendingEditProposals.value).toMatchObject([
    { ...edit, proposalId: 'both', editCount: 2 },
    { ...edit, proposalId: 'later', editCount: 1 },
  ])
  expect(localStorage.getItem('plotvane:proposed-edits')).not.toContain('deleted project')
})
