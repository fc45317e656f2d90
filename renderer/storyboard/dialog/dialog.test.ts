import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { aParallelDocument } from '@shared/testing/builders'
import { beforeEach, expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import { readScriptSplitPreferences, rememberScriptSplitPreferences } from './preferences'
import { DEFAULT_SETUP, initialSetup } from './setup'
import { useDirectorChoices } from './use-director-choices'

const told: string[] = []
vi.mock('naive-ui', () => {
  const tell = (text: string) => told.push(text)
  return { useMessage: () => ({ info: tell, warning: tell, success: tell, error: tell }) }
})

const KEY = 'vane-script-split-preferences'
beforeEach(() => {
  localStorage.clear()
  told.length = 0
})

test.each([
  ['没有 JSON', {}],
  ['{"storyboardDuration":"60","storyboardSegmentCount":0,"storyboardStyle":null,"storyboardWuxiEnabled":"yes"}', {}],
  ['{"storyboardWildCameraEnabled":true}', { wildCameraLevel: 'full' }],
  ['{"storyboardWildCameraEnabled":true,"storyboardWildCameraLevel":"accent"}', { wildCameraLevel: 'accent' }],
  [
    '{"storyboardSegmentCount":"unlimited","storyboardAutoSoftCheckEnabled":false}',
    { segmentCount: 'unlimited', autoSoftCheckEnabled: false },
  ],
])('the stored preferences %s open the dialog', (text, chosen) => {
  localStorage.setItem(KEY, text)
  expect(initialSetup(readScriptSplitPreferences())).toMatchObject({ ...DEFAULT_SETUP, ...chosen })
})

test('remembering one choice keeps the others, also those of another version', () => {
  localStorage.setItem(KEY, '{"storyboardDuration":"45","later":1}')
  rememberScriptSplitPreferences({ wuxiEnabled: true })
  expect(JSON.parse(localStorage.getItem(KEY) ?? '')).toEqual({
    storyboardDuration: '45',
    storyboardWuxiEnabled: true,
    later: 1,
  })
})

test('a document opens as it was made, whatever is preferred', () => {
  const preferences = { duration: '15', style: 'q-expression', autoSoftCheckEnabled: false } as const
  const storyboardOptions = normalizeStoryboardOptions({ scriptSplitStoryboardDuration: '20' })
  expect(initialSetup(preferences, aParallelDocument({ storyboardOptions }))).toEqual({
    ...DEFAULT_SETUP,
    duration: '20',
  })
  expect(initialSetup(preferences, aParallelDocument({ storyboardDuration: '45' }))).toEqual({
    ...DEFAULT_SETUP,
    duration: '45',
  })
})

function startChoices(version = '1.16.0') {
  const creative = normalizeStoryboardCreativeConfig({ projectTone: '冷色' })
  return useDirectorChoices(shallowRef({ version }), { setup: DEFAULT_SETUP, creative })
}

test('a genre brings its recipe, and takes it away again only while nobody has changed it', () => {
  const choices = startChoices()
  choices.handleGenreChange('mystery')
  expect(choices.setup.value).toMatchObject({ wildCameraLevel: 'accent', emotionImpactLevel: 'restrained' })
  expect(choices.creative.value).toMatchObject({ genre: 'mystery', projectTone: '冷色' })
  choices.handleGenreChange('none')
  expect(choices.creative.value.modules).toEqual([])
  expect(choices.setup.value.emotionImpactLevel).toBe('off')

  choices.handleGenreChange('mystery')
  choices.toggleModule('flashback')
  choices.handleGenreChange('none')
  expect(choices.creative.value.modules).toContain('flashback')
  expect(told.at(-1)).toBe('当前有手动调整的模块，已为你保留。')

  choices.setAutoMatchGenreModules(false)
  const { modules } = choices.creative.value
  choices.handleGenreChange('comedy')
  expect(choices.creative.value).toMatchObject({ genre: 'comedy', modules })
})

test('a comic medium quickens the cut unless the author has set it', () => {
  const choices = startChoices('1.14.0')
  choices.handleProductionMediumChange('comic-3d')
  expect(choices.setup.value.shotPacing).toBe('fast-cut')
  choices.setStoryboardShotPacing('classic')
  choices.handleProductionMediumChange('comic-2d')
  expect(choices.setup.value.shotPacing).toBe('classic')
  choices.setStoryboardShotPacing('acting-long-take')
  expect(choices.setup.value.shotPacing).toBe('classic')
})

test('what an older skill cannot render is left out and named', () => {
  const choices = startChoices('1.12.0')
  choices.handleGenreChange('mystery')
  expect(choices.creative.value.modules).toEqual(['opening-3s-hook', 'identity-reveal'])
  expect(choices.recipeStatus.value).toBe(
    '已套用「悬疑推理」推荐配方。已跳过 信息差悬念、微表情演技、声音桥与声画对位。同步自动分镜 Skill v1.14.0 或更高版本后可用。',
  )
})
