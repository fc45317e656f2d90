// An answer may be sound and still not be the work: a question back, a few words, another language. Nobody should find it
// in his book without having been asked.
import { lengthIn } from '../outline/word-targets'
import { isForeign } from '../text/language'
import { withoutWhitespace } from '../text/plain-text'
import { toSimplified } from '../text/script'
import { readUnitTitle } from '../text/unit-titles'
import { lettersOf, shareOfPairs } from '../text/wording'
import { asRecord, finiteNumber, scalarText } from '../values'
import { isAbridged, lacksEnd, tellsOfGap } from './abridged-text'
import { goesRound } from './repetition'
import { isWrittenTwice } from './second-writing'
import type { AiTaskContext } from './types'

interface Order {
  /** How many characters were asked for. */
  length?: number
  /** The text whose place it would take. */
  replaced?: string
  /** What else tells the author's language. */
  given?: string
  /** What else was demanded, which may name a language, or a length: 压到500字. */
  wishes?: string
  /** The text orders a picture or a video, of which some may be said to stay as it is. */
  isPrompt?: boolean
}

/** Of the text that would go, or of the length that was asked for, if that is less. */
const LEAST_SHARE = 0.3
/** Of what was asked for, also in place of a first line. So many characters may be the work of a poor model. */
const LEAST_NEW = { share: 0.05, length: 100 }

const LONGEST_QUESTION = 600
const MATERIAL =
  '(?:正文|内容|细纲|章纲|集纲|大纲|剧本|原文|原稿|章节|设定|想法|信息|资料|文本|文字|段落|摘要|要求|背景|人物|情节)'
/** Who tells a story lets others ask: 警方需要林晚提供信息 and 她请律师把内容告诉妻子 are no questions to the author. */
const ASKED =
  '^(?!.*[他她])(?:[^“”"「【：:]*[，。！!,\\s])?(?:我?还?(?:需要|可以)(?=[^。！!？?]{0,6}(?:[您你我]|以下))|[您你]?(?:能否|可否|可以)|(?:还|先|就|那|再)?(?:请|麻烦))'
/** Between the request and its verb nobody else is named: 请法医补充资料 asks somebody of the story. */
const OF_THE_AUTHOR = '(?:[您你我先再也把将一下条并向在给可以直接重新另请问麻烦能否]|这里|此处|下方|对话|消息|[中里])*'
const QUESTIONS_BACK = [
  new RegExp(
    `${ASKED}${OF_THE_AUTHOR}(?:提供|告诉我|告知|发给我|发送|补充|粘贴|贴出|上传)[^“”"「。！!？?]{0,24}${MATERIAL}`,
  ),
  new RegExp(
    `${ASKED}(?:[您你先再])*[把将][^“”"「：:。！!？?]{0,16}${MATERIAL}[^“”"「：:。！!？?]{0,4}(?:发(?:给我|送|[过上出]?来|到)|贴|告[诉知]我)`,
  ),
  /^[^“”"「：:]*您(?:希望|想要?|需要|打算|倾向|更喜欢)[^“”"「：:]{0,40}(?:人称|视角|风格|方向|版本|语气|基调|[章集写]|改[成写]|情节|故事|主角|结局|部分|篇幅|字数)[^“”"「：:]{0,20}[？?]$/,
]

/** In its first words or in its last. In a script or a dialogue somebody else is asked. */
function isQuestionBack(text: string): boolean {
  const lines = toSimplified(text).split('\n').filter(Boolean)
  const asks = (line = '') => QUESTIONS_BACK.some((pattern) => pattern.test(line.trim()))
  return text.length <= LONGEST_QUESTION && (asks(lines[0]) || asks(lines.at(-1)))
}

const NAMED_CHINESE = /中文|[汉漢][语語]|翻[译譯]|[译譯]成|Chinese/i
const NAMED_LANGUAGE = /英文|英[语語]|外[语語]|[双雙][语語]|[日韩韓法德俄][语語文]|English/i

export const UNCHANGED = 'AI 没有改动原文'

/** Why a text cannot be what was asked for, if so. It is then offered, and not written. */
export function doubtAbout(
  text: string,
  { replaced = '', given = replaced, wishes = '', length = lengthIn(wishes), isPrompt }: Order,
): string | undefined {
  if (isQuestionBack(text) && !isQuestionBack(given)) return 'AI 在反问'
  // Of the author's language even a short prompt tells enough.
  const isOther = isForeign(text) ? !isForeign(given, 1) : isForeign(given) && !isPrompt
  if (isOther && !(isForeign(text) ? NAMED_LANGUAGE : NAMED_CHINESE).test(wishes)) return 'AI 用了别的语言'
  if (tellsOfGap(text, given, isPrompt)) return 'AI 略去了一部分'
  if (goesRound(text) && !goesRound(given)) return 'AI 在重复同一段话'
  if (!isPrompt && isWrittenTwice(text) && !isWrittenTwice(given)) return 'AI 可能把全文写了两遍'
  if (replaced.trim() && withoutWhitespace(text) === withoutWhitespace(replaced)) return UNCHANGED
  const least = Math.max(
    Math.min(replaced.length, length || replaced.length) * LEAST_SHARE,
    Math.min(length * LEAST_NEW.share, LEAST_NEW.length),
  )
  return text.length < least ? `AI 只写了 ${text.length} 字` : undefined
}

const LEAST_REPAIR_SHARE = 0.5
/** Two neighbours of any novel have less than a sixth of their endings in common. */
const LEAST_ALIKE = 0.5

/**
 * The same of a text that was to be written out anew. A draft that is far too long may rightly shrink towards its
 * target.
 */
export function doubtAboutRewriting(text: string, written: string, length = written.length): string | undefined {
  const doubt = doubtAbout(text, { length, replaced: written })
  if (doubt) return doubt
  const isShort = text.length < Math.min(written.length, length) * LEAST_REPAIR_SHARE
  return isShort || isAbridged(text, written) ? 'AI 没有写完全文' : undefined
}

/** The same of a script in another form. It may join scenes or part them, but has to come to the episode's end. */
export const doubtAboutConversion = (text: string, replaced: string, wishes?: string): string | undefined =>
  doubtAbout(text, { replaced, wishes }) ?? (lacksEnd(text, replaced) ? 'AI 没有写到本集的结尾' : undefined)

/** Whether a script is the one before it, by its number and its end. */
function isPreviousAgain(text: string, title: string, ending: string): boolean {
  const [asked, told] = [title, text].map((one) => readUnitTitle(one.split('\n')[0] ?? '')?.number)
  if (!asked || !told || asked === told) return false
  const end = lettersOf(ending)
  return end !== '' && shareOfPairs(end, lettersOf(text).slice(-end.length)) > LEAST_ALIKE
}

/** The same of a chapter's or an episode's first draft. */
export function doubtAboutDraft(text: string, context: AiTaskContext): string | undefined {
  const before = asRecord(context.previousChapterHandoff ?? context.previousEpisodeHandoff)
  const replaced = scalarText(context.chapterContent)
  if (isPreviousAgain(text, scalarText(context.chapterTitle), scalarText(before.endingText)))
    return 'AI 又写了一遍上一集'
  // The plan of a script in English may be in Chinese.
  const script = [replaced, scalarText(before.endingText)].join('\n')
  return doubtAbout(text, {
    length: finiteNumber(context.targetWordCount) ?? 0,
    replaced,
    given: isForeign(script) ? script : `${script}\n${scalarText(context.chapterSummary)}`,
    wishes: scalarText(context.authorWishes) + JSON.stringify(context.knowledgeDocuments ?? ''),
  })
}
