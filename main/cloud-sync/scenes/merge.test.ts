import { aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { openBoundWorkspace } from '../testing'
import {
  mergeSceneGroup,
  mergeText,
  readSceneRows,
  restoreMergedSceneCloudTombstone,
  sceneSnapshot,
  updateCanonicalScene,
} from './merge'

it.each([
  [['甲', '甲乙', '甲乙丙'], '甲乙丙'],
  [['甲乙', '', ' 甲 ', '丙'], '甲乙\n\n丙'],
])('of %o the merged text keeps what no other contains', (texts, merged) => {
  expect(mergeText(...texts)).toBe(merged)
})

it('a group becomes its oldest scene with all that the others knew', async () => {
  const scene = (id: string, members: object) => ({
    id,
    name: id,
    createdAt: `2025-03-0${id}T08:00:00.000Z`,
    ...members,
  })
  const sceneLocations = [
    scene('2', { description: '旧码头，夜里有雾', importance: 'core', tags: ['码头', '雾'], firstSeenTitle: '第二集' }),
    scene('1', { description: '旧码头', importance: 'minor', tags: ['码头'], colorPaletteMode: 'override' }),
  ]
  const { db } = await openBoundWorkspace('team', aPayload({ sceneLocations }))
  const [first, ...others] = readSceneRows(db)
  updateCanonicalScene(db, 'p1', '1', mergeSceneGroup([first!, ...others], 'dock'))
  const [canonical] = readSceneRows(db)
  expect(sceneSnapshot(canonical!)).toMatchObject({
    id: '1',
    name: '1',
    identityKey: 'dock',
    description: '旧码头，夜里有雾',
    importance: 'core',
    tags: ['码头', '雾'],
    firstSeenTitle: '第二集',
    createdAt: '2025-03-01T08:00:00.000Z',
  })
  expect(canonical).toMatchObject({ color_palette_mode: 'override' })

  expect(restoreMergedSceneCloudTombstone(db, 'p1', '2')).toBe(false)
  db.exec(`INSERT INTO scene_identity_merge_audit (project_id, canonical_scene_id, duplicate_scene_id, identity_key,
    canonical_before_json, duplicate_before_json, merged_after_json, created_at)
    VALUES ('p1', '1', '2', 'dock', '', '', '', '')`)
  expect(restoreMergedSceneCloudTombstone(db, 'p1', '2')).toBe(true)
  const deleted =
    "SELECT entity_id FROM cloud_sync_entities WHERE deleted = 1 AND dirty = 1 AND entity_type = 'scene_location'"
  expect(db.prepare(deleted).pluck().all()).toEqual(['2'])
})
