import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { createProposals } from './proposals'

it('edits that wait for the author are there after a restart, and only the newest of a reply', async () => {
  const { store } = await startStore()
  const { receiveProposal, dismissEditProposal } = createProposals(store)
  const edit = {
    chapterId: 'p1-c1',
    documentId: '',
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

it('a refused edit follows the text, but for the paragraphs that the author has changed, too', async () => {
  const body = (...lines: string[]) => lines.map((line) => `<p>${line}</p>`).join('')
  const { store } = await startStore(libraryOf(1), {
    commitChapterEdit: async () => ({ success: false, error: '正文已变化' }),
  })
  const { receiveProposal, acceptAllEditProposals, pendingEditProposals } = createProposals(store)
  const edit = {
    proposalId: 'e',
    chapterId: 'p1-c1',
    documentId: '',
    editType: 'replace',
    preview: '',
    oldContent: body('甲', '乙', '丙'),
  }
  receiveProposal({ ...edit, newContent: body('新', '乙', '改') }, 'p1', 'reply')
  store.updateChapter('p1-c1', { content: body('甲', '乙', '丙一') })

  const left = { ...edit, newContent: body('甲', '乙', '改'), isContested: true }
  const followed = { oldContent: body('甲', '乙', '丙一'), newContent: body('新', '乙', '丙一'), isContested: false }
  for (const _again of [1, 2]) {
    await expect(acceptAllEditProposals()).rejects.toThrow('正文已变化')
    expect(pendingEditProposals.value).toMatchObject([left, followed])
    expect(createProposals(store).pendingEditProposals.value).toMatchObject([left, followed])
  }
})

it('an edit of a document beside a chapter goes over nothing that was written since', async () => {
  const library = libraryOf(1)
  library.workspaces.p1!.chapterParallelDocuments = [
    aParallelDocument({ id: 'd1', chapterId: 'p1-c1', content: '<p>甲</p><p>乙</p>' }),
  ]
  const { store } = await startStore(library)
  const { receiveProposal, acceptAllEditProposals, pendingEditProposals } = createProposals(store)
  const edit = { proposalId: 'e', chapterId: 'p1-c1', documentId: 'd1', editType: 'replace', preview: '' }
  receiveProposal({ ...edit, oldContent: '<p>甲</p><p>乙</p>', newContent: '<p>新</p><p>乙</p>' }, 'p1', 'reply')
  store.updateChapterParallelDocument('d1', { content: '<p>甲</p><p>乙丙</p>' })

  await expect(acceptAllEditProposals()).rejects.toThrow('发生变化')
  await acceptAllEditProposals()
  expect(store.chapterParallelDocuments).toMatchObject([{ content: '<p>新</p><p>乙丙</p>' }])
  expect(pendingEditProposals.value).toEqual([])
})
