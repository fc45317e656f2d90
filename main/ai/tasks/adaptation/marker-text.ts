// What the prompts of the adaptation have in common: the form of the answer, and how the material is laid out.
import { type AdaptationTaskName, compileAdaptationDraft } from '@shared/adaptation/draft-compiler'
import { lines } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { AiTaskContext } from '@shared/ai/types'
import { finiteNumber } from '@shared/values'

/** For the system text. */
export const MARKER_TEXT_ONLY =
  '只返回语义标记文本：每个条目写在一对标签里，标签内一行一个字段。不要 JSON 外壳，不要 Markdown 和代码块，标签之外不写任何话。'

/** Commas in place of the marks at which the reader splits a list. */
export const MARKER_NOTE =
  '格式要能被本地脚本解析：标签和字段名照抄模板；一个字段的值写在同一行，不换行；列表每项另起一行，以“- ”开头，项内用逗号，不用顿号和分号。不写编号、状态和版本，这些由脚本生成。'

export const NO_SOURCE = '（未提供正文）'

export const jsonText = (value: unknown): string => JSON.stringify(value ?? null)

const position = (value: unknown): number => finiteNumber(value) ?? 1

/** 2/5: the second of five pieces of the source. */
export const chunkOf = ({ adaptationChunkIndex, adaptationChunkTotal }: AiTaskContext): string =>
  `${position(adaptationChunkIndex)}/${position(adaptationChunkTotal)}`

export const EVIDENCE_TEMPLATE = lines('EVIDENCE_REFS:', '- 第1章：原文里能证明这一条的具体事件')

export const TONE_TEMPLATE = lines(
  '<TONE>',
  'CORE_TONE: 一句话说清这本书给人的总体感觉',
  'GENRE_PROMISE: 类型向观众承诺的核心看点',
  'AUDIENCE_PROMISE: 观众追下去能反复得到的情绪',
  'EMOTIONAL_PALETTE: 压抑；痛快；心疼',
  'NARRATIVE_VOICE: 谁在讲，站得多近，偏向谁',
  'PACING: 压多久，多久放一次',
  'CONFLICT_TEMPERATURE: 冲突是明着撕破脸还是暗里较劲，烈到什么程度',
  'DIALOGUE_STYLE: 人物怎么说话，长短、直绕、文白',
  'HUMOR_LEVEL: 20',
  'ROMANCE_LEVEL: 30',
  'DARKNESS_LEVEL: 40',
  'MUST_KEEP_RULES:',
  '- 改编时必须守住的一条写法',
  'AVOID_RULES:',
  '- 一写就不像这本书的做法',
  'DEVIATION_WARNINGS:',
  '- 剧本里出现什么迹象，就说明已经跑偏',
  EVIDENCE_TEMPLATE,
  '</TONE>',
)

/** Where a reply says what the book tells. */
const TEXTS = textsUnder(
  ...['reason', 'coreTone', 'narrativeVoice', 'synopsis', 'conflict', 'result', 'protagonistAction'],
  ...['goal', 'obstacle', 'startState', 'endState', 'identity', 'background', 'description', 'wholeBookSummary'],
)

/** How the five tasks read their replies. A pass over a gap may well find nothing that is worth a card. */
export const readingMarkers = <Task extends AdaptationTaskName>(name: Task) => ({
  name,
  outputType: 'text' as const,
  repairOnValidationFailure: false,
  defaultCapabilities: ['project-skills'] as const,
  normalize: (reply: string) => compileAdaptationDraft(name, reply),
  texts: TEXTS,
  validate: () => true,
})
