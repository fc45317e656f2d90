/*
 * Pins which phrases are cut from a scene's facts, and how the author's time of day combines with
 * the time found for the state.
 */
import { expect, it } from 'vitest'
import { normalizeSceneAssetFacts, sceneTime } from './fact-text'
import { createDefaultSceneFacts, normalizeSceneAssetState } from './normalize'

it.each([
  ['院内干净整洁无垃圾，但，地面铺青砖。', '院内，地面铺青砖。'],
  ['土墙开裂，但整体整洁。', '土墙开裂。'],
  ['土墙开裂但干净无脏污。', '土墙开裂。'],
  ['正门朝南；光影极具电影感。\n西墙有窗', '正门朝南；\n西墙有窗'],
  ['石窟狭长，四壁的壁画风化剥落，光影极具电影感。', '石窟狭长，四壁的壁画风化剥落。'],
  ['唯美照相馆在二楼，隔壁是美学教室。病房一尘不染。', '唯美照相馆在二楼，隔壁是美学教室。病房一尘不染。'],
])('keeps only the facts of %j', (text, facts) => {
  expect(normalizeSceneAssetFacts(text)).toBe(facts)
})

// In the first row 白天 gives way to 深夜, while 晴 is no time of day and stays.
it.each([
  ['深夜', '白天，晴', '深夜，晴'],
  ['深夜', '未指定', '深夜'],
  ['', '雨夜', '雨夜'],
])('%j of the author and %j of the state are %j', (timeOfDay, timeState, time) => {
  const assetState = normalizeSceneAssetState({ timeState }, '')
  expect(sceneTime({ assetState, sceneFacts: { ...createDefaultSceneFacts(), timeOfDay } })).toBe(time)
})
