import { isScriptFieldLabel } from '@shared/episodes/speaker'

const CLOSERS = new Map(['“”', '「」', '『』', '""'].map((pair) => [pair[0], pair[1]]))

// "林晚：", "林晚（低声）OS：" or "林晚说：" at the end of a text.
const SPEAKER_BEFORE_QUOTE =
  /([\p{L}\p{N}·]{1,20}?)(?:[ \t]*(?:（[^（）]*）|\([^()]*\)|(?<![a-z])(?:OS|VO)))*(?:说道?)?\**[ \t]*[：:][ \t*]*$/iu
const NON_SPEECH_LABEL = /^(?:对白|台词)$|(?:音效|环境音|拟音|声|文字|字幕|写着|显示)$/

/** Where the quotation that opens at `start` closes; -1 when it never does. */
function closingIndex(text: string, start: number, closer: string): number {
  let depth = 0
  for (let index = start + 1; index < text.length; index++) {
    if (text[index] === closer) depth--
    else if (text[index] === text[start]) depth++
    if (depth < 0) return index
  }
  return -1
}

/** The outermost quotations; `index` is that of the opening mark. */
export function findBalancedQuotedSpans(text: string): { index: number; content: string }[] {
  const spans: { index: number; content: string }[] = []
  for (let index = 0; index < text.length; index++) {
    const closer = CLOSERS.get(text[index])
    const end = closer ? closingIndex(text, index, closer) : -1
    if (end < 0) continue
    spans.push({ index, content: text.slice(index + 1, end) })
    index = end
  }
  return spans
}

/** The quotations of a shot's sound that have a speaker's name before them. */
export function extractStoryboardShotDialogue(sound: string): { speaker: string; content: string }[] {
  return sound.split(/<br\s*\/?\s*>|[\r\n]/i).flatMap((line) =>
    findBalancedQuotedSpans(line).flatMap(({ index, content }) => {
      const speaker = SPEAKER_BEFORE_QUOTE.exec(line.slice(0, index))?.[1]
      return speaker && !NON_SPEECH_LABEL.test(speaker) && !isScriptFieldLabel(speaker) ? { speaker, content } : []
    }),
  )
}
