// The order in which facts, style and rules stand in the prompt of a scene or a prop.
import type { CharacterVisualForm } from '@shared/characters/types'
import { joinLines, labelled, linesOf, type PromptText } from '../prompt-text'
import { sanitizeImageGenerationPrompt } from '../sanitizers'
import type { CharacterCanvasStyle, SceneArtDirection, VisualStyleProfile } from '../types'
import { exceptNames } from '../word-patterns'

export interface SceneImageFacts {
  locationTime?: string
  spatialSkeleton?: string
  materials?: string
  fixtures?: string
  foreground?: string
  midground?: string
  background?: string
  lighting?: string
  atmosphere?: string
  camera?: string
}

export interface AssetPromptInput {
  /** Without one, scenes and props are drawn from the prefix and their own texts alone. */
  profile?: VisualStyleProfile | null
  /** The panel's unified prefix. */
  legacyPrefix?: string
  facts?: PromptText
  /** The studio's own rules. They speak of ruins and poverty, and say nothing of this place. */
  guard?: string
  /** Names in the texts, of cards and of the project. No rewrite touches them. */
  names?: readonly string[]
  assetDescription?: PromptText
  /** The output and layout instruction; for a character the sheet template. */
  outputPrompt?: PromptText
  /** How many style reference images go with the request. */
  referenceCount?: number
  referenceStyleMode?: 'visual-bible'
  sceneArtDirection?: SceneArtDirection
  sceneFacts?: SceneImageFacts
  characterCanvasStyle?: Pick<CharacterCanvasStyle, 'prompt'> | null
  visualForm?: CharacterVisualForm
}

interface Assembly {
  styleLines?: readonly string[]
  mediaLock?: string
  finalConstraint?: string
}

function referenceLine({ referenceCount = 0, referenceStyleMode }: AssetPromptInput, profile: VisualStyleProfile) {
  if (referenceCount <= 0) return ''
  const given = `已提供 ${referenceCount} 张已批准的`
  if (referenceStyleMode === 'visual-bible') {
    return `${given}项目视觉圣经参考图，只继承视觉圣经允许的画法、材质、色彩、光影和完成度，不复制其中具体人物身份、场景内容、道具身份、商标或文字。`
  }
  return profile.renderMode === 'live-action'
    ? `${given}项目风格参考图，只继承真人摄影质感、选角真实度、服化道完成度、材质、色彩和光线，不复制其中具体演员身份、人物五官、场景内容、商标或文字。`
    : `${given}项目风格参考图，只继承画法、材质软硬度、色彩和光影，不复制其中具体人物身份或场景内容。`
}

export function compilePrompt(
  input: AssetPromptInput,
  { styleLines = [], mediaLock = '', finalConstraint = '' }: Assembly = {},
): string {
  const { profile, legacyPrefix, facts, guard, assetDescription, outputPrompt } = input
  const body = profile
    ? [
        ...linesOf(facts, guard),
        labelled('项目统一视觉风格（画法真相源）', profile.sharedPrompt),
        labelled('媒介硬锁', mediaLock),
        ...styleLines,
        ...linesOf(assetDescription),
        referenceLine(input, profile),
        ...linesOf(outputPrompt),
        labelled('负面约束', profile.negativePrompt),
      ]
    : [...linesOf(legacyPrefix, facts, guard, assetDescription), ...styleLines, ...linesOf(outputPrompt)]
  const prompt = joinLines([...body, labelled('高级局部覆盖', legacyPrefix), finalConstraint, mediaLock])
  return exceptNames(prompt, input.names, sanitizeImageGenerationPrompt)
}
