// A sheet layout made for one human ruins the picture of a creature or a crowd, so the host refuses such prompts.
import type { CharacterVisualForm } from '@shared/characters/types'

const SINGLE_PERSON_PHRASES = ['标准人物三视图资产图', '角色正面大头像', '中央头像、左侧缺头身体']

/** No fixed text that may join the prompt of such a character holds one of these. */
const REFUSED_LAYOUT_PHRASES = {
  'non-human': [...SINGLE_PERSON_PHRASES, '头部和脸部完全不出现', '双眼自然睁开'],
  crowd: [...SINGLE_PERSON_PHRASES, '左侧放置同一角色的全身微侧面身体参考'],
}

const holdsAny = (prompt: string, phrases: string[]) => phrases.some((phrase) => prompt.includes(phrase))

/** The refusal, or empty text when the prompt fits. */
export function characterAssetPromptLayoutMismatch(prompt: string, visualForm?: CharacterVisualForm): string {
  const refused = visualForm === 'non-human' && holdsAny(prompt, REFUSED_LAYOUT_PHRASES['non-human'])
  return refused ? '非人角色不能提交人类头像/缺头身体三视图提示词' : ''
}

export function characterCrowdPromptLayoutMismatch(prompt: string): string {
  return holdsAny(prompt, REFUSED_LAYOUT_PHRASES.crowd)
    ? '人群人物资产必须使用多人正面全身群像版式，不能使用单人物三视图或四视图提示词'
    : ''
}
