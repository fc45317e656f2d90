import { FULL_LIBRARY } from '@shared/testing/full-library'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { TABLES } from './rows/tables'
import { openSeededWorkspace, openTestWorkspace } from './testing'

/** As it would cross a channel, without what is worked out: identity keys and the project's blank workflow documents. */
function comparable(stored: WorkspacePayload): WorkspacePayload {
  const json = JSON.stringify(normalizeWorkspacePayload(stored), (key, value) =>
    key === 'identityKey' ? undefined : value,
  )
  const payload: WorkspacePayload = JSON.parse(json)
  for (const workspace of Object.values(payload.workspaces)) workspace.workflowDocuments = []
  return payload
}

it('gives back every kind of record with every field, in its order', async () => {
  const { store, stored } = await openSeededWorkspace(FULL_LIBRARY)
  expect(comparable(await stored())).toEqual(comparable(FULL_LIBRARY))

  // The fixture is worth only as much as it fills.
  const db = await store.ensureWorkspaceDb()
  const neverFilled = Object.values(TABLES).flatMap(({ name }) => {
    const rows = db.prepare<[], Record<string, unknown>>(`SELECT * FROM ${name}`).all()
    if (rows.length === 0) return [name]
    const isFilled = (cell: unknown) => cell !== null && !['', '[]', '{}', 'null'].includes(String(cell))
    return Object.keys(rows[0]!).filter(
      (column) => column !== 'extra_json' && !rows.some((row) => isFilled(row[column])),
    )
  })
  expect(neverFilled.sort()).toEqual(['api_key', 'feishu_json', 'humanized_from', 'image_api_key'])
})

it('writes nothing when a page saves what it loaded', async () => {
  const { store, load, save } = await openSeededWorkspace(FULL_LIBRARY)
  const writes: unknown[] = []
  store.steps.add('test', { afterSave: (saved) => writes.push(...saved.writes) })
  await save(await load())
  expect(writes).toEqual([])
})

it('reads malformed columns as their defaults', async () => {
  const { store, stored } = await openSeededWorkspace(FULL_LIBRARY)
  const db = await store.ensureWorkspaceDb()
  db.exec(`UPDATE scene_locations SET asset_state_json = '{', identity_key = '', family_id = '', importance = 'main';
    UPDATE prop_items SET character_ids_json = '7'; UPDATE characters SET character_profile_json = '', tags_json = 'x'`)
  const { sceneLocations, propItems, characters } = (await stored()).workspaces.p1!
  expect(sceneLocations[0]).toMatchObject({
    familyId: 'family-scene-2',
    importance: 'minor',
    generateAssetImage: true,
    identityKey: expect.stringMatching(/./),
    assetState: { stateLabel: '基础状态', baseSceneId: 'scene-2' },
  })
  expect(propItems[0]?.characterIds).toEqual(['character-1'])
  expect(characters[0]).toMatchObject({ tags: [], assetEligible: true, identityAnchors: { face: '' } })
})

it('answers an empty database without cold chapter fields', async () => {
  const answer = await openTestWorkspace().channels.invoke('loadWorkspace', undefined)
  expect(answer).toMatchObject({
    bootstrapVersion: 2,
    cloudSyncGeneration: 1,
    payload: { theme: 'ocean', selectedProjectId: '', projects: [], workspaces: {} },
  })
  expect(answer.payload).not.toHaveProperty('__coldChapterIds')
})
