// Tagged blocks such as <STAGE> … </STAGE> with one labelled field a line: the form in which models answer the tasks
// of an adaptation.
import { unmarkedLine } from '../ai/reply-values'
import { clean } from './draft-values'

export type DraftFields = ReadonlyMap<string, string>

/** The labels, each with what models write in its place. */
const LABEL_NAMES: Readonly<Record<string, string[]>> = {
  ID: [],
  INDEX: ['序号'],
  NAME: ['姓名', '名字'],
  ROLE: ['角色定位'],
  CONFIDENCE: ['置信度'],
  REASON: ['理由'],
  TITLE: ['标题', '故事标题'],
  SOURCE_RANGE: ['原书范围', '章节范围'],
  TARGET_RANGE: ['目标集数', '目标范围'],
  START_STATE: ['起始状态'],
  END_STATE: ['结束状态'],
  OBSTACLE: ['阻力', '阶段阻力'],
  EMOTIONAL_NEED: ['情感需求'],
  TRANSITION_HOOK: ['承接钩子'],
  STAGE_ID: ['所属阶段'],
  STAGE_IDS: ['所在阶段'],
  FUNCTION: ['功能', '剧情功能'],
  STORY_BEATS: ['剧情节拍', '故事节拍'],
  SOURCE_REFS: [],
  PROTAGONIST_RELATION: ['主角关联'],
  PROTAGONIST_GOAL: ['主角目标'],
  PROTAGONIST_ACTION: ['主角行动'],
  PROTAGONIST_OBSTACLE: ['主角阻力'],
  PROTAGONIST_CHOICE: ['主角选择'],
  PROTAGONIST_RESULT: ['主角结果'],
  PROTAGONIST_STATE_CHANGE: ['主角状态变化'],
  NEXT_HOOK: ['下一步钩子', '后续钩子'],
  PROTAGONIST_EVENTS: ['主角事件'],
  GOAL: ['阶段目标', '目标'],
  STAGE_PAYOFF: ['阶段兑现'],
  TURNING_POINT: ['关键转折'],
  EMOTIONAL_EFFECT: ['情绪效果'],
  CHARACTERS: ['参与角色', '参与人物', '角色', '人物'],
  DEPENDENCIES: ['前置依赖'],
  DEPENDENT_CARDS: ['后续兑现'],
  MERGE_CANDIDATES: ['合并候选'],
  CONFLICT: ['冲突'],
  RESULT: ['结果'],
  SYNOPSIS: ['摘要', '情节概括'],
  GENDER: ['性别'],
  AGE: ['年龄'],
  FIRST_APPEARANCE_CHAPTER: ['首次出场章节', '首次出场'],
  LAST_APPEARANCE_CHAPTER: ['最后出场章节', '最后出场'],
  IDENTITY: ['身份'],
  SOCIAL_STATUS: ['身份地位', '社会地位', '官职地位'],
  ALIASES: ['别名'],
  BACKGROUND: ['背景'],
  PERSONALITY: ['性格'],
  FEAR_OR_WEAKNESS: ['弱点'],
  RELATIONSHIPS: ['关系'],
  FROM: [],
  FROM_CHARACTER_ID: [],
  TO: [],
  TO_CHARACTER_ID: [],
  TYPE: ['关系类型'],
  DESCRIPTION: ['关系描述'],
  INTENSITY: ['强度', '关系强度'],
  EVIDENCE_REFS: ['证据', '原文证据'],
  DRAMATIC_FUNCTION: ['戏剧功能', '主线功能'],
  PROTAGONIST_IMPACT: ['对主角作用'],
  PARTICIPATION_SUMMARY: ['参与概括'],
  MERGE_REASON: ['合并理由'],
  MERGE_PLAN: ['合并方案'],
  MERGE_RISK: ['合并风险'],
  MERGE_CONFIDENCE: ['合并置信度'],
  CORE_TONE: ['核心基调'],
  GENRE_PROMISE: ['类型承诺'],
  AUDIENCE_PROMISE: ['观众承诺'],
  EMOTIONAL_PALETTE: ['情绪色盘'],
  NARRATIVE_VOICE: ['叙事声音'],
  PACING: ['节奏'],
  CONFLICT_TEMPERATURE: ['冲突温度'],
  DIALOGUE_STYLE: ['对白风格'],
  HUMOR_LEVEL: ['幽默程度'],
  ROMANCE_LEVEL: ['浪漫程度'],
  DARKNESS_LEVEL: ['黑暗程度'],
  MUST_KEEP_RULES: ['必须保留'],
  AVOID_RULES: ['避免跑偏'],
  DEVIATION_WARNINGS: ['偏离警告'],
  WHOLE_BOOK_SUMMARY: ['全书概括'],
  MAJOR_STORY_LINES: ['主线'],
  KEY_TURNING_POINTS: ['全书关键转折'],
  PROTAGONIST_ARC: ['主角弧光'],
  COVERAGE_NOTE: ['覆盖说明'],
}
const KEY_OF_NAME = new Map(Object.entries(LABEL_NAMES).flatMap(([key, names]) => names.map((name) => [name, key])))

const LIST_ITEM = /^(?:[-*•]|\d+[.、)）](?!\d))\s*/
/** In what is told there, 周叔：不走。 is a line of somebody's, and a second 标题 is one of the story. */
const TOLD = new Set(['SYNOPSIS', 'WHOLE_BOOK_SUMMARY'])
/** 第3章：周叔上船 is an event with its place in the book. */
const FIELD = /^(?!(?:原书)?第)([a-z_][\w ]*|[^:：]{1,16})[:：]\s*(.*)$/i

function fieldKey(label: string): string {
  const name = label.trim()
  return KEY_OF_NAME.get(name) ?? name.toUpperCase().replace(/[\s-]+/g, '_')
}

const isOfStory = (label: string, fields: DraftFields) =>
  /\p{Script=Han}/u.test(label) && (fields.has(fieldKey(label)) || !KEY_OF_NAME.has(label.trim()))

export function parseDraftFields(text: string): DraftFields {
  const fields = new Map<string, string>()
  let open = ''
  for (const line of text.split(/\r?\n/).map((it) => unmarkedLine(it).trim())) {
    const item = line.replace(LIST_ITEM, '')
    const [, label = '', value = ''] = FIELD.exec(item) ?? []
    // Some models write the fields themselves as a list. What an item says before its colon is else no label.
    const opens = !open || item === line || Object.hasOwn(LABEL_NAMES, label.trim())
    if (label && opens && !(TOLD.has(open) && isOfStory(label, fields))) {
      open = fieldKey(label)
      fields.set(open, value)
    } else if (open && item) {
      const told = `${clean(fields.get(open))}\n${item}`
      // Also the only item of a list is a line of its own.
      fields.set(open, item === line ? told.trim() : told)
    }
  }
  return fields
}

/** A model may forget the end of a block, which is then where the next one begins. The last one was cut, unless it knows no ends. */
export function draftBlocks(reply: string, tag: string): DraftFields[] {
  const [, first = '', ...others] = reply.split(new RegExp(`<${tag}\\b`, 'i'))
  const knowsEnds = others.length === 0 || [first, ...others].some((block) => block.includes('</'))
  const end = `</${tag}\\s*>|(?=^[^\\S\\n]*<[A-Z_]+>)${knowsEnds ? '' : '|(?![\\s\\S])'}`
  const pattern = new RegExp(`<${tag}\\b[^>]*>([\\s\\S]*?)(${end})`, 'gim')
  return [...reply.matchAll(pattern)].flatMap(([, text = '', closing]) =>
    // One that begins where another should end holds nothing.
    text.trim() || closing ? parseDraftFields(text) : [],
  )
}
