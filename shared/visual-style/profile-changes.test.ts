import { expect, it } from 'vitest'
import { createBuiltInVisualStyleProfile } from './built-in-presets'
import { createCustomVisualStyleProfile } from './custom-profile'
import { normalizeVisualStyleProfile } from './normalize-profile'
import { adoptAnalyzedVisualStyle, applyVisualStylePreset, editVisualStyleTexts } from './profile-changes'

const styled = () =>
  normalizeVisualStyleProfile({
    presetId: 'nichuan',
    renderMode: 'live-action',
    scene: { artDirection: { presetId: 'royal' } },
    references: [{ id: 'r1', sourcePath: 'assets/r1.png' }],
  })!

it('carries the design and the switched-off references over to another preset', () => {
  const current = styled()
  const preset = createBuiltInVisualStyleProfile('female-3d')
  expect(applyVisualStylePreset(current, 'female-3d')).toEqual({
    ...preset,
    scene: { ...preset.scene, artDirection: current.scene.artDirection },
    references: [{ ...current.references[0], enabled: false }],
  })
  expect(applyVisualStylePreset(current, 'nichuan')).toEqual(styled())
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
    scene: { ...styled().scene, lighting: '烛光' },
    character: { ...styled().character, hair: '短发' },
  })
  expect(normalizeVisualStyleProfile(twice)).toEqual(twice)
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
