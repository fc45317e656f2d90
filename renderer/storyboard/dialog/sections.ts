// The five parts of the storyboard's configuration.
import type { StoryboardCreativeConfig } from '@shared/storyboard/types'
import type { StoryboardSetup } from './setup'

export const SECTIONS = ['片段与画面', '表演与镜头', '题材与人物', '表现模块', '检查与模型'] as const

/** By section, whether the author has chosen something there. */
export function configuredSections(setup: StoryboardSetup, creative: StoryboardCreativeConfig): boolean[] {
  const { wildCameraLevel, emotionImpactLevel, style, wuxiEnabled, audioPolicy, contentReviewEnabled } = setup
  const { genre, projectTone, characters, modules } = creative
  return [
    true,
    wildCameraLevel !== 'off' ||
      emotionImpactLevel !== 'off' ||
      style !== 'native' ||
      wuxiEnabled ||
      audioPolicy !== 'no-bgm',
    genre !== 'none' || projectTone !== '' || characters.length > 0,
    modules.length > 0,
    contentReviewEnabled,
  ]
}

const REACHED_BELOW_TOP = 96
const NEAR_END = 12

/** The number, from 1, of the section that is being read. */
export function activeSectionOf(pane: HTMLElement, sections: readonly HTMLElement[]): number {
  if (pane.scrollHeight - pane.clientHeight - pane.scrollTop < NEAR_END) return sections.length
  const line = pane.getBoundingClientRect().top + REACHED_BELOW_TOP
  return Math.max(1, sections.filter((section) => section.getBoundingClientRect().top <= line).length)
}
