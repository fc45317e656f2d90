import type { CoReadingTask } from '@shared/co-reading/types'
import { expect, it } from 'vitest'
import { nextTick, ref, shallowRef } from 'vue'
import type { CoReading } from './use-co-reading'
import { useReviewChoices } from './use-review-choices'

it('ticks all new ones beside the namesake that the author has given its card', async () => {
  const candidates = ['林晚', '苏晴', '老周'].map((name) => ({ id: name, kind: 'characters', name }))
  const existingAssets = ['林晚', '老周'].map((name) => ({ id: `card-${name}`, kind: 'characters', name }))
  const task = shallowRef({ status: 'review', candidates, existingAssets } as unknown as CoReadingTask)
  const checked = ref<string[]>([])
  const reading = { task, checked, isBlocked: ref(false) } as unknown as CoReading
  const review = useReviewChoices(reading, () => 'p1')
  review.toggle('林晚', true)
  review.choices.value = { 林晚: 'card-林晚' }
  review.toggleAll()
  await nextTick()
  expect([checked.value, review.plan.value.reuse]).toEqual([['林晚', '苏晴'], { 林晚: 'card-林晚' }])
  review.toggleAll()
  expect(checked.value).toEqual([])
})
