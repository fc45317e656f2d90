import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { storedMark } from '@shared/chapters/source-mark'
import { startSession } from '@shared/review/sessions'
import type { ChapterReviewSession } from '@shared/review/types'
import { expect, it } from 'vitest'
import { createSessions } from './sessions'
import { createReviewState } from './state'
import { keepReview } from './testing'

const episode = { projectId: 'p1', chapterId: 'c1' }
const aReview = (hour: number, title: string): ChapterReviewSession => ({
  ...startSession({ ...episode, sourceContentHash: storedMark(title) }, {}),
  updatedAt: `2025-01-01T0${hour}:00:00.000Z`,
})

it('a change goes to the review that another window has saved meanwhile, not over it', async () => {
  const { kept, members } = keepReview(aReview(1, '旧'))
  installFakeBridge(members)
  const state = createReviewState()
  const sessions = createSessions(state)
  await sessions.open(episode, () => true)
  kept.review = aReview(2, '新')
  await sessions.change(episode, (held) => held && { ...held, lastObservedContentHash: storedMark('今') })
  expect(kept.review).toMatchObject({ sourceContentHash: '新', lastObservedContentHash: '今' })
  expect(state.session.value).toEqual(kept.review)
})
