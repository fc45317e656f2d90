import type { ChapterEditor } from '@renderer/chapter-studio/editor/chapter-editor'
import { mainDocumentKey } from '@renderer/chapter-studio/editor/document-key'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { REVIEW_OUTDATED, startSession, withCard } from '@shared/review/sessions'
import type { ChapterReviewSession, ShortDramaReviewFinding } from '@shared/review/types'
import { expect, it, vi } from 'vitest'
import { createReports } from '../reports'
import { createSessions } from '../sessions'
import { createReviewState } from '../state'
import { createCardActions } from './actions'

it('a card that another window has accepted stays accepted when its new text arrives first', async () => {
  const episode = { projectId: 'p1', chapterId: 'p1-c1', sourceContentHash: '' }
  const card = { id: 'card', kind: 'replace', status: 'pending', sourceText: '旧' } as ShortDramaReviewFinding
  const review = { ...startSession(episode, { findings: [card] }), updatedAt: '1' }
  let stored: ChapterReviewSession = review
  const { store } = await startStore(libraryOf(1), {
    getLocalChapterReview: async () => ({ success: true, result: stored }),
    async saveLocalChapterReview({ session, replaces }) {
      if (replaces !== stored.updatedAt) return { success: false, error: '', code: REVIEW_OUTDATED }
      stored = session
      return { success: true, result: session }
    },
  })
  const state = createReviewState()
  const editor = { getReviewDocumentKey: () => mainDocumentKey('p1-c1'), setReviewFindings: () => [] }
  state.editor.value = { ...editor, revalidateReviewFindings: vi.fn() } as unknown as ChapterEditor
  const sessions = createSessions(state)
  const cards = createCardActions({ store, state, sessions, reports: createReports(state) })
  await sessions.open(episode, () => true)

  stored = { ...withCard(review, 'card', { status: 'accepted' }), updatedAt: '2' }
  cards.applyEditorStatusUpdates([{ id: 'card', status: 'stale', staleReason: '正文中已找不到完全一致的原文' }])
  await sessions.read(episode)
  expect(stored.findings).toMatchObject([{ status: 'accepted' }])
  expect(state.session.value).toEqual(stored)
})
