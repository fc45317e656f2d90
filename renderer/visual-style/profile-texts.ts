// The texts of a profile, as the dialogs show them.
import { BUILT_IN_VISUAL_STYLE_PRESETS } from '@shared/visual-style/built-in-presets'
import {
  applyVisualStylePreset,
  editVisualStyleTexts,
  type VisualStyleTextEdits,
} from '@shared/visual-style/profile-changes'
import type { VisualStyleAnalysis, VisualStyleProfile, VisualStyleScope } from '@shared/visual-style/types'

interface ProfileText {
  label: string
  text: string
  /** The kinds of asset whose pictures or descriptions read it. */
  scopes: readonly VisualStyleScope[]
  writeTo(edits: VisualStyleTextEdits, text: string): void
}

const SCENE_LABELS = [
  ['prompt', '场景风格'],
  ['lighting', '光线'],
  ['palette', '色彩'],
  ['atmosphere', '空气感'],
  ['camera', '镜头'],
] as const
const CHARACTER_LABELS = [
  ['prompt', '人物风格'],
  ['skin', '皮肤'],
  ['hair', '头发'],
  ['costume', '服装'],
] as const

export function profileTexts(profile: VisualStyleProfile | VisualStyleAnalysis): ProfileText[] {
  const own = (
    field: 'sharedPrompt' | 'negativePrompt' | 'propPrompt',
    label: string,
    scopes: readonly VisualStyleScope[],
  ): ProfileText => ({
    label,
    scopes,
    text: profile[field],
    writeTo: (edits, text) => (edits[field] = text),
  })
  return [
    own('sharedPrompt', '共享视觉风格', ['scene', 'prop']),
    ...CHARACTER_LABELS.map(
      ([field, label]): ProfileText => ({
        label,
        scopes: ['character'],
        text: profile.character[field],
        writeTo: (edits, text) => (edits.character = { ...edits.character, [field]: text }),
      }),
    ),
    ...SCENE_LABELS.map(
      ([field, label]): ProfileText => ({
        label,
        scopes: ['scene'],
        text: profile.scene[field],
        writeTo: (edits, text) => (edits.scene = { ...edits.scene, [field]: text }),
      }),
    ),
    own('propPrompt', '道具风格', ['prop']),
    own('negativePrompt', '负面约束', ['scene', 'prop']),
  ]
}

/** What a model has not written, by its labels. */
export function textsLeftOut(analysis: VisualStyleAnalysis): string[] {
  const blank = profileTexts(analysis).filter(({ text }) => !text)
  return [...blank.map(({ label }) => label), ...(analysis.palettePrompt ? [] : ['11色色卡方案'])]
}

/** What the author has changed of the texts that the form opened with. Others may have been written elsewhere since. */
export function changedTexts(opened: readonly ProfileText[], form: readonly ProfileText[]): VisualStyleTextEdits {
  const edits: VisualStyleTextEdits = {}
  for (const [index, { text, writeTo }] of form.entries()) if (text !== opened[index]?.text) writeTo(edits, text)
  return edits
}

/** Filmed or animated instead. The texts of presets give way; those that the author or an analysis has written stay. */
export function inOtherMedium(profile: VisualStyleProfile): VisualStyleProfile {
  const { renderMode, styleConstraint, projectPalette } = profile
  const usual = BUILT_IN_VISUAL_STYLE_PRESETS.flatMap(({ create }) => profileTexts(create()).map(({ text }) => text))
  const own: VisualStyleTextEdits = {}
  for (const { text, writeTo } of profileTexts(profile)) if (!usual.includes(text)) writeTo(own, text)
  const other = BUILT_IN_VISUAL_STYLE_PRESETS.find(({ create }) => create().renderMode !== renderMode)
  const preset = applyVisualStylePreset(profile, other?.id ?? '')
  return editVisualStyleTexts({ ...preset, styleConstraint, projectPalette }, own)
}

/** What `late` would replace of the author's own texts, and of whatever was written since `before`. */
export function contestedTexts(before: VisualStyleProfile, now: VisualStyleProfile, late: VisualStyleProfile) {
  const [old, answer] = [profileTexts(before), profileTexts(late)]
  return profileTexts(now).flatMap((entry, at) => {
    const { text } = entry
    const lateText = answer[at]?.text ?? ''
    const isOwn = text !== old[at]?.text || now.ownTexts?.includes(text)
    return isOwn && text.trim() && text !== lateText ? [{ ...entry, lateText }] : []
  })
}
