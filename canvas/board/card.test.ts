import { expect, test } from 'vitest'
import { type CanvasCard, withImprovedPrompt } from './card'

test('an author comes back to the last prompt that he wrote himself, however often it was improved', () => {
  const twice = withImprovedPrompt(withImprovedPrompt({ prompt: '码头' } as CanvasCard, '夜里的码头'), '雨夜的码头')
  expect(twice).toMatchObject({ prompt: '雨夜的码头', promptBefore: '码头' })
  expect(withImprovedPrompt({ ...twice, prompt: '雨夜的灯塔' }, '灯塔，雨夜')).toMatchObject({
    promptBefore: '雨夜的灯塔',
  })
})
