import { isScriptFieldLabel } from '@shared/screenplay/speaker'

const CLOSERS = new Map(['“”', '「」', '『』', '""'].map((pair) => [pair.charAt(0), pair.charAt(1)]))

// "林晚：", "林晚（低声）OS：" or "林晚说：" at the end of a text.
const SPEAKER_BEFORE_QUOTE =
  /([\p{L}\p{N}·]{1,20}?)(?:[ \t]*(?:（[^（）]*）|\([^()]*\)|(?<![a-z])(?:OS|VO)))*(?:说道?)?\**[ \t]*[：:][ \t*]*$/iu
const NON_SPEECH_LABEL = /^(?:对白|台词)$|(?:音效|环境音|拟音|声|文字|字幕|写着|显示)$/

/** By the place of its opening mark, where each quotation closes. One that never does is absent. */
function closingPlaces(text: string): ReadonlyMap<number, number> {
  const places = new Map<number, number>()
  const open = new Map([...CLOSERS.values()].map((closer): [string, number[]] => [closer, []]))
  for (let index = 0; index < text.length; index++) {
    const mark = text.charAt(index)
    const start = open.get(mark)?.pop()
    if (start !== undefined) places.set(start, index)
    open.get(CLOSERS.get(mark) ?? '')?.push(index)
  }
  return places
}

/** The outermost quotations; `index` is that of the opening mark. */
export function findBalancedQuotedSpans(text: string): { index: number; content: string }[] {
  const places = closingPlaces(text)
  const spans: { index: number; content: string }[] = []
  for (let index = 0; index < text.length; index++) {
    const end = places.get(index)
    if (end === undefined) continue
    spans.push({ index, content: text.slice(index + 1, end) })
    index = end
  }
  return spans
}

/** The quotations of a shot's sound that have a speaker's name before them. */
export function extractStoryboardShotDialogue(sound: string): { speaker: string; content: string }[] {
  return sound.split(/<br\s*(?:\/\s*)?>|[\r\n]/i).flatMap((line) =>
    findBalancedQuotedSpans(line).flatMap(({ index, content }) => {
      const speaker = SPEAKER_BEFORE_QUOTE.exec(line.slice(0, index))?.[1]
      return speaker && !NON_SPEECH_LABEL.test(speaker) && !isScriptFieldLabel(speaker) ? { speaker, content } : []
    }),
  )
}
