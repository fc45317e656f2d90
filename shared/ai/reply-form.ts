// Lays a model's reply into the form that it was asked for: members under other names, one entry for a list, a
// record too many or too few around it. What the form lacks stays as it is.
import { toSimplified } from '@shared/text/script'
import { withDigits } from '@shared/text/unit-numbers'
import { asRecord, isRecord, isSameValue, scalarText, type UnknownRecord } from '@shared/values'
import { findWholeReplies } from './extract-json'
import { isLeftOut } from './left-out'
import { readDocument } from './manuscript'
import { readLines, SAYS_NONE } from './reply-values'

/** What hurried models call the members of a form. */
const OTHER_NAMES: Record<string, readonly string[]> = {
  title: ['标题', '名称', 'name', '词条标题', '节点标题', '集标题', '章标题', '集名'],
  name: ['姓名', '名称', '名字', 'title', '组织名称'],
  type: ['类型', '分类', 'relation', '词条分类', '组织类型', '关系类型'],
  role: ['定位', '身份', '组织身份', '职位'],
  description: ['描述', '简介', '人设', '说明', 'content', 'desc', '组织说明', '关系描述'],
  motto: ['口号', '精神标识', 'slogan'],
  notes: ['备注', '归属备注', '说明', 'description'],
  visualDescription: ['视觉描述', '场景视觉描述', '描述', 'description'],
  appearanceDescription: ['外型描述', '外貌描述', '外形描述', '外貌', 'appearance', 'description'],
  content: ['内容', '描述', 'description', '词条内容'],
  summary: [
    ...['摘要', '剧情', '本集剧情', '剧情描述', '剧情梗概', '故事梗概', '剧情大纲', '梗概', '集纲', '章纲', '大纲'],
    ...['outline', 'content', 'description'],
  ],
  conflict: ['冲突', '核心冲突'],
  episodes: ['集纲', '章纲', '分集', '分集大纲'],
  episodeNumber: ['集数', '集号', 'episode', 'number'],
  endingHook: ['结尾钩子', '集尾钩子', '集末钩子', '章末钩子', '结尾悬念', '钩子', 'hook'],
  continuityLedger: ['连续性账本', '连续性', 'ledger'],
  dialogueAnchors: ['台词锚点', '关键台词', 'anchors'],
  script: ['剧本', '剧本正文'],
  screenplay: ['剧本', '剧本正文', '正文', 'content', 'text'],
  wordTarget: ['字数', '预估字数', '目标字数'],
  tags: ['标签'],
  aliases: ['别名'],
  characters: ['角色', '人物'],
  appearances: ['形象', '造型'],
  characterName: ['角色', '角色名', '人物', '所属角色', 'character'],
  kind: ['类型', 'type'],
  importance: ['重要程度', '重要性'],
  ageProfile: ['年龄', 'age'],
  voiceProfile: ['声音', '声线', 'voice'],
  stableTraits: ['稳定特征', '固定特征'],
  deltaDescription: ['变化', '状态变化', '状态差异', 'description'],
  scenes: ['场景'],
  sceneFamilies: ['families', '族组', '场景族', '场景族组'],
  evidence: ['证据'],
  snippet: ['原文', '引文', '原句', 'quote'],
  chapterTitle: ['章节', '章节名', '章节标题'],
  reason: ['理由', '原因'],
  fromName: ['from', 'source'],
  toName: ['to', 'target'],
  relationships: ['relations', 'characterRelationships'],
  characterRelationships: ['relationships', 'relations', '人物关系'],
  volumeTitle: ['volume', '所属分卷', '分卷'],
  nodes: ['节点', '关键节点'],
  event: ['事件'],
  purpose: ['作用', '目的'],
  emotion: ['情绪'],
  hook: ['钩子'],
  reusableTechniques: ['技法', '可复用技法', '可借鉴的技法'],
  genre: ['题材'],
  openingHook: ['开篇钩子'],
  coreSellingPoint: ['核心卖点', '卖点'],
  pacingStructure: ['节奏结构', '节奏'],
  targetReaders: ['目标读者'],
  reusablePatterns: ['套路', '可借鉴的套路'],
  risks: ['风险'],
  memo: ['写作备忘', '备忘'],
  currentTask: ['当前任务', '本章任务'],
  readerExpectation: ['读者期待'],
  payoffs: ['兑现', '要兑现', '本章兑现'],
  holds: ['底牌', '暂不揭开', '压住的底牌'],
  transitionFunctions: ['过渡作用'],
  decisionChecks: ['抉择检查', '检查问题'],
  endingChanges: ['章尾变化', '章尾改变'],
  doNotDo: ['红线', '本章红线', '禁止'],
  emotionArc: ['情绪线', '情绪轨迹'],
  audit: ['审计', '审计结果'],
  pass: ['通过', '是否通过'],
  wordCount: ['字数', '实际字数'],
  issues: ['问题', '问题列表'],
  severity: ['严重程度', '严重性', '级别'],
  category: ['类别', '类型', '分类'],
  ref: ['引用', '原文', '依据'],
  hint: ['建议', '修改建议', '修法'],
  candidates: ['findings', 'issues', 'cards', '候选', '问题', '问题列表', '修改建议'],
  findings: ['issues', 'candidates', '问题', '问题列表'],
  explanation: ['reason', '说明', '理由', '原因', '解释'],
  sourceText: ['原文', '改前', 'original', 'originalText', 'source'],
  replacementText: ['改后', '修改后', '改写', '改文', 'replacement', 'rewrite', 'revised', 'revisedText'],
  dimensionScores: ['评分', '维度评分', 'scores'],
  dimension: ['维度'],
  score: ['评分', '分数', '得分'],
  comment: ['评语', '点评', '说明'],
  character_id: ['name', 'character', '角色', '角色名', '姓名', '人物'],
  participants: ['characters', '双方', '人物', '角色'],
}

/** "word_target" and "WordTarget" mean wordTarget, and 標題 means 标题. */
const spelling = (name: string) =>
  toSimplified(name)
    .replace(/[\s_-]/g, '')
    .toLowerCase()

/** A name that the form gives to another member means that one. */
function memberOf(reply: UnknownRecord, form: UnknownRecord, name: string): unknown {
  const names = [name, ...(OTHER_NAMES[name] ?? []).filter((other) => !(other in form))].map(spelling)
  const given = Object.entries(reply).filter(([, value]) => value !== undefined && value !== null)
  return names.flatMap((one) => given.filter(([key]) => spelling(key) === one)).at(0)?.[1]
}

const isListOfRecords = (value: unknown) => Array.isArray(value) && value.length > 0 && value.every(isRecord)

/** A text that comes as a list of records proves nothing: in {"outline": […]} it is the list that was asked for. */
function countFitting(reply: unknown, form: unknown): number {
  if (!isRecord(reply) || !isRecord(form)) return 0
  return Object.entries(form).filter(([name, part]) => {
    const given = memberOf(reply, form, name)
    return given !== undefined && !(typeof part === 'string' && isListOfRecords(given))
  }).length
}

const fits = (reply: unknown, form: unknown): reply is UnknownRecord => countFitting(reply, form) > 0

/** Of {"title": "夜渡", "outline": […]} the list, whose entries are more like those that were asked for. */
function listBelowTitle(reply: UnknownRecord, form: UnknownRecord): unknown {
  const ofEntry = Object.keys(form).flatMap((name) =>
    typeof form[name] === 'string' ? [] : memberOf(reply, form, name),
  )
  const [list, ...others] = Object.values(reply).filter((value) => Array.isArray(value) && !ofEntry.includes(value))
  if (!isListOfRecords(list) || others.length > 0) return undefined
  const own = countFitting(reply, form)
  return Array.isArray(list) && list.length > 1 && list.every((entry) => countFitting(entry, form) > own)
    ? list
    : undefined
}

const HEADINGS = ['name', 'title', 'dimension', 'character_id']

/** A list's entries, also where one stands for it, or a record of them by name or number. */
function entriesOf(value: unknown, form: UnknownRecord): unknown {
  if (!isRecord(value) || fits(value, form)) return isRecord(value) ? [value] : value
  const [only, ...others] = Object.values(value)
  if (others.length === 0 && isListOfRecords(only)) return only
  const heading = HEADINGS.find((name) => name in form)
  const amount = Object.keys(form).find((name) => typeof form[name] === 'number')
  return Object.entries(value).map(([key, entry]) => {
    if (isRecord(entry)) {
      const told = [heading ?? [], 'episodeNumber' in form ? 'episodeNumber' : []].flat()
      const missing = told.filter((name) => memberOf(entry, form, name) === undefined)
      return { ...Object.fromEntries(missing.map((name) => [name, key])), ...entry }
    }
    return heading && amount ? { [heading]: key, [amount]: entry } : `${key}：${readLines(entry)}`
  })
}

/** Of a label or a short text; in a longer one the author may want the marks. */
const withoutBold = (value: unknown) =>
  typeof value === 'string' ? value.replace(/^\s*\*\*([^*\n]+)\*\*\s*$/, '$1') : value

/** Of a list whose form is empty, a record may be what belongs there, unless it merely names a text. */
function textOrRecord(entry: unknown): unknown {
  const [text, ...others] = isRecord(entry) ? Object.values(entry) : [entry]
  return others.length === 0 && typeof text === 'string' ? text : entry
}

/** "85%" and 八十五 for a number. What says more than a number is left to its reader. */
function numberOrGiven(value: unknown): unknown {
  const number = /^约?(\d+(?:\.\d+)?)(?:%|分|字)?$/.exec(withDigits(scalarText(value)))?.[1]
  return number === undefined ? value : Number(number)
}

function laidInto(value: unknown, form: unknown): unknown {
  if (typeof form === 'number') return numberOrGiven(value)
  if (isRecord(form)) return isRecord(value) ? readInForm(value, form) : value
  if (typeof form === 'string') return typeof value === 'object' ? readLines(value) : withoutBold(value)
  if (!Array.isArray(form)) return value
  const [part] = form
  const given = typeof value === 'string' ? (SAYS_NONE.test(value.trim()) ? [] : [value]) : value
  const entries = isRecord(part) ? entriesOf(given, part) : given
  if (!Array.isArray(entries)) return entries
  // ……（第5-10章略） is none.
  const written = isRecord(part) ? entries.filter((entry) => typeof entry !== 'string' || !isLeftOut(entry)) : entries
  return written.map((entry) => (part === undefined ? textOrRecord(entry) : laidInto(entry, part)))
}

export function readInForm(reply: UnknownRecord, form: object): UnknownRecord {
  const read = Object.entries(form).flatMap(([name, part]) => {
    const given = memberOf(reply, { ...form }, name)
    return given === undefined ? [] : [[name, laidInto(given, part)]]
  })
  return { ...reply, ...Object.fromEntries(read) }
}

/** A list alone is the form's only list of such records, or holds the one record that was asked for. */
function recordOfList(reply: unknown[], form: UnknownRecord): unknown {
  const isSuchList = (part: unknown) => Array.isArray(part) && reply.some((entry) => fits(entry, part[0]))
  const [name, ...rivals] = Object.keys(form).filter((member) => isSuchList(form[member]))
  if (name !== undefined) return rivals.length === 0 ? { [name]: reply } : undefined
  if (reply.length === 1 && fits(reply[0], form)) return reply[0]
  const [[outer = '', part] = [], ...others] = Object.entries(form)
  const inner = isRecord(part) && others.length === 0 ? recordOfList(reply, part) : undefined
  return inner && { [outer]: inner }
}

/** The record that the form describes, out of the only one around it, or with the one that the model left out. */
function recordFor(reply: unknown, form: UnknownRecord): unknown {
  if (Array.isArray(reply)) return recordOfList(reply, form)
  if (!isRecord(reply) || fits(reply, form)) return reply
  const [[name, part] = [], ...others] = Object.entries(form)
  const entry = Array.isArray(part) ? part[0] : part
  if (name && others.length === 0 && fits(reply, entry)) {
    return { [name]: (Array.isArray(part) && isRecord(entry) && listBelowTitle(reply, entry)) || reply }
  }
  const [inner, ...more] = Object.values(reply).filter((value) => isRecord(value) || Array.isArray(value))
  return more.length === 0 ? recordFor(inner, form) : undefined
}

const isSameEntry = (one: unknown, other: unknown) => {
  const heading = HEADINGS.find((name) => scalarText(asRecord(one)[name]))
  return heading ? asRecord(one)[heading] === asRecord(other)[heading] : isSameValue(one, other)
}

/** A later answer corrects what it repeats. One that is but a list, and repeats nothing, goes on with the former list. */
function joinAnswers(earlier: UnknownRecord, later: UnknownRecord, form: UnknownRecord): UnknownRecord {
  const [name = '', ...others] = Object.keys(form).filter((member) => later[member] !== undefined)
  const [before, now] = [earlier[name], later[name]]
  const goesOn =
    others.length === 0 &&
    Array.isArray(before) &&
    Array.isArray(now) &&
    !now.some((entry) => before.some((known) => isSameEntry(entry, known)))
  return { ...earlier, ...later, ...(goesOn && { [name]: [...before, ...now] }) }
}

/** What a model has answered, also when it thought again, or wrote a list in several parts. */
function answerIn(text: string, form: UnknownRecord): UnknownRecord | undefined {
  const replies = findWholeReplies(text)
  const answers = replies.map((reply) => recordFor(reply, form)).filter(isRecord)
  if (answers.length === 0 && replies.length > 1) answers.push(...[recordFor(replies, form)].filter(isRecord))
  const [first, ...later] = answers.map((answer) => readInForm(answer, form))
  return first && later.reduce((earlier, answer) => joinAnswers(earlier, answer, form), first)
}

/** Anything shorter is rather said to the one who asked. */
const SHORTEST_TEXT = 40

/** Where a single text was asked for, many a model writes just that. A bracket is left of a record that was cut. */
function textAlone(text: string, form: UnknownRecord): UnknownRecord | undefined {
  const [[name, part] = [], ...others] = Object.entries(form)
  if (!name || typeof part !== 'string' || others.length > 0 || /[{}]/.test(text)) return undefined
  const alone = readDocument(text)
  return alone.length < SHORTEST_TEXT ? undefined : { [name]: alone }
}

/** A reply as the form has it. One that was cut, or holds neither a record nor its only text, stays as it is. */
export function replyInForm(text: string, given: object | undefined): string {
  const form = given && { ...given }
  const answer = form && (answerIn(text, form) ?? textAlone(text, form))
  return answer ? JSON.stringify(answer) : text
}
