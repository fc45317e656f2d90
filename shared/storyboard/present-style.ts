// A storyboard repeats how the project looked when it was made. Whoever orders from it is told how it looks now.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { anyOf } from '@shared/text/search'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { describeMedium, mediumOf } from '@shared/visual-style/style-prompts'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { StoryboardOptions } from './types'
import { markdownSection } from './units/automatic-readers'
import { LOCK_SECTION } from './units/lock-section'

const FITTING = { 'live-action': /auto|live/, 'stylized-3d': /auto|3d/, drawn: /auto|comic/ }

/** Whether a storyboard's medium is that of the project's style. Nobody knows of an author's own whether it is flat. */
export const isOfMedium = (profile?: VisualStyleProfile | null, medium = 'auto') =>
  (profile ? FITTING[mediumOf(profile)] : /auto/).test(medium)

/** Empty without a style, and nothing where the author has chosen another medium for this storyboard. */
export const toldStyle = (profile?: VisualStyleProfile | null, options?: StoryboardOptions): string | undefined =>
  isOfMedium(profile, options?.productionMedium) ? (profile && describeMedium(profile)) || '' : undefined

const STYLE_LINE =
  /^([ \t>*-]*(?:载体|画风|视觉风格)(?:\*\*)?[ \t]*[：:](?:\*\*)?[ \t]*)(.+?)(?=[^\p{L}\p{N}]画幅|[｜|]|$)/gmu

/** The name and the medium of 女频3D（风格化3D动画）. */
const partsOf = (style: string) => /^(.*)（(.*)）$/.exec(style)?.slice(1) ?? []

const styleLinesOf = ({ content }: ChapterParallelDocument) =>
  markdownSection(getScriptSplitTextFromEditorContent(content), LOCK_SECTION).match(STYLE_LINE)?.join('\n') ?? ''

/** The storyboard with the text that its author, or a repair that he has ordered, has given it. */
export function editedTo(held: ChapterParallelDocument, content: string): ChapterParallelDocument {
  const madeStyle = held.isEdited ? held.madeStyle : styleLinesOf(held)
  return { ...held, content, isEdited: true, madeStyle }
}

/** The text of a storyboard for an order. What the author has written there himself stays. */
export function storyboardToOrder(document: ChapterParallelDocument, profile?: VisualStyleProfile | null): string {
  const { visualStyle: told, isEdited, madeStyle } = document
  const text = getScriptSplitTextFromEditorContent(document.content)
  const now = toldStyle(profile)
  if (told === undefined || !now || told === now) return text
  const [former, present] = [told, now].map((style) => [style, ...partsOf(style)]) as [string[], string[]]
  const named = new RegExp(anyOf(former.filter(Boolean)) || '(?!)', 'g')
  const locks = markdownSection(text, LOCK_SECTION)
  const hasOwnStyle = isEdited && madeStyle !== styleLinesOf(document)
  // What the model has said there, it has said of the former one.
  const restyled = (look: string) => (hasOwnStyle ? look.replace(named, (part) => present[former.indexOf(part)]!) : now)
  const presentLocks = locks.replace(STYLE_LINE, (_, label: string, look: string) => label + restyled(look))
  return text.replace(locks, () => presentLocks)
}

/** Whether whoever reads it finds another style there than its clips are ordered in. */
export const tellsFormerStyle = (document?: ChapterParallelDocument, profile?: VisualStyleProfile | null): boolean =>
  !!document && storyboardToOrder(document, profile) !== getScriptSplitTextFromEditorContent(document.content)
