/*
 * These tests pin down how storyboard presets behave: which combinations of choices draw a
 * warning, what a genre recipe holds, which modules an older skill can take, which preset the
 * current choices equal, and how the author's own presets are checked and stored. Most cases build
 * their input with one small factory and change just the fields under test. Nothing is shared
 * between tests but the imported catalogues, which is why a recipe must come out as a copy. The
 * storage tests run against an in-memory object, and within the last of them each step builds on
 * the list that the step before has left.
 */
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import { describe, expect, test } from 'vitest'
import { STORYBOARD_GENRE_IDS } from '../catalog'
import { filterGenreRecipeModulesForSkill, minimumSkillVersionForStoryboardModules } from '../module-versions'
import { DIRECTOR_PRESETS } from './built-in'
import { detectStoryboardConflicts } from './conflicts'
import {
  normalizeCustomDirectorPreset,
  type PresetStorage,
  readCustomDirectorPresets,
  removeCustomDirectorPreset,
  saveCustomDirectorPreset,
} from './custom'
import { GENRE_DEFAULT_RECIPES, resolveGenreDefaultRecipe } from './genre-recipes'
import { resolveSelectedDirectorPresetId } from './selection'
import type { DirectorPreset } from './types'

/**
 * Leaves productionMedium and shotPacing out, so a test that does not set them also exercises the
 * defaults for absent fields. Fields in `more` win, as they are spread last.
 */
const aPreset = (more: Partial<DirectorPreset> = {}): DirectorPreset => ({
  id: 'custom-a',
  label: '我的配方',
  genre: 'family',
  style: 'native',
  wildCameraLevel: 'accent',
  emotionImpactLevel: 'restrained',
  aspectRatio: '9:16',
  audioPolicy: 'accent-beat',
  modules: [],
  ...more,
})

test('nothing that the studio recommends is warned against', () => {
  // A recipe may have no audioPolicy. The spread comes after 'no-bgm', so that value holds just
  // where the recipe sets none.
  const recipes = STORYBOARD_GENRE_IDS.map((genre) =>
    aPreset({ audioPolicy: 'no-bgm', ...resolveGenreDefaultRecipe(genre) }),
  )
  // Filtering for presets with at least one tip makes a failure print the offending presets
  // instead of a bare count.
  expect([...DIRECTOR_PRESETS, ...recipes].filter((preset) => detectStoryboardConflicts(preset).length)).toEqual([])
})

// Each row gives the choices that differ from aPreset and one fragment per expected tip, in the
// order in which the tips must come. The last row, with an empty list, stands for a combination
// that must stay silent.
test.each<[Partial<DirectorPreset>, string[]]>([
  [{ modules: ['deadpan-whiplash-acting', 'toon-slapstick-pack'] }, ['微表情']],
  [{ productionMedium: 'live-action', style: 'q-expression', modules: ['subjective-zoom'] }, ['夸张表演', '主观变焦']],
  [
    {
      productionMedium: 'live-action',
      emotionImpactLevel: 'extreme',
      wildCameraLevel: 'off',
      modules: ['aura-suppression'],
    },
    ['实拍搭配极端情绪', '奇幻', '常规运镜'],
  ],
  [
    { wildCameraLevel: 'full', audioPolicy: 'no-bgm', modules: ['hero-moment', 'dialogue-closeup'] },
    ['狂野', '纯拟音'],
  ],
  [{ audioPolicy: 'editor-lyric-bgm', modules: ['hero-moment', 'barrage-system'] }, ['配乐建议', '画面文字']],
  [{ modules: ['barrage-system', 'screen-text'] }, []],
])('the tips for %j', (choices, words) => {
  // toEqual compares the length as well, so a tip beyond the listed ones fails the row.
  expect(detectStoryboardConflicts(aPreset(choices))).toEqual(words.map((word) => expect.stringContaining(word)))
})

test('a medium that the project has left is pointed out, and none that may be meant', () => {
  const [animated, filmed] = (['female-3d', 'nichuan'] as const).map(createBuiltInVisualStyleProfile)
  // Without a profile the second argument is undefined, which must yield no tip about the medium:
  // see the last entry of `others`.
  const tipsFor = (productionMedium: DirectorPreset['productionMedium'], profile?: VisualStyleProfile) =>
    detectStoryboardConflicts(aPreset({ productionMedium }), profile)
  const told = (style: string) => [expect.stringContaining(`项目现在的画风是${style}`)]
  expect(tipsFor('live-action', animated)).toEqual(told('女频3D（'))
  expect(tipsFor('comic-2d', animated)).toEqual(told('女频3D（'))
  expect(tipsFor('comic-3d', filmed)).toEqual(told(filmed!.name))
  // A custom profile made from the same animated one. The built-in draws a tip for 'comic-2d'
  // above, the custom one must not.
  const drawn = createCustomVisualStyleProfile(animated!)
  const others = [
    tipsFor('auto', filmed),
    tipsFor('comic-3d', animated),
    tipsFor('comic-2d', drawn),
    tipsFor('live-action'),
  ]
  expect(others).toEqual([[], [], [], []])
})

test('a recipe is handed out as a copy', () => {
  // Empties the array that was handed out, then asks again: a shared array would now be empty for
  // every later caller. The padded id also shows that blanks around a genre are ignored.
  resolveGenreDefaultRecipe(' comedy ').modules.length = 0
  expect(resolveGenreDefaultRecipe('comedy').modules).not.toEqual([])
  // 'constructor' exists on every plain object through its prototype, so a bare lookup by key
  // would find something. It has to count as an unknown genre.
  expect(resolveGenreDefaultRecipe('constructor').genre).toBe('none')
})

test('an old skill loses the newer modules, unless one came under its old id', () => {
  const modules = ['toon-slapstick-pack', 'parallel-crosscut', 'spatial-blocking-protocol', 'flashback'] as const
  // One version for the whole list: the lowest that covers all four modules.
  expect(minimumSkillVersionForStoryboardModules(modules)).toBe('1.15.0')
  expect(filterGenreRecipeModulesForSkill(modules, '1.13.0')).toEqual({
    modules: ['parallel-crosscut', 'flashback'],
    skippedModules: ['toon-slapstick-pack', 'spatial-blocking-protocol'],
  })
  // With no version known, 'parallel-crosscut' goes too, although 1.13.0 kept it.
  // 'toon-slapstick-pack' stays because the third argument lists an old id for it.
  expect(filterGenreRecipeModulesForSkill(modules, undefined, ['extreme-gag-morph', 'no-gore']).modules).toEqual([
    'toon-slapstick-pack',
    'flashback',
  ])
})

test('which preset a selection is', () => {
  // If no preset had this id, find would give undefined and aPreset its plain defaults, and the
  // expectations below would fail.
  const romance = aPreset(DIRECTOR_PRESETS.find(({ id }) => id === 'romance'))
  const reversed = { ...romance, modules: [...romance.modules].reverse() }
  // The order of modules does not matter, and a preferred id whose preset does not equal the
  // choices is passed over.
  expect(resolveSelectedDirectorPresetId(DIRECTOR_PRESETS, reversed, 'urban')).toBe('romance')
  expect(resolveSelectedDirectorPresetId(DIRECTOR_PRESETS, { ...romance, shotPacing: 'classic' }, 'romance')).toBeNull()

  // With this one module unsupported, two built-in presets come down to the same choices. The
  // preferred id then decides, and without one the first in the list wins.
  const supports = (id: string) => id !== 'sound-bridge-counterpoint'
  const applied = { ...romance, modules: romance.modules.filter(supports) }
  expect(resolveSelectedDirectorPresetId(DIRECTOR_PRESETS, applied, 'romance', supports)).toBe('romance')
  expect(resolveSelectedDirectorPresetId(DIRECTOR_PRESETS, applied, null, supports)).toBe('guoman-costume-romance')

  // Spells out what aPreset leaves absent. Both forms must give the same key, or a saved preset
  // would seem unselected once the dialog fills in its defaults.
  const spelledOut = aPreset({ productionMedium: 'auto', shotPacing: GENRE_DEFAULT_RECIPES.family.shotPacing })
  expect(resolveSelectedDirectorPresetId([aPreset()], spelledOut)).toBe('custom-a')
})

describe('custom presets', () => {
  // Holds one text whatever the key is. setItem replaces it, so a later read sees what an earlier
  // save wrote.
  function storageWith(first: string): PresetStorage {
    let text = first
    return {
      getItem: () => text,
      setItem(_key, value) {
        text = value
      },
    }
  }

  test.each([
    { id: 'custom-' },
    { id: 'custom-A' },
    { label: '  ' },
    { label: '长'.repeat(41) },
    { audioPolicy: undefined },
    { shotPacing: 'slow' },
    { modules: undefined },
    { modules: ['unknown'] },
  ])('%j is no preset', (fault) => {
    // The fault is spread last, and an explicit undefined overwrites the valid value, so such a
    // row stands for a missing field.
    expect(normalizeCustomDirectorPreset({ ...aPreset(), ...fault })).toBeUndefined()
  })

  test('one of an earlier version is brought up to date', () => {
    // Of the four modules two are dropped, 'comedy-reaction' turns into 'deadpan-whiplash-acting'
    // with its old id remembered, and 'flashback' moves behind it. The unknown genre becomes
    // 'none', and the extra field survives.
    const modules = ['flashback', 'no-gore', 'emotion-impact', 'comedy-reaction']
    expect(normalizeCustomDirectorPreset({ ...aPreset(), genre: 'gone', modules, note: 'kept' })).toEqual({
      ...aPreset({ genre: 'none', productionMedium: 'auto', modules: ['deadpan-whiplash-acting', 'flashback'] }),
      legacyModuleAliases: ['comedy-reaction'],
      note: 'kept',
    })
  })

  test('a damaged or oversized list reads as empty', () => {
    // Broken JSON, JSON that is no list, and a valid list padded with blanks to 100,001
    // characters. JSON allows trailing blanks, so just the length can rule out the third.
    for (const text of ['{', '{}', JSON.stringify([aPreset()]).padEnd(100_001)]) {
      expect(readCustomDirectorPresets(storageWith(text))).toEqual([])
    }
  })

  test('a full list takes a new preset only after a removal', () => {
    // More entries than the limit of 30, with a null among them that has to be skipped without
    // spoiling the rest.
    const stored = Array.from({ length: 35 }, (_, index) => aPreset({ id: `custom-${index}` }))
    const storage = storageWith(JSON.stringify([null, ...stored]))
    expect(() => saveCustomDirectorPreset(aPreset(), storage)).toThrow('最多保存30个导演预设，请先删除一个。')
    // Saving under an id already in the list replaces that entry, so it works on a full list. The
    // saved one moves to the end, index 29.
    expect(saveCustomDirectorPreset(aPreset({ id: 'custom-0' }), storage)[29]?.id).toBe('custom-0')
    expect(removeCustomDirectorPreset('custom-1', storage)).toHaveLength(29)
    expect(saveCustomDirectorPreset(aPreset(), storage)).toEqual(readCustomDirectorPresets(storage))
    expect(() => saveCustomDirectorPreset(aPreset(), undefined)).toThrow('当前无法保存本地预设。')
  })
})
