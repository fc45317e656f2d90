// The line shapes of the domestic script format. Each pattern describes one whole, trimmed line.
import { readScriptLine } from '@shared/screenplay/script-line'
import { toSimplified } from '@shared/text/script'

/** 镜12．近景 推门 */
export const NUMBERED_SHOT_LINE_RE = /^(?:△\s*)?镜\d+[.．、]?\s*.+$/
/** △ 她推门进来 */
export const ACTION_LINE_RE = /^△(?!\s*镜\d).+$/
/** 林晚：你来了 */
export const DOMESTIC_DIALOGUE_RE = /^(?:\*\*[^*]+\*\*|[^（：:\s][^（：:]{0,20})(?:OS|VO)?：.+$/
/** 林晚（冷笑）OS：你来了 */
export const PARENTHETICAL_DOMESTIC_DIALOGUE_RE = /^(?:\*\*[^*]+\*\*|[^（：:\s][^：:]{0,20})（[^）]+）(?:OS|VO)?：.+$/

/** Inner life that a camera cannot show. A 手心 can be shown, and so can a 工伤认定书 and whoever looks 怀疑地. */
export const UNFILMABLE_PATTERNS: readonly RegExp[] = [
  /(?<![手掌脚湖江河街圆核花菜灯空中])心里|内心|脑子里|脑海里|潜意识里/,
  /心想|暗想|想着|想起|回想起|记起/,
  /意识到|明白(?!人)|知道|察觉|感觉到|觉得|以为|认定(?!书)|确信|怀疑(?!地)/,
  /真实想法|心理活动|潜台词|情绪是|动机是/,
  /下定决心|终于懂了|(?:不甘|愧疚|后悔|嫉妒|怨恨)(?!地)/,
]
/** What is written or heard in an action may speak of anything. */
const QUOTED = /[“"「『][^“”"「」『』]*[”"」』]|[：:].*/g

export type ScriptLineKind = 'scene' | 'numbered-shot' | 'action' | 'dialogue' | 'bare-dialogue' | 'other'

const LINE_KINDS: readonly [RegExp, ScriptLineKind][] = [
  [NUMBERED_SHOT_LINE_RE, 'numbered-shot'],
  [ACTION_LINE_RE, 'action'],
  [PARENTHETICAL_DOMESTIC_DIALOGUE_RE, 'dialogue'],
  [DOMESTIC_DIALOGUE_RE, 'bare-dialogue'],
]

export function classifyScriptLine(line: string): ScriptLineKind {
  if (readScriptLine(line).heading) return 'scene'
  return LINE_KINDS.find(([pattern]) => pattern.test(line))?.[1] ?? 'other'
}

export function isUnfilmable(text: string): boolean {
  const simplified = toSimplified(text.replace(QUOTED, ''))
  return UNFILMABLE_PATTERNS.some((pattern) => pattern.test(simplified))
}
