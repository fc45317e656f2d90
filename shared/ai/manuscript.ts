// Prose is stored as it comes. What a model says around it, to the one who asked, is no part of it.
import { parseEpisodeSpeaker } from '../episodes/speaker'
import { toSimplified } from '../text/script'
import { NO_OTHER_WORD, UNIT_NUMBER_TOKEN_PATTERN } from '../text/unit-numbers'
import { scalarTextList } from '../values'
import { findWholeRecord } from './extract-json'

interface ManuscriptOptions {
  /** The text that the reply goes back to. A line that stands in it is the author's, whatever it looks like. */
  own?: string
  /** Of a chapter whose title stands above its text. Without one, a title line stays. */
  title?: string
  /** The reply was given in a conversation, where a model talks more. */
  isTalk?: boolean
}

const WHOLE_FENCE = /^```[\w-]*[ \t]*\r?\n((?:(?!```)[\s\S])*)```$/
const SEPARATOR = /^(?:(?:[-—*_=][ \t]*){3,}|```[\w-]*|<\/?(?:正文|content|chapter|text|output|answer)>)$/i
/** Around a label, a title or a name. */
const OPENING_MARKS = /^(?:[\s#>*_【[]|\p{Extended_Pictographic}\uFE0F?)+/u
/** A model that has lost its way writes blanks without end, and they must not be read from each one anew. */
const CLOSING_MARKS = /(?<![\s*_】\]])[\s*_】\]]+$/
const withoutMarks = (line: string) => line.replace(OPENING_MARKS, '').replace(CLOSING_MARKS, '')

/** What a prompt may ask to be done to a text, as a model names it when it tells of its work. */
const WORK =
  '(?:修[改复订正稿]|改[动写编好]|重写|精修|润色|优化|调整|打磨|扩写|缩写|精简|压缩|续写|补写|仿写|翻译|创作|写作|撰写|(?:去除?掉?|降低?|减少)\\s*[Aa][Ii](?:GC)?\\s*(?:味|腔|感|化|率|痕迹)?(?:处理|改写)?)'
const DONE = `(?:${WORK}|处理)[后过]`
const PROSE =
  '(?:正文|初稿|(?:导演|短剧|分集|拍摄)?剧本|全文|章节|摘要|集纲|[修改订润终定]稿|稿件|版本|内容|文字|文本|段落|片段|第[^，。\\s]{1,8}[章集回])'
const REPORTED = '(?<![写说念问道着])'
const LABEL = new RegExp(
  `^[（(]?(?:(?:(?:完整|${DONE}|本[章集])的?(?:完整)?)?(?:正文|剧本|全文|摘要|初稿|剧本正文)|${DONE}的?(?:完整)?${PROSE}?|${WORK}(?:版本?|稿|结果|如下))[）)]?\\s*[：:]?$`,
)
const UNIT = '(?:第[^，。\\s]{1,8}|本)[章集回]'
/** A text that is handed over: 以下是改写后的版本. In 这是我找到的最后一段文字 a story goes on. */
const PRESENTED = `(?:[是为了，,。！!《]|的(?=正文|初稿|摘要|集纲|.稿|改写|润色|.写[：:])|完整的?|(?:后的|${DONE}|${WORK})[^，。一]{0,6}|${UNIT}(?:《[^》]*》)?的?|》的?)(?:${PROSE}|结果|润色|改写|[扩缩续]写)+(?:[^“”"「：:，。》]{0,20}》)?(?:如下)?(?:[，,（(][^“”"「：:]{0,40})?`
const BY_ORDER = '(?:根据|按照?)(?=[^“”"「]{0,40}(?:[您你]|要求|意见|大纲|细纲))'
/** A pattern, and what a model says for which it is there. */
interface Saying {
  says: string
  form: RegExp
}

const PREAMBLES: readonly Saying[] = [
  { says: '**正文：**', form: LABEL },
  {
    says: '以下是修复后的正文：',
    form: new RegExp(
      `^(?:(?:好的?|当然|没问题|明白|收到|以下|下面|这是|${BY_ORDER}|我?已)[^“”"「]{0,80}|(?=${DONE}))${PRESENTED}${REPORTED}[：:]$`,
    ),
  },
  {
    says: '为您重写好了：',
    form: new RegExp(
      `^[^“”"「]{0,12}为[您你](?:重新)?${WORK}(?:的?(?:结果|文[字本]|下一段)?(?:如下)?|好了?|完[成毕]?了?)(?:[，,][^“”"「：:]{0,12})?[：:]$`,
    ),
  },
  {
    says: '好的！下面开始写作。',
    form: new RegExp(
      `^(?:好的|当然(?:可以)?|没问题|明白了?|收到)[，,。！!][^“”"「]{0,60}(?:[按据][^“”"「，。]{0,12}要求|您的(?:要求|需求|意见)|为您|(?:下面|现在)开始${WORK}|如下(?=[。！!])|(?:以下是|写|${WORK})[^“”"「，。一]{0,8}${PROSE})[^“”"「]{0,40}[。！!：:]$`,
    ),
  },
  {
    says: '可以这样写：',
    form: /^(?:[您你]?(?:也?可以|不妨|试试|建议)){1,2}(?:(?:改[成为]|写成)|(?:这[样么]|如下)(?:改|写|表达|处理)?)[：:]$/,
  },
  {
    says: '第1章初稿如下：',
    form: /^(?:正文开始|[（(]以下[是为]正文[）)]|第[^，。\s]{1,8}[章集回]的?(?:正文|(?:正文|初稿|剧本)如下[：:]))$/,
  },
  {
    says: '好的，我来续写：',
    form: /^(?:好的[，,])?(?:我来|这是|(?:以下|下面)是)(?:为您)?[续扩改缩仿]写(?:的?(?:部分|内容))?[：:]$/,
  },
  {
    says: 'Sure! Here is the first chapter:',
    form: /^(?:(?:Sure|Certainly|Of course|Okay)[!,.]\s*)?Here(?:['’]s| is) [^“”"]{0,40}\b(?:chapter|episode|script|draft|version|text)\b[^“”"]{0,40}:$/i,
  },
]

const COUNT = '(?:\\d[\\d,]*|[一二三四五六七八九十百千万两零]+)'
const LENGTH = `(?:全文|正文|本[章集])?(?:总?字数|统计|共计?|约)*[约为：:*\\s]*${COUNT}\\s*字(?:左右)?`
/** Without 希望你喜欢, which may end a story. */
const WISH = `(?:希望(?:以上|这[个份些版段]?)?(?:${PROSE}|${WORK}|结果)?能?够?(?:对[您你](?:的(?:创作|写作))?能?有所?(?:帮助|启发)|帮到[您你]|[让令]您满意)|希望您能?够?会?(?:满意|喜欢)(?:这一?[章集])?|祝[您你]?(?:创作|写作|码字|拍摄)(?:顺利|愉快|成功))`
/** Said to the one who has asked, unless somebody of the story says so. */
const COURTESIES: readonly Saying[] = [
  { says: '希望您满意！', form: new RegExp(`^${WISH}(?:[，,。！!\\s]+${WISH})*[^“”\\w]{0,3}$`) },
  {
    says: '您看这样可以吗？',
    form: /^(?:希望[^“”，。]{0,12}对您有所?帮助|您对这[^“”，。]{0,8}满意吗|您(?:看|觉得)(?:这样|这个|如此)[^“”，。]{0,12}(?:可以|行|合适|满意|如何|怎么?样)[吗么]?)[^“”\w]{0,3}$/,
  },
]
const END_NOTES: readonly Saying[] = [
  ...COURTESIES,
  {
    says: '【本章完】',
    form: new RegExp(
      `^[（(【[—–-]*\\s*(?:本[章集回]|全文|正文|第[^）]{1,8}[章集回])\\s*[完终](?:[，,；;。|｜·\\s]*${LENGTH})?\\s*[）)】\\]—–-]*$`,
    ),
  },
  { says: '（完）', form: /^[（(—–-]*[完终][）)—–-]*$/ },
  {
    says: '（未完待续）',
    form: new RegExp(`^[（(【[—–-]*(?:${LENGTH}|未完待续[….]*|字数[：:]\\s*\\d[\\d,]*)[。]?[）)】\\]—–-]*$`),
  },
  {
    says: '以上就是第1章的初稿，如需扩写请告诉我~',
    form: new RegExp(
      `^以上(?:就?是|为)[^“”]*(?:正文|初稿|剧本|${UNIT}|(?:${DONE}|${WORK})的?${PROSE})(?:的?(?:全部|完整)?${PROSE})?(?=[，,。！!~～（(]|$)[^“”]*$`,
    ),
  },
  {
    says: '如有其他需要，请随时告诉我！',
    form: /^如果?[^“”"]{0,12}(?:需[要求]|要求|问题|想法|建议|不满意)[^“”"]{0,12}随时(?:告诉我|告知|提出)[^“”"]{0,3}$/,
  },
  {
    says: '*（正文完，约 210 字。如需扩写，请告诉我）*',
    form: /^[（(【[][^“”]*(?:[完终约共]|(?<!剩余)字数|全文|正文|本[章集])[^“”]*\d\s*字[^“”]*[）)】\]]$/,
  },
  {
    says: '（约120字）需要我继续往下写吗？',
    form: /^(?:[（(][^）)]*字[）)]\s*|[您你]觉得[^“”"？?]{0,8}[？?]\s*)?需要我(?:继续|接着)(?:吗|[^“”"]*(?:[写章集回]|创作|完[成善]|输出|生成|剧情|情节)[^“”"]*)[？?]$/,
  },
  {
    says: '如果您愿意，我很乐意把本章写长。',
    form: /^如果您[^“”"]*我(?:可以|会|能|很乐意)[^“”"]*(?:续写|润色|修改|[这下]一[章集]|本[章集])[^“”"]*$/,
  },
  {
    says: '要不要我继续写第二章？',
    form: new RegExp(
      `^(?:如果[您你][^“”"，。]{0,8}[，,]我可以|(?:接下来)?(?:要不要|(?:是否)?需要)我)(?:继续|接着)?(?:[续撰]?写|创作)?(?:${UNIT}|下一[章集])吗?[。！!？?]$`,
    ),
  },
  {
    says: '这样更紧，也留住了灯。需要我继续调整吗？',
    form: new RegExp(`^这(?:样|一?版)[^“”"]+[。！]\\s*需要我[^“”"，。？?]{0,6}${WORK}[^“”"，。？?]{0,6}[？?]$`),
  },
  { says: '【正文结束】', form: /^(?:正文|全文)(?:到此)?结束$/ },
  {
    says: '说明：全文以第一人称叙述。',
    form: new RegExp(
      `^(?:备注|注|说明)[：:](?:以上内容|${UNIT}|[本全正]文(?=[^“”"]*(?:${WORK}|字|大纲|要求|保留|虚构|原创|情节|重点|悬念|伏笔|人称|视角|倒叙|承接|时间线))|字数|已(?:保留|[去删按])|我?在?${WORK}[了时])[^“”"]*$`,
    ),
  },
  { says: "Let me know if you'd like any changes!", form: /^Let me know if you['’]?d? [^“”"]*$/i },
  {
    says: '希望这个版本符合您的要求，如需调整请告诉我。',
    form: new RegExp(
      `^(?:希望|如果?[您需有要]|若[需有要])(?=[^“”"]*(?:[您]|告诉我|告知|我(?:可以|会|再)))[^“”"]*(?:${WORK}|(?<![到见][^“”，。]{0,4})${PROSE}|下一[章集]|[合足到有他何么][^，。]{0,4}(?:要求|意见|建议))[^“”"]*$`,
    ),
  },
  {
    says: '需要续写下一章内容吗？',
    form: new RegExp(
      `^(?:是否)?需要(?:我[^“”"，。？?]{0,12}(?:${WORK}|下一[章集])[^“”"，。？?]{0,8}|(?:${WORK}|下一[章集])(?:下一[章集]|${PROSE}|节奏|情节|语气|风格|篇幅|结尾|一下|吗){0,3})[？?]$`,
    ),
  },
]
const TALK_PREAMBLES: readonly Saying[] = [
  ...PREAMBLES,
  { says: '（接上文）', form: /^[（(]接上文[）)]$/ },
  {
    says: '修改建议：',
    form: new RegExp(
      `^(?:(?:好的[，,])?(?:接上文|接着写|往下写)|(?:建议|参考)?${WORK}(?:建议)?(?:如下)?|(?:参考|示例)(?:写法|版本)?|(?:版本|方案)[一二三四五\\d]+)[：:]$`,
    ),
  },
  {
    says: '根据你的要求，我把这段改得更紧张了：',
    form: /^(?:好的[，,]|当然[，,])?(?:根据|按照?)[您你]的?(?:要求|意思|想法|意见|思路)[^“”"「]{0,24}(?:版本?|写法|段落|片段|改[得成写])[^“”"「]{0,16}(?<![写说念问道着])[：:]$/,
  },
  {
    says: '没问题！这是更紧张的版本：',
    form: /^(?:[^“”"「，。！]{2,4}[，,。！!])?(?:这里?是|以下是?|下面是?)[^“”"「]{0,12}(?:更|一版|后的|新的)[^“”"「]{0,12}(?:版本?|写法|段落|片段)[：:]$/,
  },
]
const TALK_END_NOTES: readonly Saying[] = [
  ...END_NOTES,
  {
    says: '如果觉得合适，可以直接替换。',
    form: /^(?:如果?|若)?[您你]?觉得(?:合适|可以|满意|不错)[^“”"，。]{0,6}[，,][^“”"，。]{0,6}直接替换[^“”"，。]{0,6}[。！!]?$/,
  },
  {
    says: '需要更冷一点的版本吗？',
    form: /^(?:如果?|若)?(?:还?需要|要不要|想要?)[^“”"，。]{0,8}(?:更|其他|别的)[^“”"，。]{0,12}版本吗[？?]$/,
  },
  {
    says: '如需我再压短一些，告诉我即可。',
    form: /^(?:如果?|若)?[您你]?(?:还?需要?|想要?|觉得)[^“”"，。]{0,12}[再更][^“”"，。]{1,8}[点些][，,]告诉我(?:即可|就行)[。！!]?$/,
  },
]

export const SAYINGS = [...TALK_PREAMBLES, ...TALK_END_NOTES]
/** Of two patterns for the same words nobody could tell which one to change. */
export const sayingsLike = (line: string) => SAYINGS.filter(({ form }) => form.test(bareForm(line)))

const REMARK = new RegExp(
  `^(?:(?:主要|本次|具体|以上)?的?${WORK}的?(?:说明|要点|清单|总结|思路|记录|重点|细节|之处|点)|(?:主要|本次|具体)的?${WORK}(?:内容|如下|包括|有)?|(?:本章|章节)(?:亮点|分析)|下一?章预告|自检(?:发现|结果|说明))(?=[：:*】\\s]|$)`,
)
/** Of a list, a table or a list in bold print. */
const LISTED = /^\s*(?:[-*•·|>#]|[（(]?[\d一二三四五六七八九十]{1,3}[.、)）])/
const LONGEST_REMARKS = 5
const IS_MARKED = /^(?:[#*>]|\p{Extended_Pictographic})/u
const ABOUT_A_TEXT =
  /旁白|人称|语[气言序]|对[白话]|情节|节奏|描写|原文|行文|结尾|重复|保留|[删补句段]|去[除掉]|用词|AI/i

/** Papers of the story have such labels, too: 自检结果：左臂失灵。 */
function isRemark(line: string): boolean {
  const bare = bareForm(line)
  const label = REMARK.exec(bare)?.[0]
  if (label === undefined) return false
  const told = bare.slice(label.length).replace(/^[\s：:*】]+/, '')
  return told === '' || IS_MARKED.test(line.trim()) || LISTED.test(told) || ABOUT_A_TEXT.test(told)
}
const GIVEN_TEXT = /^(?:原文|原稿|(?:修改|改写|润色)前)(?:[：:]|$)/

const NUMBERED = new RegExp(`^第\\s*${UNIT_NUMBER_TOKEN_PATTERN}\\s*${NO_OTHER_WORD}[章回节集](?=[\\s：:·《]|$)`)
const keyOf = (line: string) => toSimplified(line).replace(/[\s#*：:《》【】]/g, '')
/** A line as the patterns read it. Who is asked in traditional characters answers in them. */
const bareForm = (line: string) => withoutMarks(toSimplified(line))

/** With or without its number, however that is written. */
function isTitle(line: string, title: string): boolean {
  const [bare, own] = [line, title].map(withoutMarks)
  if (!bare || !own) return false
  if (keyOf(bare) === keyOf(own) || keyOf(bare) === keyOf(own.replace(NUMBERED, ''))) return true
  return NUMBERED.test(bare) && bare.length <= 40 && !/[，。！？“”]/.test(bare)
}

/**
 * The first half of the text may speak of changes only when what follows is set off from it. Behind more than some
 * paragraphs, the story itself has spoken of them.
 */
function withoutRemarks(lines: string[], isOwn: (line: string) => boolean, isOpening: (line: string) => boolean) {
  const isLabel = (line: string) => LABEL.test(bareForm(line))
  const opening = lines.findIndex((line) => !isOpening(line))
  const repeatsGiven = GIVEN_TEXT.test(bareForm(lines[opening] ?? '')) && lines.slice(opening).some(isLabel)
  const start = repeatsGiven ? opening : lines.findIndex((line) => isRemark(line) && !isOwn(line))
  if (start < 0) return lines
  const [before, rest] = [lines.slice(0, start), lines.slice(start)]
  const body = rest.findIndex((line) => isLabel(line) || (!repeatsGiven && SEPARATOR.test(line.trim())))
  const comesFirst = before.every(isOpening)
  const isAhead = body >= 0 && (comesFirst || rest.slice(body).join('').length > rest.slice(0, body).join('').length)
  if (isAhead) return [...before, ...rest.slice(body)]
  const isStory = (line: string, at: number) => at > 0 && line.trim() !== '' && !LISTED.test(line)
  if (rest.filter(isStory).length <= LONGEST_REMARKS) return before
  return comesFirst ? rest.slice(rest.findIndex(isStory)) : lines
}

/** A label may stand on the line that it speaks of. 【剧本】 and 【摘要】 are also papers of the story. */
function withoutLabel(line: string): string {
  const [label] = /^【[^】]*(?:[后版稿]|正文)】|^[^：:]*[：:]/.exec(line) ?? []
  return label && LABEL.test(bareForm(label)) ? line.slice(label.length).replace(/^[\s*_】：:]+/, '') : line
}

/** The text without a code fence that wraps all of it. */
export function withoutFence(reply: string): string {
  const text = reply.trim()
  return (WHOLE_FENCE.exec(text)?.[1] ?? text).trim()
}

/** The manuscript of a reply that sets it off from what is said about it, in a fence or as the text of a record. */
function setOffText(reply: string, own: string): string {
  const text = withoutFence(reply)
  if (/^(?:```|\{)/m.test(own)) return text
  const parts = text.split(/^```.*$/m)
  const [before = '', fenced = '', after = ''] = parts
  if (parts.length === 3 && fenced.length > before.length + after.length) return fenced
  const record = /^\{[\s\S]*\}$/.test(text) ? findWholeRecord(text)?.data : undefined
  const [longest] = scalarTextList(Object.values(record ?? {})).sort((a, b) => b.length - a.length)
  return longest ?? text
}

const DOCUMENT_FENCE = /^(?:(?!#)[^\n`]*\n)*```[\w-]*[ \t]*\r?\n(#[\s\S]*)\n```(?:\n(?!#)[^`]*)?$/

/** In prose such lines may be the author's. */
const DOCUMENT_PREAMBLES: readonly Saying[] = [
  ...PREAMBLES,
  {
    says: '好的，以下是本书的一致性审计报告：',
    form: new RegExp(
      `^(?:好的?|当然|没问题|明白|收到|以下|下面|这是|根据|按照?|我?已)[^“”"「]{0,80}${PROSE}[^“”"「]{0,40}[：:]$`,
    ),
  },
  {
    says: 'Sure, here is the fine storyboard for episode 1:',
    form: /^(?:(?:Sure|Certainly|Of course|Okay)\b|Here(?:['’]s| is| are) )[^“”"]{0,160}[:.!]$/i,
  },
  {
    says: '好的，以下是第1集的自动分镜：',
    form: /^(?:好的|当然|没问题|明白|收到|以下|下面|这是)[^“”"「]{0,80}(?:分镜|镜头|拆分|报告|描述)[^“”"「]{0,40}[：:。！!]$/,
  },
]
const DOCUMENT_END_NOTES: readonly Saying[] = [
  ...END_NOTES,
  {
    says: '以上分镜共2段、10镜，如需调整节奏请告诉我！',
    form: /^以上(?:就?是|为|[^“”，。：:]{0,6}(?:分镜|镜头)共)[^“”]*(?:分镜|视频|镜头?|段)[^“”]*$/,
  },
]

/** A document keeps its Markdown, but neither the fence around it nor what was said before and after. */
export function readDocument(reply: string): string {
  const text = withoutFence(reply)
  const lines = (DOCUMENT_FENCE.exec(text)?.[1] ?? text).split(/\r?\n/)
  const isChat = (sayings: readonly Saying[]) => (line: string) =>
    /^(?:\s*|-{3,})$/.test(line) || sayings.some(({ form }) => form.test(toSimplified(line.trim())))
  const first = lines.findIndex((line) => !isChat(DOCUMENT_PREAMBLES)(line))
  return lines
    .slice(Math.max(first, 0), lines.findLastIndex((line) => !isChat(DOCUMENT_END_NOTES)(line)) + 1)
    .join('\n')
}

const hasOddMarks = (line = '') => (line.match(/["“”]/g)?.length ?? 0) % 2 === 1

/** Marks around the whole text, which leave its first and its last line with one too many. */
function withoutOuterQuotes(text: string): string {
  const lines = text.split('\n')
  const isQuoted = /^["“][\s\S]*["”]$/.test(text) && lines.length > 1
  const isOuter =
    isQuoted && hasOddMarks(lines[0]) && hasOddMarks(lines.at(-1)) && !lines.slice(1, -1).some(hasOddMarks)
  return isOuter ? text.slice(1, -1) : text
}

const BOLD = /(?<!\*)\*\*([^*\n]+)\*\*(?!\*)/g
/**
 * Around words. In a curse or a number an asterisk stands for a character, in 30*20*15 it multiplies, and in a row they
 * part two scenes.
 */
const ITALIC =
  /(?<![*\d])\*([\p{L}\p{N}]{2,20})\*(?![*\d])|(?<![*\p{L}\p{N}])\*([^\s*](?:[^*\n]*[^\s*])?)\*(?![*\p{L}\p{N}])/gu

/** A manuscript knows no Markdown, unless its author does. */
export function withoutMarkdown(text: string, own: string): string {
  const plain = /\*\*|^#/m.test(own) ? text : text.replace(BOLD, '$1').replace(/^#{1,6}[ \t]+/gm, '')
  return /[^\s*]\*|\*[^\s*]/.test(own) ? plain : plain.replace(ITALIC, '$1$2')
}

/** A name may stand on a line of its own above what its bearer says. */
function isSpoken(line: string, at: number, lines: readonly string[]): boolean {
  if (!COURTESIES.some(({ form }) => form.test(bareForm(line)))) return false
  const introduction = withoutMarks(lines.slice(0, at).findLast((before) => before.trim()) ?? '')
  return /[：:]$/.test(introduction) || parseEpisodeSpeaker(introduction) !== undefined
}

export function readManuscript(reply: string, { own = '', title = '', isTalk }: ManuscriptOptions = {}): string {
  const linesOfOwn = own
    .trim()
    .split('\n')
    .map((line) => line.trim())
  const ownLines = new Set(linesOfOwn)
  const ownEnds = [linesOfOwn[0], linesOfOwn.at(-1)]
  const isOwn = (line: string) => ownLines.has(line.trim())
  const isChat = (sayings: readonly Saying[]) => (line: string) => {
    const text = line.trim()
    // What parts two of the author's scenes may part the model's remarks from them, too.
    if (SEPARATOR.test(text)) return !ownEnds.includes(text)
    if (isOwn(text)) return text === ''
    return text === '' || sayings.some(({ form }) => form.test(bareForm(text)))
  }

  const isOpening = isChat(isTalk ? TALK_PREAMBLES : PREAMBLES)
  const isEnd = isChat(isTalk ? TALK_END_NOTES : END_NOTES)
  const isTitleLine = (line: string) => !isOwn(line) && isTitle(line.trim(), title)
  const lines = withoutRemarks(setOffText(reply, own).split(/\r?\n/), isOwn, isOpening)
  const first = lines.findIndex((line) => !isOpening(line) && !isTitleLine(line))
  const last = lines.findLastIndex((line, at) => !isEnd(line) || isSpoken(line, at, lines))

  const [opening = '', ...others] = lines.slice(first < 0 ? lines.length : first, last + 1)
  const told = [isOwn(opening) ? opening : withoutLabel(opening), ...others]
  const isBlockquote = told.every((line) => /^\s*(?:>|$)/.test(line))
  const whole = (isBlockquote ? told.map((line) => line.replace(/^\s*> ?/, '')) : told).join('\n').trim()
  const text = withoutOuterQuotes(own.trim()) === own.trim() ? withoutOuterQuotes(whole) : whole
  return withoutMarkdown(text, own)
}
