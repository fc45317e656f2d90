/*
 * Switches one workspace from style to style and asks after each switch which of three pictures
 * were drawn in another style than the present one. Every step starts from the profile that the
 * step before left in `held`, so the order of the expectations matters.
 */
import { aCharacter, aWorkspace } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { normalizeVisualStyleProfile } from '@shared/visual-style/normalize-profile'
import { editVisualStyleTexts } from '@shared/visual-style/profile-changes'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import { expect, test } from 'vitest'
import { isOfFormerStyle, withFormerPictures } from './former-style'

test('pictures are of a former style until that is back, and people only where theirs has changed', () => {
  let held = aWorkspace({
    characters: [aCharacter({ characterImages: ['assets/lin.png'] })],
    propItems: [{ id: 'bell', name: '铜铃', propImages: ['assets/bell.png'] }],
  })
  // The folder differs from the stored one on purpose: only the file name is hashed, so
  // `copies/bell.png` finds `assets/bell.png`.
  const former = () =>
    (
      [
        ['character', 'lin'],
        ['prop', 'bell'],
        ['prop', 'new'],
      ] as const
    ).flatMap(([kind, name]) => (isOfFormerStyle(kind, `copies/${name}.png`, held.visualStyleProfile) ? name : []))
  function change(next: VisualStyleProfile) {
    held = { ...held, visualStyleProfile: normalizeVisualStyleProfile(withFormerPictures(held, next)) }
    return former()
  }
  // The next preset knows nothing of the earlier ones.
  const choose = (presetId: string) => change(createBuiltInVisualStyleProfile(presetId))
  expect(choose('guoman-semi-real')).toEqual(['bell'])
  expect(choose('refined-soft')).toEqual(['bell'])
  // Added under refined-soft, so the next switch files it there, while the bell stays filed under
  // its first style. Hence only the bell is left over once refined-soft is back.
  held.propItems[0]!.propImages.push('assets/new.png')
  expect(choose('commercial-polished')).toEqual(['lin', 'bell', 'new'])
  expect(choose('refined-soft')).toEqual(['bell'])
  // Under another name it is the same style.
  const custom = createCustomVisualStyleProfile(held.visualStyleProfile)
  expect(change(custom)).toEqual(['bell'])
  // `propPrompt` is no part of what people are compared by, so lin stays out.
  expect(change(editVisualStyleTexts(custom, { propPrompt: '器物逆光' }))).toEqual(['bell', 'new'])
})
