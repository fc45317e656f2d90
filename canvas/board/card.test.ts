import { expect, test } from 'vitest'
import { type CanvasCard, withImprovedPrompt, withOtherPrompt } from './card'
import { fileNameOf, newCard } from './new-card'
import { shownResult } from './outputs'

test('an author comes back to the last prompt that he wrote himself, however often it was improved', () => {
  const twice = withImprovedPrompt(withImprovedPrompt({ prompt: '码头' } as CanvasCard, '夜里的码头'), '雨夜的码头')
  expect(twice).toMatchObject({ prompt: '雨夜的码头', promptBefore: '码头' })
  expect(withImprovedPrompt({ ...twice, prompt: '雨夜的灯塔' }, '灯塔，雨夜')).toMatchObject({
    promptBefore: '雨夜的灯塔',
  })
  const own = withOtherPrompt({ ...twice, prompt: '雨夜的灯塔' })
  expect(own.prompt).toBe('码头')
  expect(withOtherPrompt({ ...own, prompt: '旧码头' })).toMatchObject({ prompt: '雨夜的灯塔', promptBefore: '旧码头' })
})

test('an earlier result that the author prefers stands for the card until there is a newer one', () => {
  const results = ['c', 'b', 'a'].map((url) => ({ kind: 'video' as const, url, mimeType: '', createdAt: '' }))
  const preferred = { url: 'a', newest: 'c' }
  const shown = (from: number, choice?: typeof preferred) => shownResult({ results: results.slice(from) }, choice)?.url
  expect([shown(0), shown(0, preferred), shown(1, preferred), shown(3, preferred)]).toEqual(['c', 'a', 'b', undefined])
})

test('the files of clips stand in the order of the film', () => {
  const names = ['视频 10 · 灯', '视频 2 · 退潮', '定妆'].map((title) =>
    fileNameOf(newCard('video', { title }), '第一集'),
  )
  expect(names.toSorted()).toEqual(['第一集 定妆', '第一集 视频 02 · 退潮', '第一集 视频 10 · 灯'])
})
