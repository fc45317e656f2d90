import type { ChapterEditor } from '@renderer/chapter-studio/editor/chapter-editor'
import { mainDocumentKey } from '@renderer/chapter-studio/editor/document-key'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { storedMark } from '@shared/chapters/source-mark'
import { startSession, withCard } from '@shared/review/sessions'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { expect, it, vi } from 'vitest'
import { createReports } from '../reports'
import { createSessions } from '../sessions'
import { createReviewState } from '../state'
import { keepReview } from '../testing'
import { createCardActions } from './actions'

it('a card that another window has accepted stays accepted when its new text arrives first', async () => {
  const episode = { projectId: 'p1', chapterId: 'p1-c1', sourceContentHash: storedMark('') }
  const card = { id: 'card', kind: 'replace', status: 'pending', sourceText: '旧' } as ShortDramaReviewFinding
  const review = { ...startSession(episode, { findings: [card] }), updatedAt: '1' }
  const { kept, members } = keepReview(review)
  const { store } = await startStore(libraryOf(1), members)
  const state = createReviewState()
  const editor = { getReviewDocumentKey: () => mainDocumentKey('p1-c1'), setReviewFindings: () => [] }
  state.editor.value = { ...editor, revalidateReviewFindings: vi.fn() } as unknown as ChapterEditor
  const sessions = createSessions(state)
  const cards = createCardActions({ store, state, sessions, reports: createReports(state) })
  await sessions.open(episode, () => true)

  kept.review = { ...withCard(review, 'card', { status: 'accepted' }), updatedAt: '2' }
  cards.applyEditorStatusUpdates([{ id: 'card', status: 'stale', staleReason: '正文中已找不到完全一致的原文' }])
  await sessions.read(episode)
  expect(kept.review.findings).toMatchObject([{ status: 'accepted' }])
  expect(state.session.value).toEqual(kept.review)
})
