import { describe, expect, it } from 'vitest'
import { resolveAssetExtractionPolicy, resolveShortDramaReviewReasoningEffort } from './call-policy'
import { resolveDeepSeekV4ModelSlug } from './model-families'
import { resolveMaxTokens } from './output-caps'
import { normalizeSettings } from './settings'

describe('the settings of a task', () => {
  it('always name the cloud line, carry no key and stay within their ranges', () => {
    const sent = JSON.parse(
      '{"provider":"openai","apiKey":"k","model":" ","baseUrl":"https://a.test/v1/chat/completions/","temperature":"fast","topP":3,"aiTimeoutSeconds":10,"aiDeadlineMode":"Client-Controlled","aiProfiles":[{"apiKey":"k"}]}',
    )
    const settings = normalizeSettings(sent, 'https://cloud.test')
    expect(settings).toMatchObject({
      provider: 'duskmere-cloud',
      model: 'openai-compatible:cloud-default::gpt-5.4',
      apiKey: '',
      baseUrl: 'https://a.test/v1',
      temperature: undefined,
      topP: 1,
      aiTimeoutSeconds: 30,
      aiDeadlineMode: undefined,
    })
    expect(settings).not.toHaveProperty('aiProfiles')
  })
})

describe('effort and room', () => {
  it.each([
    ['x::deepseek-v4-pro', 'short-drama-review-global', 'medium', ['max', 'high', 'low']],
    ['x::gpt-5.6-sol', 'short-drama-review-global', '', ['high', 'low', 'low']],
    ['x::gpt-6-sol', 'short-drama-review', 'max', ['low', 'low', 'low']],
    ['x::gpt-6-sol', 'short-drama-review', ' disabled ', ['disabled', 'low', 'low']],
    ['x', 'short-drama-review-cache-warmup', 'max', ['disabled', 'disabled', 'disabled']],
    ['x', 'short-drama-review-card-inspiration', 'max', ['disabled', 'low', 'low']],
    ['x', 'chapter-audit', 'max', [undefined, undefined, undefined]],
  ])('steps down on %s for %s, asked for %j', (model, task, reviewReasoningEffort, efforts) => {
    const effortAt = (attempt: number) =>
      resolveShortDramaReviewReasoningEffort(model, task, { reviewReasoningEffort }, attempt)
    expect([0, 1, 2].map(effortAt)).toEqual(efforts)
  })

  it.each([
    ['fulltext-prop-extract', 'primary', 12_000],
    ['fulltext-scene-extract', 'coverage-audit', 24_000],
    ['fulltext-character-extract', 'roster', 8000],
    ['chapter-memo', 'roster', undefined],
  ])('gives %s in its %s pass a floor of %s', (task, assetExtractionPass, floor) => {
    expect(resolveAssetExtractionPolicy(task, { assetExtractionPass })?.minimumOutputTokens).toBe(floor)
  })

  it("caps the assistant's answer by the length asked for", () => {
    const capOf = (responseLength?: string) =>
      resolveMaxTokens({ task: 'chapter-assistant', context: { responseLength } })
    expect(['short', undefined, 'long'].map(capOf)).toEqual([500, 900, 1400])
  })
})

it('knows a DeepSeek V4 line only by its whole id', () => {
  const ids = [' DeepSeek-V4-Pro ', 'a:b::deepseek-v4-flash', 'my-deepseek-v4-pro', 'deepseek-v4-pro-max']
  expect(ids.map(resolveDeepSeekV4ModelSlug)).toEqual(['deepseek-v4-pro', 'deepseek-v4-flash', undefined, undefined])
})
