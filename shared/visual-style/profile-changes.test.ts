import { characterCanvasStyleForPrompt } from '@shared/characters/image-prompt'
import { expect, it } from 'vitest'
import { createBuiltInVisualStyleProfile } from './built-in-presets'
import { canvasImageStyles } from './canvas-styles'
import { createCustomVisualStyleProfile } from './custom-profile'
import { normalizeVisualStyleProfile } from './normalize-profile'
import {
  adoptAnalyzedVisualStyle,
  applyVisualStylePreset,
  editVisualStyleTexts,
  hasOwnStyleTexts,
} from './profile-changes'

const styled = () =>
  normalizeVisualStyleProfile({
    presetId: 'nichuan',
    renderMode: 'live-action',
    scene: { artDirection: { presetId: 'royal' } },
    references: [{ id: 'r1', sourcePath: 'assets/r1.png' }],
  })!

it('carries the design, the style of the people and the switched-off references over to another preset', () => {
  const [characterCanvasStyle] = canvasImageStyles
  const current = { ...styled(), characterCanvasStyle }
  const preset = createBuiltInVisualStyleProfile('female-3d')
  expect(applyVisualStylePreset(current, 'female-3d')).toEqual({
    ...preset,
    characterCanvasStyle,
    scene: { ...preset.scene, artDirection: current.scene.artDirection },
    references: [{ ...current.references[0], enabled: false }],
  })
  expect(applyVisualStylePreset(current, 'nichuan')).toBe(current)
  expect(applyVisualStylePreset(null, 'female-3d')).toStrictEqual(preset)
})

it('makes an edited preset custom, says so once, and stores it as it is', () => {
  const current = styled()
  const once = editVisualStyleTexts(current, { sharedPrompt: ' 胶片 ', scene: { lighting: '烛光', camera: ' ' } })
  const twice = editVisualStyleTexts(once, { character: { hair: '短发' } })
  expect(twice).toEqual({
    ...styled(),
    presetId: 'custom',
    name: `${current.name}（自定义）`,
    sharedPrompt: '胶片',
    ownTexts: ['胶片', '烛光', '短发'],
    scene: { ...styled().scene, lighting: '烛光' },
    character: { ...styled().character, hair: '短发' },
  })
  expect(normalizeVisualStyleProfile(twice)).toEqual(twice)
})

it('tells written texts from those of a preset, also under another name', () => {
  const custom = createCustomVisualStyleProfile(styled())
  const written = editVisualStyleTexts(custom, { character: { hair: '短发' } })
  const profiles = [styled(), custom, written, { ...custom, styleConstraint: '冷色' }]
  expect(profiles.map(hasOwnStyleTexts)).toEqual([false, false, true, true])
})

it('keeps the references and the environment design of the moment when an analysis is saved', () => {
  const analyzed = createCustomVisualStyleProfile(styled(), '冷'.repeat(600))
  const latest = { ...styled(), references: [], scene: { ...styled().scene, artDirection: undefined } }
  expect(adoptAnalyzedVisualStyle(analyzed, latest)).toEqual({
    ...analyzed,
    styleConstraint: '冷'.repeat(500),
    scene: { ...analyzed.scene, artDirection: undefined },
    references: [],
  })
})

it('draws people in the medium of their project until the author chooses a style', () => {
  const [drawn] = canvasImageStyles
  const styles = [null, styled(), { ...styled(), characterCanvasStyle: drawn }].map((profile) =>
    characterCanvasStyleForPrompt(profile),
  )
  expect(styles.map((style) => style?.renderMode)).toEqual(['stylized-3d', 'live-action', 'stylized-3d'])
})
