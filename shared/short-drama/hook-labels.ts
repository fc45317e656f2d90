// Models like to label an episode's hook, to append a preview and to add notes. None of it belongs in a script.
import { readScriptLine } from '@shared/screenplay/script-line'
import { toSimplified } from '@shared/text/script'

/** At the start of a line: in brackets, before a colon or alone, so that a line such as "Next door …" is no label. */
function labelPattern(names: string): string {
  const bracketed = `[【\\[][ \\t]*(?:${names})[ \\t]*[：:]?[】\\]]`
  const bare = `(?:${names})[* \\t]*(?:[：:]|$)`
  return `^[ \\t\\u3000>#*△-]*(?:${bracketed}|${bare})`
}

const HOOK_PREVIEW_SECTION_RE = new RegExp(labelPattern('下一?集预告|Next(?: Episode)?'), 'i')
const HOOK_PREVIEW_LABEL_PREFIX_RE = new RegExp(
  `${labelPattern('本集钩子|结尾钩子|集尾钩子|导演(?:说明|提示|备注)|End Hook')}[*：:△ \\t]*`,
  'i',
)
const QUOTED_NOTE_RE = /^\s*>[>*\s]*(?:提示|说明|备注|注)[*\s]*[：:]/
const INLINE_PREVIEW_RE = /【下一?集预告】/

/** A preview closes the text. Where scenes follow it, it is a stray line, and cutting there would lose them. */
export function stripShortDramaNextEpisodePreview(text: string): string {
  const lines = text.split(/\r?\n/)
  const lastScene = lines.findLastIndex((line) => readScriptLine(line).heading)
  const kept: string[] = []
  for (const [index, line] of lines.entries()) {
    const words = toSimplified(line)
    const start = HOOK_PREVIEW_SECTION_RE.test(words) ? 0 : words.search(INLINE_PREVIEW_RE)
    if (start !== 0) kept.push(start < 0 ? line : line.slice(0, start))
    if (start >= 0 && index > lastScene) break
  }
  return kept.join('\n')
}

/** A labelled action line is the episode's last beat, and stays. Any other labelled line only comments on it. */
function withoutHookLabel(line: string): string[] {
  const words = toSimplified(line)
  const label = HOOK_PREVIEW_LABEL_PREFIX_RE.exec(words)?.[0]
  if (label === undefined) return QUOTED_NOTE_RE.test(words) ? [] : [line]
  const action = line.slice(label.length).trim()
  return label.includes('△') && action ? [`△ ${action}`] : []
}

export function stripShortDramaHookPreviewLabels(text: string): string {
  return stripShortDramaNextEpisodePreview(text)
    .split('\n')
    .flatMap(withoutHookLabel)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
