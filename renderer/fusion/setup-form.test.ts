import { expect, test } from 'vitest'
import { freshSetupForm, projectRequestOf, selectMode, selectProjectKind } from './setup-form'

test('kind and market bring their own count and platform, and the market outlives a novel', () => {
  const overseas = selectMode({ ...freshSetupForm(), targetPlatform: '自有平台', targetEpisodeCount: 80 }, 'overseas')
  expect(overseas).toMatchObject({ targetPlatform: 'ReelShort', targetEpisodeCount: 80 })
  const novel = selectProjectKind(overseas, 'novel')
  expect(novel).toMatchObject({ targetPlatform: '番茄小说', targetEpisodeCount: 100 })
  expect(selectProjectKind(novel, 'short-drama')).toMatchObject({ targetPlatform: 'ReelShort', targetEpisodeCount: 60 })
})

test.each([
  [null, 60],
  [3, 10],
  [999, 200],
])('a count of %j becomes %i', (targetEpisodeCount, expected) => {
  const request = projectRequestOf({ ...freshSetupForm(), projectTitle: ' 灯船 ', targetEpisodeCount })
  expect(request).toMatchObject({ projectTitle: '灯船', targetEpisodeCount: expected })
})
