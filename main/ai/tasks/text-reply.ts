import { readDocument, readManuscript, tellsText, withoutFence } from '@shared/ai/manuscript'
import type { AiTaskContext } from '@shared/ai/types'
import type { TextResult } from '@shared/ai/writing-results'
import { stripShortDramaHookPreviewLabels } from '@shared/short-drama/hook-labels'
import { dialogueColonIndex, speakersOf } from '@shared/storyboard/dialogue'
import { isForeign } from '@shared/text/language'
import { asRecord, asText, scalarText } from '@shared/values'

// The studio knows a script's lines by their marks: △ 动作, and 林晚（冷笑）：台词.

const OTHER_ACTION_MARK = /^\s*(?:[-*•]\s*△|▲)\s*/

function withKnownMarks(line: string): string {
  if (OTHER_ACTION_MARK.test(line)) return line.replace(OTHER_ACTION_MARK, '△ ')
  const colon = dialogueColonIndex(line)
  const label = line.slice(0, Math.max(colon, 0)).trim()
  if (speakersOf(label).length === 0) return line
  const speaker = label
    .replace(/^【(.*)】/, '$1')
    .replace(/\s*[(（]\s*/g, '（')
    .replace(/\s*[)）]\s*/g, '）')
  return `${speaker}：${line.slice(colon + 1).trimStart()}`
}

/** A model's script with those marks, where it has written others. Lines in `own` are the author's. English has none. */
function withScriptMarks(script: string, own: string): string {
  if (isForeign(script)) return script
  const ownLines = new Set(own.split('\n').map((line) => line.trim()))
  const lines = script.split('\n')
  return lines.map((line) => (ownLines.has(line.trim()) ? line : withKnownMarks(line))).join('\n')
}

type Input = { context: AiTaskContext }

/** The reply as it stands, without a code fence that wraps all of it. */
export const normalizeAssistantText = (reply: string): TextResult => ({ content: withoutFence(reply) })

/** The members that every plain-text handler shares. The repair pass would answer JSON, so they have none. */
export const TEXT_REPLY = {
  outputType: 'text',
  repairOnValidationFailure: false,
  normalize: normalizeAssistantText,
  validate: ({ content }: TextResult) => content !== '',
  texts: ({ content }: TextResult) => [content],
} as const

/** A document in Markdown. */
export const DOCUMENT_REPLY = {
  ...TEXT_REPLY,
  normalize: (reply: string): TextResult => ({ content: readDocument(reply) }),
} as const

/** How the chapter or episode before it ends. */
const endingBefore = ({ previousChapterHandoff, previousEpisodeHandoff }: AiTaskContext) =>
  asText(asRecord(previousEpisodeHandoff ?? previousChapterHandoff).endingText)

/** A chapter's text. Its title stands above the editor already. */
export const CHAPTER_REPLY = {
  ...TEXT_REPLY,
  normalize: (reply: string, { context }: Input): TextResult => ({
    content: readManuscript(reply, {
      own: asText(context.chapterContent),
      title: scalarText(context.chapterTitle),
      before: endingBefore(context),
    }),
  }),
} as const

/**
 * A script in the studio's marks. What was said around it goes first: a preview section at the end would take its closing
 * line along. Ahead of that section there may be more of it.
 */
export function readScript(reply: string, { own = '', title }: { own?: string; title?: string }): string {
  const read = (text: string) => readManuscript(text, { own, title })
  const script = stripShortDramaHookPreviewLabels(read(reply))
  return withScriptMarks(tellsText(reply, { own, title }) ? script : read(script), own)
}

/** An episode's text, which begins with its title. */
export const EPISODE_REPLY = {
  ...TEXT_REPLY,
  normalize: (reply: string, { context }: Input): TextResult => ({
    content: readScript(reply, { own: asText(context.chapterContent) }),
  }),
} as const
