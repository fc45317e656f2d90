import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { listWorkspaceAssetCandidates } from '@main/cloud-sync/files/candidates'
import { upsertCloudAssetRecord } from '@main/cloud-sync/files/records'
import { createFileDigests } from '@main/support/file-digests'
import { openSeededWorkspace } from '@main/workspace/testing'
import { fileFieldsOf, filesNamedBy } from '@shared/images/file-fields'
import { aCharacter, aPayload } from '@shared/testing/builders'
import { FULL_LIBRARY } from '@shared/testing/full-library'
import { expect, test } from 'vitest'
import { assertWorkspaceImageInventoryPreservesSources, buildWorkspaceImageInventory } from './inventory'
import { recordWorkspaceImageInventory } from './record'

const path = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
const PNG = '\x89PNG\r\n\x1a\n'

test('an inventory says who names each picture and how its file stands, and proves that none was lost', async () => {
  const hero = aCharacter({ id: 'hero', avatar: path('face'), characterImages: [path('face'), path('lost')] })
  const { store, dataDirectory } = await openSeededWorkspace(aPayload({ characters: [hero] }))
  const db = await store.ensureWorkspaceDb()
  for (const [name, content] of [
    ['face', `${PNG}正面`],
    ['loose', `${PNG}散落`],
    ['fake', '不是图片'],
  ] as const) {
    mkdirSync(dirname(join(dataDirectory, path(name))), { recursive: true })
    writeFileSync(join(dataDirectory, path(name)), content, name === 'fake' ? 'utf8' : 'latin1')
  }
  const other = { sha256: 'a'.repeat(64), size: 3, mime: 'image/png', assetId: 'cloud-face', objectKey: 'k' }
  const record = {
    id: 'asset-face',
    projectId: 'p1',
    kind: 'character-image',
    localPath: path('face'),
    entityId: 'hero',
  }
  upsertCloudAssetRecord(db, { ...record, ...other, updatedAt: '2025-01-01T00:00:00.000Z' })

  const take = () => buildWorkspaceImageInventory({ db, dataDir: dataDirectory, digestOf: createFileDigests() })
  const before = await take()
  expect(before.entries.map((entry) => [entry.localPath, entry.collectionKey, entry.status, entry.assetId])).toEqual([
    [path('face'), 'avatar', 'ambiguous', 'cloud-face'],
    [path('face'), 'character_images', 'ambiguous', 'cloud-face'],
    [path('face'), 'cloud_asset', 'ambiguous', 'cloud-face'],
    [path('fake'), 'orphan_file', 'ambiguous', ''],
    [path('loose'), 'orphan_file', 'active', ''],
    [path('lost'), 'character_images', 'source-missing', ''],
  ])
  for (const runId of ['run', 'run', 'later']) recordWorkspaceImageInventory(db, before, runId)
  const counts = ['workspace_image_migration_entries', 'workspace_image_references'].map((table) =>
    db.prepare(`SELECT count(*) FROM ${table}`).pluck().get(),
  )
  expect(counts).toEqual([12, 6])

  db.exec("UPDATE characters SET character_images_json = '[]'")
  const after = await take()
  expect(() => assertWorkspaceImageInventoryPreservesSources(before, after)).toThrow('缺少 2 条原始图片引用')
  expect(() => assertWorkspaceImageInventoryPreservesSources(after, before)).not.toThrow()
})

test('neither the cloud nor an inventory forgets a file of a record with all its fields', async () => {
  const { store, dataDirectory, stored } = await openSeededWorkspace(FULL_LIBRARY)
  const db = await store.ensureWorkspaceDb()
  const { projects, workspaces } = await stored()
  const { characters, sceneLocations, sceneFamilies, propItems, chapters, visualStyleProfile } = workspaces.p1!
  const records = {
    project: projects.filter(({ id }) => id === 'p1'),
    character: characters,
    scene_location: sceneLocations,
    scene_family: sceneFamilies,
    prop_item: propItems,
    chapter_asset_association: chapters.map(({ assetAssociationOverrides }) => ({
      overrides: assetAssociationOverrides,
    })),
    visual_style_profile: visualStyleProfile,
  }
  const blank = Object.entries(records).flatMap(([type, record]) =>
    fileFieldsOf(type)
      .filter((field) => !filesNamedBy(type, record, [field]).some(({ path }) => path))
      .map(({ at }) => `${type}.${at}`),
  )
  // They are retired, and dropped wherever a family is read.
  expect(blank).toEqual(['blueprintImages', 'cleanBlueprintImages'].map((at) => `scene_family.spatialBlueprint.${at}`))
  const pathsIn = (value: unknown) => new Set(JSON.stringify(value).match(/assets\/projects\/[^"]+/g))
  expect(pathsIn(listWorkspaceAssetCandidates(db, 'p1'))).toEqual(pathsIn(records))
  const { entries } = await buildWorkspaceImageInventory({ db, dataDir: dataDirectory, digestOf: createFileDigests() })
  const pictures = [...pathsIn([characters, sceneLocations, propItems])].filter((path) => path.endsWith('.png'))
  expect(new Set(entries.map(({ localPath }) => localPath))).toEqual(new Set(pictures))
})
