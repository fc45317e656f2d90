// What models say around a text, to the one who asked for it. Each form carries the words that it is there for, and no
// other form may know them: of two nobody could tell which one to change.
import { toSimplified } from '../text/script'

export interface Saying {
  says: string
  /** Of a line, or of each sentence in it, in simplified characters and without the marks around. */
  form: RegExp
}

/** Around a label, a title or a name. */
const OPENING_MARKS = /^(?:[\s#>*_【[]|\p{Extended_Pictographic}\uFE0F?)+/u
/** A model that has lost its way writes blanks without end, and they must not be read from each one anew. */
const CLOSING_MARKS = /(?<![\s*_】\]])[\s*_】\]]+$/
export const withoutMarks = (line: string) => line.replace(OPENING_MARKS, '').replace(CLOSING_MARKS, '')
/** A line as the forms read it. Who is asked in traditional characters answers in them. */
export const bareForm = (line: string) => withoutMarks(toSimplified(line))

const oneOf = (...words: string[]) => `(?:${words.join('|')})`

/** What a prompt may ask to be done to a text, as a model names it when it tells of its work. */
const WORK = oneOf(
  '修[改复订正稿]|改[动写编好]|重[写修]|精修|润色|优化|调整|打磨|[扩缩续补仿]写|精简|压缩|翻译|创作|写作|撰写',
  '(?:去除?掉?|降低?|减少)\\s*[Aa][Ii](?:GC)?\\s*(?:味|腔|感|化|率|痕迹)?(?:处理|改写)?',
)
const DONE = `(?:${WORK}|处理)[后过]`
const UNIT = '(?:第[^第，。\\s]{1,8}|本|[这下]一?)[章集回]'
const PROSE = oneOf(
  '正文|初稿|(?:导演|短剧|分集|拍摄)?剧本|全文|章节|摘要|集纲|[改订润终定]稿|稿件|版本|内容|文[字本]|段落|片段|这一?段',
  UNIT,
)
const COUNT = '(?:\\d[\\d,]*|[一二三四五六七八九十百千万两零]+)'
const LENGTH = `(?:${UNIT}|全文|正文|以上内容|${WORK}后?)?(?:总?字数|统计|共计?|约)*[约为：:*\\s]*${COUNT}\\s*字(?:左右)?`
/** What a writer sees in a text, and hardly anybody of a story. */
const CRAFT =
  '(?:长句|句式|比喻|描写|对白|旁白|口吻|语序|人称|视角|原意|行文|用词|情节|[大细]纲|审[稿计]|节奏|悬念|伏笔|篇幅|AI)'
/** A story speaks of others, a model of itself and of the author. */
const OF_NOBODY_ELSE = '(?!.*(?:(?<!其)他|她))'

const REPORTED = '(?<![写说念问道着])'
export const LABEL = new RegExp(
  `^[（(]?(?:(?:(?:完整|${DONE}|${UNIT})的?(?:完整)?[（(]?)?(?:正文|剧本|全文|摘要|初稿|剧本正文)(?:开始|如下)?|${DONE}的?(?:完整)?${PROSE}?|${WORK}(?:版本?|稿|结果|如下)|续写(?:内容|部分))[）)]?\\s*[：:]?$`,
)
/** A text that is handed over. 文字 and 内容 alone prove nothing: in 这是我找到的最后一段文字 a story goes on. */
const PRESENTED = `(?:(?:[是为了的，,。！!》]|完整)(?:正文|初稿|(?:导演)?剧本|摘要|集纲|[修改订润终定]稿|${UNIT}|${WORK})|(?:${DONE}|${WORK})[^，。一]{0,6}(?:${PROSE}|结果))(?:《[^》]*》)?(?:的?(?:完整|结构化)?(?:${PROSE}|结果|部分|${WORK}))*(?:如下)?(?:[，,（(][^“”"「：:]{0,40})?`
const BY_ORDER = '(?:根据|按照?)(?=[^“”"「]{0,40}(?:[您你]|要求|意见|[大细集]纲))'
const GREETING = '(?:好的|当然(?:可以)?|没问题|明白了?|收到|遵命)[，,。！!]'
/** Nothing but such words: a story would name something else. */
const ANNOUNCED = `(?=[^，。]*(?:往下写|${WORK}|${PROSE}))(?:[是为来将会就帮您你我的了把对]|这就|很乐意|现在|开始|接着|继续|往下|上文|按照?|根据|严格|提供|要求|风格|意见|审[稿计]|[大细]纲|保持|原有|改得更[^，。改]{1,6}|已经?|重新|完成|进行|呈现|写|如下|好|${DONE}|${WORK}|${PROSE})+`

const DONE_AS_ASKED: Saying = {
  says: '以上内容已根据您的要求进行调整',
  form: new RegExp(
    `^(?:我|(?:以上)?${PROSE})?已经?(?:根据|按照?)[您你]的?(?:要求|意见|反馈|指示)(?=[^，]*${WORK})(?:[对把将的了]|进行|完成|相应|重新|${PROSE}|${WORK})+(?:[，,][^“”"]*${CRAFT}[^“”"]*)?$`,
  ),
}

export const OPENINGS: readonly Saying[] = [
  DONE_AS_ASKED,
  { says: '**正文：**', form: LABEL },
  {
    says: '以下是修复后的正文：',
    form: new RegExp(
      `^(?:(?:好的?|当然|没问题|明白|收到|遵命|以下|下面|这是|${BY_ORDER}|我?已)[^“”"「]{0,80}|(?=${DONE}))${PRESENTED}${REPORTED}[：:]$|^${GREETING}(?:以下[是为][^“”"「]{0,80}|[^“”"「]{0,60}如下)[：:]$`,
    ),
  },
  {
    says: '我已经把这一章改好了：',
    form: new RegExp(`^(?:[^“”"「]{0,24}[，,])?(?:我|已|下面|接着|为[您你])${ANNOUNCED}[：:]$`),
  },
  {
    says: '好的，我来为你续写这一章。',
    form: new RegExp(
      `^${OF_NOBODY_ELSE}${GREETING}(?:[^“”"「]{0,60}[，,。！!])?(?:我|已|以下|下面|这|开始|为[您你])${ANNOUNCED}$`,
    ),
  },
  { says: '以下是第三章正文。', form: new RegExp(`^以下[是为]${ANNOUNCED}$`) },
  {
    says: '可以这样写：',
    form: /^(?:[您你]?(?:也?可以|不妨|试试|建议)){1,2}(?:(?:改[成为]|写成)|(?:这[样么]|如下)(?:改|写|表达|处理)?)[：:]$/,
  },
  {
    says: 'Sure! Here is the first chapter:',
    form: /^(?:(?:Sure|Certainly|Of course|Okay)[!,.]\s*(?:I|Here)\b|Here(?:['’]s| is| are)\b)[^“”"]{0,80}\b(?:chapter|episode|script|draft|version|text|storyboard|shots?|report|outline|(?:rewritten|revised|polished) passage|continuation of)\b[^“”"]{0,80}$/i,
  },
]

/** In a conversation a model talks more. */
export const TALK_OPENINGS: readonly Saying[] = [
  ...OPENINGS,
  { says: '（接上文）', form: /^接上文$/ },
  {
    says: '修改建议：',
    form: new RegExp(
      `^(?:(?:好的[，,])?(?:接上文|接着写|往下写)|(?:建议|参考)${WORK}|${WORK}(?:建议)?|(?:参考|示例)(?:写法|版本)?|(?:版本|方案)[一二三四五\\d]+)[：:]$`,
    ),
  },
  {
    says: '按照你的想法，这段的另一种写法：',
    form: /^(?:好的[，,]|当然[，,])?(?:根据|按照?)[您你]的?(?:要求|意思|想法|意见|思路)[^“”"「]{0,24}(?:版本?|写法|段落|片段|改[得成写])[^“”"「]{0,16}(?<![写说念问道着])[：:]$/,
  },
  {
    says: '没问题！这是更紧张的版本：',
    form: /^(?:[^“”"「，。！]{2,4}[，,。！!])?(?:这里?是|以下是?|下面是?)[^“”"「]{0,12}(?:更|一版|后的|新的)[^“”"「]{0,12}(?:版本?|写法|段落|片段)[：:]$/,
  },
]

/** Said to the one who has asked, unless somebody of the story says so. Without 希望你喜欢, which may end a story. */
export const COURTESIES: readonly Saying[] = [
  {
    says: '希望这个版本符合你的要求。',
    form: new RegExp(
      `^(?=.*(?:您|帮[助到]|启发|${WORK}|版|${PROSE}))希望(?:以上|这[个份些版次]?|本次|一|能够?|会|对|[让令]|[您你]|的|有所?|帮[助到]|启发|满[意足]|喜欢|符合|要求|需[求要]|期[待望]|预期|结果|版|${WORK}|${PROSE})+$`,
    ),
  },
  { says: '祝您创作顺利！', form: /^祝[您你]?(?:创作|写作|码字|拍摄)(?:顺利|愉快|成功)$/ },
  {
    says: '您看这样可以吗？',
    form: /^(?:您对这(?:个|一)?(?:版本?|[段章集]|结果)[^“”，。]{0,4}满意吗|您觉得怎么?样|您(?:看|觉得)(?:这样|这个|如此)[^“”，。]{0,12}(?:可以|行|合适|满意|如何|怎么?样)[吗么]?|你觉得这(?:个版本|一?版)怎么?样)$/,
  },
]

const CHANGED = `(?=.*(?:${WORK}|保留|删|去[除掉]|减|拆|避免|增|补|控制|按|符合|一致))`
const ABOUT_WORK = `${CHANGED}(?:以上(?=[^，]{2,4}共\\d))?(?:我|已|本[次段章集文]|${WORK}|${PROSE}|保留|字数|人物)[^“”"：:]*${CRAFT}[^“”"：:]*`
const OF_A_WRITER = `(?:主要|本次|具体|以上)?的?${WORK}的?(?:说明|要点|清单|总结|思路|重点|对[照比])+|(?:本章|章节)(?:亮点|分析)|下一?章预告`
/** Above a list of what else could be written. */
const OFFERED = '如果?[您你](?:愿意|想|需要|喜欢)[，,]我(?:还|也)?(?:可以|能)(?:继续)?(?:[帮为][您你])?'
const REMARK = new RegExp(
  `^(?:${OF_A_WRITER}|(?:主要|本次|具体|以上)?的?${WORK}的?(?:记录|细节|之处|点)|(?:主要|本次|具体)的?${WORK}(?:内容|如下|包括|有)?|自检(?:发现|结果|说明))(?=[：:*】\\s]|$)|^${OFFERED}(?=[：:])`,
)
/** Of a list, a table or a list in bold print. */
export const LISTED = /^\s*(?:[-*•·|>#]|[（(]?[\d一二三四五六七八九十]{1,3}[.、)）])/
const IS_MARKED = /^(?:[#*>]|\p{Extended_Pictographic})/u
const ABOUT_A_TEXT = new RegExp(`${CRAFT}|语气|对话|独白|原文|开头|结尾|重复|字数|保留|[删补句段]|去[除掉]`, 'i')

const CHANGE_NOTE = new RegExp(
  `^(?:(?:主要|本次|具体)?${WORK}(?:说明|要点|总结)+|(?:主要|本次|具体)${WORK}(?:内容)?(?=[：:]))(?:[：:*】\\s]+(.*))?$`,
)

/** A storyboard without what its writer notes of his changes between its segments, where a video would take it for a shot. */
export function withoutChangeNotes(storyboard: string): string {
  let isListed = false
  const lines = storyboard.split('\n').filter((line) => {
    const [note, told] = CHANGE_NOTE.exec(bareForm(line)) ?? []
    const isShot = /^\s*#|[｜|]|\d\s*秒/.test(line)
    isListed = note ? !told : isListed && !isShot && (line.trim() === '' || LISTED.test(line))
    return note === undefined && !(isListed && line.trim())
  })
  return lines.join('\n')
}

/** Heads what is told of the work. Papers of the story have such labels, too: 自检结果：左臂失灵。 */
export function isRemark(line: string): boolean {
  const bare = bareForm(line)
  const label = REMARK.exec(bare)?.[0]
  if (label === undefined) return false
  const told = bare.slice(label.length).replace(/^[\s：:*】]+/, '')
  return told === '' || IS_MARKED.test(line.trim()) || LISTED.test(told) || ABOUT_A_TEXT.test(told)
}

export const isAboutText = (line: string): boolean => ABOUT_A_TEXT.test(line) || /^(?:这样|整体)/.test(bareForm(line))

const WRITERS_HEADING = new RegExp(`^(?:${OF_A_WRITER})`)
/** Whether hardly any paper of a story is headed so. 自检结果 and 本次修改 stand on the panels of a system, too. */
export const isWritersHeading = (line: string): boolean =>
  IS_MARKED.test(line.trim()) || WRITERS_HEADING.test(bareForm(line))

const NEEDED = `(?:继续|更|其他|${WORK}|${PROSE})`
/** Before more text is offered. */
const WISH =
  '(?:(?:如果?|若)(?:[您你]还?)?(?:愿意|想要?|喜欢|有?需要?|希望|觉得)[^，。]{0,16}[，,]|(?:需要|想要)的话[，,]?)'
const PIECE = '(?:[一几两\\d]版|版本|往下写|结尾|(?:下一?|这一?)[章集段]|第[^，。\\s]{1,5}[章集]|\\d\\s*字|视角)'
const FAREWELLS: readonly Saying[] = [
  ...COURTESIES,
  DONE_AS_ASKED,
  {
    says: '【本章完】',
    form: new RegExp(`^(?:(?:${UNIT}|全文|正文)[\\s·]*)?[完终](?:[，,；;。|｜·\\s]*${LENGTH})?$`),
  },
  { says: '（未完待续）', form: /^未完待续$/ },
  { says: '【正文结束】', form: /^(?:正文|全文)(?:到此)?结束$/ },
  { says: '全文共2512字', form: new RegExp(`^(?:${LENGTH}|(?:${UNIT}|总)?字数[：:]\\s*约?\\d[\\d,]*)$`) },
  {
    says: '续写约 80 字，承接上文。',
    form: new RegExp(`^${OF_NOBODY_ELSE}(?:本次|${WORK}|${PROSE})[^“”"]*\\d\\s*字(?:左右)?[，,][^“”"]*$`),
  },
  {
    says: '以上就是第1章的初稿，如需扩写请告诉我~',
    form: new RegExp(
      `^以上(?:就?是|为)[^“”]*(?:正文|初稿|剧本|${UNIT}|(?:${DONE}|${WORK})的?${PROSE})(?:的?(?:全部|完整)?${PROSE})?(?=[，,。！!~～（(]|$)[^“”]*$`,
    ),
  },
  {
    says: '如有其他需要，请随时告诉我！',
    form: new RegExp(
      `^${OF_NOBODY_ELSE}(?:如果?|若)(?=.*(?:${NEEDED}|随时))[^“”"]{0,16}(?:需|要求|问题|想法|建议|意见|满意|喜欢)[^“”"]{0,24}(?:告诉我|告知|提出)$`,
    ),
  },
  {
    says: '需要的话，我可以再压缩到200字。',
    form: new RegExp(
      `^${OF_NOBODY_ELSE}(?:[^“”"「」：:]*${WISH}我(?:还|也)?(?:可以|能|再)|(?:[^“”"「」：:]{0,8}[，,])?(?:要不要我|(?:是否|还)?需?要我(?=.*吗$)))(?=[^“”"「」]*(?:[写改压扩缩续润调]|创作|给[您你].{0,8}版))(?=[^“”"「」]*${PIECE})[^“”"「」]*$`,
    ),
  },
  {
    says: '是否需要调整节奏？',
    form: new RegExp(
      `^(?=.*(?:${WORK}|${PROSE}|写|推进|节奏|情节|继续吗))(?:请问|接下来)?(?:要不要|是否需要|需要(?=.*[我吗]))我?(?:继续|接着|往下|帮[您你]|为[您你]|把|写|推进|完[成善]|输出|生成|更[^，。]{1,6}的|剧情|情节|节奏|语气|风格|篇幅|结尾|哪里|一下|的|${WORK}|${PROSE})+吗?$`,
    ),
  },
  {
    says: '这样更紧，也留住了灯。需要我继续调整吗？',
    form: new RegExp(`^这(?:样|一?版)[^“”"]+[。！]\\s*需要我[^“”"，。？?]{0,6}${WORK}[^“”"，。？?]{0,6}$`),
  },
  {
    says: '说明：全文以第一人称叙述。',
    form: new RegExp(
      `^(?:备注|注|说明)[：:*】\\s]+${OF_NOBODY_ELSE}(?:本[章集]|以上内容|字数|已(?:保留|[去删按])|我?在?${WORK}[了时]|${CHANGED}.*${CRAFT}|[本全正]文(?=.*(?:${CRAFT}|\\d\\s*字|要求|虚构|原创)))[^“”"]*$`,
    ),
  },
  {
    says: "Let me know if you'd like any changes!",
    form: /^(?:Let me know if you['’]?d? |Would you like me to (?:continue|revise|rewrite|adjust|expand)\b)[^“”"]*$/i,
  },
]
/** In a report such lines are its findings. */
export const CLOSINGS: readonly Saying[] = [
  ...FAREWELLS,
  {
    says: '修改说明：压缩了开头。',
    form: new RegExp(`^(?:${OF_A_WRITER})[：:*】\\s]+.+$`),
  },
]
export const TALK_CLOSINGS: readonly Saying[] = [
  ...CLOSINGS,
  {
    says: '如果觉得合适，可以直接替换。',
    form: /^(?:如果?|若)?[您你]?觉得(?:合适|可以|满意|不错)[^“”"，。]{0,6}[，,][^“”"，。]{0,6}直接替换[^“”"，。]{0,6}$/,
  },
  {
    says: '如需我再压短一些，告诉我即可。',
    form: /^(?:如果?|若)?[您你]?(?:还?需要?|想要?|觉得)[^“”"，。]{0,12}[再更][^“”"，。]{1,8}[点些][，,]告诉我(?:即可|就行)$/,
  },
]

/** In prose such lines may be the author's. */
export const DOCUMENT_OPENINGS: readonly Saying[] = [
  ...OPENINGS,
  {
    says: '以下是本书的一致性审计报告：',
    form: /^(?:(?:好的?|当然|没问题|明白|收到|以下|下面|这是)[^“”"「]{0,80}(?:分镜|镜头|拆分|报告|描述)[^“”"「]{0,40}|(?:根据|按照?|我?已)[^“”"「]{0,80}(?:分镜|镜头|拆分|报告|描述|剧本|内容|如下)[^“”"「]{0,40}[：:])$/,
  },
]
export const DOCUMENT_CLOSINGS: readonly Saying[] = [
  ...FAREWELLS,
  {
    says: '以上分镜共2段、10镜，如需调整节奏请告诉我！',
    form: /^以上(?:就?是|为|[^“”，。：:]{0,6}(?:分镜|镜头)共)[^“”]*(?:分镜|视频|镜头?|段)[^“”]*$/,
  },
]

/** A story says such things, too, but not beyond a line that sets them off from it. */
export const SET_OFF: readonly Saying[] = [
  {
    says: '我保留了人物对白，并减少了比喻。',
    form: new RegExp(`^${OF_NOBODY_ELSE}${ABOUT_WORK}$`),
  },
  { says: '期待您的反馈。', form: /^(?:期待[您你]的(?:反馈|意见)|如有不满意的地方[，,]?请[^“”，。]{0,4}告诉我)$/ },
]
export const SAYINGS = [
  ...new Set([...TALK_OPENINGS, ...DOCUMENT_OPENINGS, ...TALK_CLOSINGS, ...DOCUMENT_CLOSINGS, ...SET_OFF]),
]

const LONGEST = 200
/** Around what is said. What ends with a colon is handed over. */
const MARKS = /^[（(—–\s-]+|[）)—–\s，。；！,;!？?~～…\p{Extended_Pictographic}-]+$/gu
const BORDERS = [/(?<=[。！!？?~～）)])/, /(?<=[，,；;])/]

function isKnown(said: string, sayings: readonly Saying[], [border, ...finer] = BORDERS): boolean {
  const words = said.replaceAll('\uFE0F', '').replace(MARKS, '')
  if (words === '' || sayings.some(({ form }) => form.test(words))) return true
  return border !== undefined && said.split(border).every((part) => isKnown(part, sayings, finer))
}

/** Whether a line says nothing else. */
export function isSaid(line: string, sayings: readonly Saying[]): boolean {
  const words = bareForm(line)
  return words.length <= LONGEST && /[\p{L}\p{N}]/u.test(words) && isKnown(words, sayings)
}
