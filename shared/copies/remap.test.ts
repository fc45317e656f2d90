/*
 * Checks that a copied workspace stands wholly apart from its source. A small stored workspace is
 * normalized, given a map from old to new ids, and sent first through the id remapping and then
 * through the path remapping, both with the same map, so that folder names agree with the new ids.
 * The later tests take single steps: which fields and keys count as ids, and which paths are
 * moved. The tests share only the fixture, which none of them changes.
 */
import { findGroupVolume } from '@shared/fusion/outline-volumes'
import { uniqueId } from '@shared/values'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { expect, test } from 'vitest'
import {
  assetPathMove,
  createWorkspaceEntityIdMap,
  remapCopiedProjectAssetPath,
  remapWorkspaceEntityIds,
} from './remap'
import { remapWorkspaceAssetPaths } from './remap-paths'

/**
 * Every id and path of the fixture bears the mark `OLD-`, so one search of the finished copy finds
 * whatever was left behind.
 */
const file = (path: string) => `assets/projects/OLD-project/${path}`
const portrait = file('characters/OLD-lin/a.png')
const cloudRef = { cloudProjectId: 'cp', cloudNodeId: 'n', cloudMediaId: 'm', sha256: 'a'.repeat(64) }

/**
 * Ids stand here in each place where the remapping treats them differently: as plain fields, in
 * lists, as keys of `known` and of the extraction state, inside an `assetKey` and as folder names.
 */
const stored = {
  characters: [
    {
      id: 'OLD-lin',
      characterImages: [portrait],
      assetCompliance: { [portrait]: { status: 'active' } },
      appearanceVariants: [{ id: 'look', images: [portrait], sourceSceneRefs: ['OLD-roof'] }],
      voiceReference: { audioPath: file('characters/OLD-lin/voices/a.wav') },
      voiceReferenceHistory: [{ audioPath: file('characters/OLD-lin/voices/b.wav') }],
    },
  ],
  sceneFamilies: [{ id: 'OLD-house', name: '老宅', colorPaletteImages: [file('misc/palette.png')] }],
  sceneLocations: [
    { id: 'OLD-roof', name: '天台', familyId: 'OLD-house', sceneImages: [file('scenes/OLD-roof/a.png')] },
  ],
  propItems: [
    { id: 'OLD-phone', name: '手机', characterIds: ['OLD-lin'], propImages: [file('props/OLD-phone/a.png')] },
  ],
  outlineVolumes: [{ id: 'OLD-volume' }, { id: 'fusion-volume-11-20-OLD-1', title: '改过的卷名' }],
  chapters: [
    {
      id: 'OLD-chapter',
      volumeId: 'OLD-volume',
      assetAssociationOverrides: {
        excludedPropItemIds: ['OLD-phone'],
        temporaryImages: [{ id: 't', path: file('episodes/OLD-chapter/t.png') }],
        cloudAssetRefs: [{ ...cloudRef, localCachePath: file('cloud-library/m.png') }],
        imageOverrides: [{ assetKey: 'character:OLD-lin', imagePath: portrait }],
      },
    },
  ],
  globalAssistantSessions: [
    {
      id: 'OLD-active',
      proposal: { characterUpdates: [{ matchName: '林晚', known: { 'OLD-lin': { role: '主角' } } }] },
    },
    { id: 'OLD-session', messages: [{ id: 'OLD-message' }] },
  ],
  aiRuns: [{ id: 'OLD-run', projectId: 'OLD-project', chapterId: 'OLD-chapter' }],
  assetExtractionState: { characters: { 'OLD-chapter': { chapterId: 'OLD-chapter', textHash: '1-a' } } },
}

test('a copy shares no id and no file with its source, and its references still hold', () => {
  const source = normalizeWorkspace(stored)
  const before = JSON.stringify(source)
  // The map is built from the ids of records only, so the project's own id has to be added by
  // hand.
  const idMap = createWorkspaceEntityIdMap(source, uniqueId).set('OLD-project', 'p2')
  const copy = remapWorkspaceAssetPaths(
    remapWorkspaceEntityIds(source, idMap),
    'p2',
    assetPathMove('OLD-project', 'p2', { idMap }),
  )

  expect(JSON.stringify(copy)).not.toContain('OLD-')
  // Both remappings must build new objects; a change made in place would show up here.
  expect(JSON.stringify(source)).toBe(before)
  // This volume is found by the episode range, so its new id must still tell 11 to 20.
  expect(findGroupVolume(copy.outlineVolumes, { startEpisode: 11, endEpisode: 20 }, '集')?.title).toBe('改过的卷名')
  const lin = idMap.get('OLD-lin')
  const newPortrait = `assets/projects/p2/characters/${lin}/a.png`
  expect(copy.characters[0]).toMatchObject({ id: lin, assetCompliance: { [newPortrait]: { status: 'active' } } })
  expect(copy.propItems[0]?.characterIds).toEqual([lin])
  expect(copy.chapters[0]?.assetAssociationOverrides.imageOverrides).toEqual([
    { assetKey: `character:${lin}`, imagePath: newPortrait },
  ])
  // The extraction state is keyed by chapter id, so here the keys have to change and not only the
  // values.
  expect(Object.keys(copy.assetExtractionState.characters)).toEqual([copy.chapters[0]?.id])
})

// `paid` ends in a lower-case `id` and `ID` is all capitals, so neither matches the case-sensitive
// field pattern. `characters` is keyed by id only directly under `assetExtractionState`.
test('a text that only equals an id stays', () => {
  const record = { name: 'c1', paid: 'c1', ID: 'c1', characters: { c1: 1 } }
  expect(remapWorkspaceEntityIds(record, new Map([['c1', 'c9']]))).toEqual(record)
})

// In order: an entity folder whose id is mapped, a folder that isn't kept per entity, a path
// without an entity, another project's path, which keeps even its backslashes, and a text that is
// no asset path.
test.each([
  [' assets\\projects\\P1\\characters\\c1\\a.png', 'assets/projects/P2/characters/c9/a.png'],
  ['assets/projects/P1/visual-style/c1/a.png', 'assets/projects/P2/visual-style/c1/a.png'],
  ['assets/projects/P1/characters', 'assets/projects/P2/characters'],
  ['assets\\projects\\P3\\characters\\c1\\a.png', 'assets\\projects\\P3\\characters\\c1\\a.png'],
  ['cloud-asset://P1/c1', 'cloud-asset://P1/c1'],
])('the path %s becomes %s', (path, expected) => {
  expect(remapCopiedProjectAssetPath(path, 'P1', 'P2', new Map([['c1', 'c9']]))).toBe(expected)
})
