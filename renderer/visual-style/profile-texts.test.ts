import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { normalizeVisualStyleProfile } from '@shared/visual-style/normalize-profile'
import { editVisualStyleTexts } from '@shared/visual-style/profile-changes'
import { expect, it } from 'vitest'
import { changedTexts, contestedTexts, inOtherMedium, profileTexts } from './profile-texts'

it('leaves the texts alone that another window has changed while the form was open', () => {
  const profile = createBuiltInVisualStyleProfile(BUILT_IN_VISUAL_STYLE_PRESETS[0]!.id)
  const opened = profileTexts(profile)
  const write = (label: string, text: string) =>
    changedTexts(
      opened,
      opened.map((entry) => (entry.label === label ? { ...entry, text } : entry)),
    )
  const elsewhere = editVisualStyleTexts(profile, write('光线', '逆光'))
  const saved = editVisualStyleTexts(elsewhere, write('色彩', '青灰'))
  expect(saved.scene).toEqual({ ...profile.scene, lighting: '逆光', palette: '青灰' })
})

it('asks for what the author has corrected after the first analysis when the second one is saved', () => {
  const analysed = (light: string) => {
    const { scene, ...profile } = createCustomVisualStyleProfile()
    return { ...profile, scene: { ...scene, lighting: light, palette: `${light}下的青灰` } }
  }
  const corrected = normalizeVisualStyleProfile(
    editVisualStyleTexts(analysed('晨光'), { scene: { lighting: '烛光' } }),
  )!
  expect(contestedTexts(corrected, corrected, analysed('逆光'))).toMatchObject([
    { label: '光线', text: '烛光', lateText: '逆光' },
  ])
})

it('takes the texts of a preset along into another medium, and keeps those of the author', () => {
  const animated = createBuiltInVisualStyleProfile('female-3d')
  const written = editVisualStyleTexts(animated, { sharedPrompt: '真人古装剧，实景拍摄', scene: { lighting: '烛光' } })
  const filmed = normalizeVisualStyleProfile(inOtherMedium(written))!
  const preset = createBuiltInVisualStyleProfile(filmed.madeFrom!)
  expect(filmed).toMatchObject({
    ...{ renderMode: 'live-action', sharedPrompt: '真人古装剧，实景拍摄', negativePrompt: preset.negativePrompt },
    scene: { ...preset.scene, lighting: '烛光' },
    ...{ character: preset.character, propPrompt: preset.propPrompt, downstream: preset.downstream },
  })
  expect(inOtherMedium(filmed)).toMatchObject({ renderMode: 'stylized-3d', sharedPrompt: '真人古装剧，实景拍摄' })
})
