import { normalizeSceneLocation } from '@shared/scenes/normalize'
import { expect, test } from 'vitest'
import { lostBases } from './listing'

test('a deletion names the states that stay behind without their base', () => {
  const scene = (id: string, baseSceneId = '') =>
    normalizeSceneLocation({ id, name: id, assetState: { isBaseState: !baseSceneId, baseSceneId } }, 0)
  const scenes = [scene('渡口'), scene('雨夜', '渡口'), scene('焚毁', '渡口'), scene('客栈')]
  expect(lostBases(scenes, ['渡口', '雨夜'])).toMatch(/^“焚毁”从/)
  expect(lostBases(scenes, ['客栈', '雨夜'])).toBe('')
})
