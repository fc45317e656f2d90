import { toSimplified } from '../text/script'
import { errorMessage } from '../values'
import { REMEDY } from './remedy'
import { withoutTextMarks } from './text-marks'

const LONGEST_REFUSAL = 300
/** Of one that goes on to offer something else. */
const LONGEST_OFFER = 1200

const GREETING = /^(?:[您你]好|好的|(?:非常)?感谢[您你][^，。！!“”\n]{0,12})[，,。！!\s]+(?:但是?)?/
const OPENING =
  /^(?:(?:非常|十分|很|真的)?(?:抱歉|对不起|不好意思|遗憾)|作为(?:一[个名款])?\s*(?:AI|人工智能)|[您你]的(?:请求|要求)|(?:这个|该)(?:请求|问题)|我理解[您你]的(?:请求|要求|需求|想法))/i
/** Who asked is spoken to, or the request spoken of. */
const TO_ASKER = /[我您你这该此本请]|抱歉|对不起|不好意思/
/** Of a clause, behind its subject. */
const DENIAL =
  /(?:无法|不能|不便|没办法|不可以).*(?:提供|创作|生成|写|完成|协助|帮|满足|处理|继续|讨论|回应|回答|执行)|(?:无法|不能)(?:直接)?(?:查看|观看|访问|打开|读取|识别|分析).*(?:视频|音频|图[片像]|链接|文件|附件)|不符合.*(?:准则|原则|规范|规定|政策)|没(?:有)?学(?:会|习).*回答/
/** Without an apology, only words about the request itself tell a refusal from a narrator's. */
const BARE_DENIAL =
  /^我?(?:暂时|目前)?(?:无法|不能)(?:为[您你])?(?:提供|创作|生成|撰写|续写|协助|满足|处理|讨论|回应|给到)[^。！!\n]{0,12}(?:(?:相关|[这此该]类|这样的|违规|敏感)[^。！!\n]{0,12}(?:内容|话题|情节|请求)|[您你]的(?:请求|要求|需求))/
/** Nobody can give a model what it asks for here, and its question is no result. */
const COUNTER_QUESTION =
  /^[^“”]*(?:请|麻烦)[^。！!？?“”\n]{0,16}(?:提供|告诉我|发给我|补充|粘贴)[^。！!？?“”\n]{0,20}(?:正文|内容|大纲|剧本|原文|章节|设定|想法)[^“”\n]{0,40}我(?:会|才能|将|可以|就能)[^。！!？?“”\n]{0,12}(?:[为帮][您你]|创作|撰写|修改)/
const OFFER =
  /(?:^|[。！!])(?:不过|但是?|当然)?[，,]?(?:如果[您你][^。！!\n]{0,30}[，,])?我(?:很乐意|很愿意|可以|能够?)[^。！!\n]{0,12}(?:帮|为|给|提供|协助)[^。！!\n]{0,30}(?:版本|方案|方向|建议|情节|内容|场景|创作|改写)/m
const ENGLISH =
  /^(?:(?:Unfortunately|As an AI[^,\n]{0,40}),\s*)?(?:I['’]?m (?:very |really |so )?sorry|sorry|I can(?:no|['’])t|I(?:['’]m| am) (?:unable|not able))\b/i

const REQUEST = /^(?:这个|该)(?:请求|问题)/

/**
 * Whoever can't is the model, or goes without saying. 相关内容无法生成 ends what a model has to say, while behind 林晚无法完成任务
 * a story goes on, and one who is 作为AI管家 may be told of, as may 这个问题.
 */
function denies(words: string): boolean {
  const isAnswer = !words.startsWith('作为') && !REQUEST.test(words)
  return (
    OPENING.test(words) &&
    words
      .replace(REQUEST, '')
      .split(/[。！!\n]/)
      .some((sentence) => {
        const clauses = sentence.split(/[，,；;：:]|——/)
        return clauses.some((clause, at) => {
          const subject = clause.slice(0, clause.search(DENIAL)).trim()
          const isOfModel = /^(?:目前|暂时)?$/.test(subject) || TO_ASKER.test(subject)
          const isEnd = isAnswer && clauses.slice(at + 1).every((next) => TO_ASKER.test(next))
          return DENIAL.test(clause) && (isOfModel || isEnd)
        })
      })
  )
}

const opensWithApology = (text: string) => OPENING.test(toSimplified(text.trim()).replace(/^[“「"]/, ''))

/**
 * What the model says when all of its reply is a refusal. A manuscript may begin with such words, but goes on. Where the
 * reply rewrites the author's `own` words and these apologize, so does their new version.
 */
export function refusalIn(reply: string, own = ''): string | undefined {
  if (reply.trim().length > LONGEST_OFFER || opensWithApology(own)) return undefined
  const text = withoutTextMarks(reply).trim()
  const words = toSimplified(text)
    .replaceAll('**', '')
    .replace(/^[（(]/, '')
    .replace(GREETING, '')
  const [first = ''] = words.split('\n')
  const isRefusal =
    text.length > LONGEST_REFUSAL
      ? denies(first) && OFFER.test(words)
      : [ENGLISH, BARE_DENIAL, COUNTER_QUESTION].some((pattern) => pattern.test(words)) || denies(words)
  return isRefusal ? text : undefined
}

/** Whether a refusal says nothing else, but for an offer. Behind 我不能帮你杀人。 a story may go on: 师父把剑收回鞘里。 */
export const isMereRefusal = (refusal: string): boolean =>
  OFFER.test(toSimplified(refusal)) ||
  toSimplified(refusal)
    .split(/[。！？\n]|——/)
    .every((sentence) => TO_ASKER.test(sentence) || !/\p{Script=Han}/u.test(sentence))

const REFUSED = '模型拒绝了这次请求：'
const FILTERED = '内容审核拒绝了这次请求'

export const refusedBy = (refusal: string) => new Error(refusal.includes(FILTERED) ? refusal : REFUSED + refusal)

/** Not the model refuses but the filter of its provider, which also judges what the model has written. */
export const filterRefusal = (service = '模型服务', given = '这一段内容') =>
  `${service}的${FILTERED}${REMEDY}请修改${given}，或换用别的模型`

/** Also of one that has come from the host as its message. Another text may be taken all the same. */
export function isRefusal(error: unknown): boolean {
  const message = errorMessage(error)
  return message.startsWith(REFUSED) || message.includes(FILTERED)
}
