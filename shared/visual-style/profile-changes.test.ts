/*
 * Checks how a project's profile changes when a preset is applied, texts are edited, an analysis
 * is saved or a palette is replaced. Most cases start from styled() and chain the functions as an
 * author's actions would follow one another. Several send the result through
 * normalizeVisualStyleProfile, because a change counts only if it survives being stored and
 * loaded.
 */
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
  withEarlierCard,
  withPalettePicture,
} from './profile-changes'
import type { VisualStyleProfile } from './types'

/**
 * The normalizer fills the missing texts from the preset and switches the reference on, so a later
 * switch-off is visible. It returns null without a known render mode, hence the assertion at the
 * end.
 */
const styled = () =>
  normalizeVisualStyleProfile({
    presetId: 'nichuan',
    renderMode: 'live-action',
    scene: { artDirection: { presetId: 'royal' } },
    references: [{ id: 'r1', sourcePath: 'assets/r1.png' }],
  })!

it('carries the design, the style of the people and the switched-off references and palette over to another preset', () => {
  const [characterCanvasStyle] = canvasImageStyles
  const projectPalette = { prompt: '灰蓝', imagePath: 'p.png', enabled: true, sourceReferenceCount: 1, updatedAt: '' }
  const current = { ...styled(), characterCanvasStyle, projectPalette }
  const preset = createBuiltInVisualStyleProfile('female-3d')
  expect(applyVisualStylePreset(current, 'female-3d')).toEqual({
    ...preset,
    characterCanvasStyle,
    projectPalette: { ...projectPalette, enabled: false },
    scene: { ...preset.scene, artDirection: current.scene.artDirection },
    references: [{ ...current.references[0], enabled: false }],
  })
  // The same object comes back for the preset already in use, so choosing it again does not switch
  // the references and palette off.
  expect(applyVisualStylePreset(current, 'nichuan')).toBe(current)
  // toStrictEqual also rejects keys that hold undefined: without a current profile, no empty
  // canvas style, palette or design may be added.
  expect(applyVisualStylePreset(null, 'female-3d')).toStrictEqual(preset)
})

it('makes an edited preset custom, says so once, and stores it as it is', () => {
  const current = styled()
  // The first edit trims ' 胶片 ' and drops the blank camera, so the preset's camera text stays.
  const once = editVisualStyleTexts(current, { sharedPrompt: ' 胶片 ', scene: { lighting: '烛光', camera: ' ' } })
  const twice = editVisualStyleTexts(once, { character: { hair: '短发' } })
  // The second edit adds neither another suffix to the name nor a new origin. ownTexts follows the
  // field order of the profile (shared prompt, lighting, hair), whatever the order of the edits.
  expect(twice).toEqual({
    ...styled(),
    presetId: 'custom',
    madeFrom: 'nichuan',
    name: `${current.name}（自定义）`,
    sharedPrompt: '胶片',
    ownTexts: ['胶片', '烛光', '短发'],
    scene: { ...styled().scene, lighting: '烛光' },
    character: { ...styled().character, hair: '短发' },
  })
  // Loading must leave ownTexts and madeFrom as they are, or the written texts could no longer be
  // told from those of the preset.
  expect(normalizeVisualStyleProfile(twice)).toEqual(twice)
})

it('tells written texts from those of a preset, also under another name', () => {
  const custom = createCustomVisualStyleProfile(styled())
  const written = editVisualStyleTexts(custom, { character: { hair: '短发' } })
  const profiles = [styled(), custom, written, { ...custom, styleConstraint: '冷色' }]
  // The bare custom copy differs from its preset only in id and name, so nothing would be lost
  // with it. New hair text or a constraint alone is enough to make the answer true.
  expect(profiles.map(hasOwnStyleTexts)).toEqual([false, false, true, true])
})

it('keeps the references and the environment design of the moment when an analysis is saved', () => {
  // 600 characters exceed the limit of 500, so the saved constraint is cut. The latest profile has
  // lost its references and design since the analysis began, and the result must not bring them
  // back.
  const analyzed = createCustomVisualStyleProfile(styled(), '冷'.repeat(600))
  const latest = { ...styled(), references: [], scene: { ...styled().scene, artDirection: undefined } }
  expect(adoptAnalyzedVisualStyle(analyzed, latest)).toEqual({
    ...analyzed,
    styleConstraint: '冷'.repeat(500),
    scene: { ...analyzed.scene, artDirection: undefined },
    references: [],
  })
})

it('leads from each palette back to those that it has replaced', () => {
  // An empty image path makes a plan: a palette with a prompt and no picture yet.
  const planned = (prompt: string) => withPalettePicture(styled(), prompt, '')
  const shown = (profile: VisualStyleProfile) => {
    const { projectPalette } = normalizeVisualStyleProfile(profile)!
    // Lists the present palette first and then its earlier cards, a picture by its path and a plan
    // by its prompt.
    return [projectPalette!, ...(projectPalette!.earlierCards ?? [])].map((card) => card.imagePath || card.prompt)
  }
  // The plan 冷 leaves no card when one.png is drawn, since its prompt is the same and it has no
  // picture. one.png does leave a card when two.png follows.
  const drawn = withPalettePicture(withPalettePicture(planned('冷'), '冷', 'one.png'), '冷', 'two.png')
  expect(shown(drawn)).toEqual(['two.png', 'one.png'])
  // A new plan replaces two.png, which moves to the front of the earlier cards.
  const replanned = adoptAnalyzedVisualStyle(planned('暖'), drawn)
  expect(shown(replanned)).toEqual(['暖', 'two.png', 'one.png'])
  // Going back to one.png takes it out of the earlier cards and puts the replaced plan 暖 there, so
  // no card is listed twice. The card brings its own prompt along, here 冷.
  const back = withEarlierCard(replanned, { prompt: '冷', imagePath: 'one.png' })
  expect([shown(back), back.projectPalette?.prompt]).toEqual([['one.png', '暖', 'two.png'], '冷'])
  expect(shown(withEarlierCard(back, { prompt: '暖', imagePath: '' }))).toEqual(['暖', 'one.png', 'two.png'])
})

it('draws people in the medium of their project until the author chooses a style', () => {
  const [drawn] = canvasImageStyles
  // No profile gives the 3D style, a live-action profile its own medium, and a chosen canvas style
  // wins over the live-action project around it.
  const styles = [null, styled(), { ...styled(), characterCanvasStyle: drawn }].map((profile) =>
    characterCanvasStyleForPrompt(profile),
  )
  expect(styles.map((style) => style?.renderMode)).toEqual(['stylized-3d', 'live-action', 'stylized-3d'])

  const polished = createBuiltInVisualStyleProfile('commercial-polished')
  const relit = normalizeVisualStyleProfile(editVisualStyleTexts(polished, { scene: { lighting: '烛光' } }))
  // Editing renames the profile and makes it custom, yet the people keep the style of the preset
  // it was made from.
  expect([polished, relit].map((profile) => characterCanvasStyleForPrompt(profile)?.name)).toEqual([
    '都市精品剧',
    '都市精品剧',
  ])
})
