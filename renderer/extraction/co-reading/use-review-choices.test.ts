/*
 * Tests how candidates get ticked and when dropping them needs a question. The fake reading has
 * three candidates and cards for two of their names, so only 苏晴 has no namesake. The fake confirm
 * answers no, so a change that needs consent is not sent.
 */
import type { CoReadingTask } from '@shared/co-reading/types'
import { expect, it, vi } from 'vitest'
import { nextTick, ref, shallowRef } from 'vue'
import type { CoReading } from './use-co-reading'
import { useReviewChoices } from './use-review-choices'

const NAMES = new Map([['card-林晚', '林晚（掌柜）']])

function openReview() {
  const candidates = ['林晚', '苏晴', '老周'].map((name) => ({ id: name, kind: 'characters', name }))
  const existingAssets = ['林晚', '老周'].map((name) => ({ id: `card-${name}`, kind: 'characters', name }))
  const task = shallowRef({ id: 't1', status: 'review', candidates, existingAssets } as unknown as CoReadingTask)
  const checked = ref<string[]>([])
  const send = vi.fn(async () => {})
  const confirm = vi.fn(async () => false)
  const reading = { task, checked, send, isBlocked: ref(false) } as unknown as CoReading
  return {
    task,
    checked,
    send,
    confirm,
    review: useReviewChoices(
      reading,
      () => 'p1',
      confirm,
      () => NAMES,
    ),
  }
}

it('ticks all new ones beside the namesake that the author has given its card', async () => {
  const { review, checked } = openReview()
  review.toggle('林晚', true)
  review.choices.value = { 林晚: 'card-林晚' }
  review.toggleAll()
  // Lets the watcher on the ticks run first; the choice survives because 林晚 is still ticked.
  await nextTick()
  expect([checked.value, review.plan.value.reuse]).toEqual([['林晚', '苏晴'], { 林晚: 'card-林晚' }])
  // Everything choosable is ticked by now, so this call clears all, 林晚 included.
  review.toggleAll()
  expect(checked.value).toEqual([])
  const labels = review.optionsOf(review.candidates.value[0]!).map(({ label }) => label)
  expect(labels).toEqual(['新建独立卡', '复用该卡 · 林晚（掌柜）', '复用该卡 · 老周'])
})

it('asks before it throws away all that was found, and not while there is nothing to lose', async () => {
  const { review, task, send, confirm } = openReview()
  await review.cancel()
  await review.approve(true)
  // Both calls asked and were refused.
  expect([confirm.mock.calls.length, send.mock.calls.length]).toEqual([2, 0])
  review.toggle('苏晴', true)
  await review.approve(true)
  task.value = { ...task.value, status: 'running' }
  await review.cancel()
  // A ticked candidate, and then a running task without candidates to lose, each send without
  // asking, so the count of questions stays at two.
  expect([confirm.mock.calls.length, send.mock.calls.length]).toEqual([2, 2])
})
