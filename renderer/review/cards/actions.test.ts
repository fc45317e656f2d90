import type { ChapterEditor } from '@renderer/chapter-studio/editor/chapter-editor'
import { mainDocumentKey } from '@renderer/chapter-studio/editor/document-key'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { sourceMarkOf, storedMark } from '@shared/chapters/source-mark'
import { startSession, withCard } from '@shared/review/sessions'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { expect, it, vi } from 'vitest'
import { createReports } from '../reports'
import { createSessions } from '../sessions'
import { createReviewState } from '../state'
import { keepReview } from '../testing'
import { createCardActions } from './actions'

const episode = { projectId: 'p1', chapterId: 'p1-c1' }

/** An open review whose verdict is on an earlier text, with one card. */
async function open(status: ShortDramaReviewFinding['status'], reviewedText = '') {
  const card = { id: 'card', kind: 'replace', status, sourceText: '旧' } as ShortDramaReviewFinding
  const session = startSession({ ...episode, sourceContentHash: sourceMarkOf(reviewedText) }, { findings: [card] })
  const { kept, members } = keepReview({ ...session, lastObservedContentHash: storedMark('earlier'), updatedAt: '1' })
  const { store } = await startStore(libraryOf(1), members)
  const state = createReviewState()
  const editor = { getReviewDocumentKey: () => mainDocumentKey('p1-c1'), setReviewFindings: () => [] }
  state.editor.value = { ...editor, revalidateReviewFindings: vi.fn() } as unknown as ChapterEditor
  const sessions = createSessions(state)
  const cards = createCardActions({ store, state, sessions, reports: createReports(state) })
  await sessions.open(episode, () => true)
  return { kept, state, sessions, cards }
}

it('a card that another window has accepted stays accepted when its new text arrives first', async () => {
  const { kept, state, sessions, cards } = await open('pending')
  kept.review = { ...withCard(kept.review, 'card', { status: 'accepted' }), updatedAt: '2' }
  cards.applyEditorStatusUpdates([{ id: 'card', status: 'stale', staleReason: '正文中已找不到完全一致的原文' }])
  await sessions.read(episode)
  expect(kept.review.findings).toMatchObject([{ status: 'accepted' }])
  expect(state.session.value).toEqual(kept.review)
})

it.each([
  ['pending', 'stale', '别的正文', true],
  ['accepted', 'pending', '别的正文', true],
  ['accepted', 'pending', '正文1', false],
] as const)('with a %s card that is %s by now, the verdict on "%s" is an old one: %s', async (...given) => {
  const [before, status, reviewedText, isOld] = given
  const { kept, sessions, cards } = await open(before, reviewedText)
  cards.applyEditorStatusUpdates([{ id: 'card', status }])
  await sessions.read(episode)
  expect(kept.review.findings).toMatchObject([{ status }])
  expect(kept.review.lastObservedContentHash === 'earlier').toBe(isOld)
})
