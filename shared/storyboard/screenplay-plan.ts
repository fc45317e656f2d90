// How much of a screenplay's dialogue one video segment holds, and how the lines spread over the segments.
import { STORYBOARD_DIALOGUE_CONSTRAINED_MODULES } from './module-classes'
import { getStoryboardSegmentDialogueCapacity } from './pacing'
import {
  extractScreenplayDialogue,
  isNonSpeechLine,
  numberTurns,
  type ScreenplayDialogueSlice,
  type ScreenplayDialogueTurn,
  splitLongTurn,
} from './screenplay-dialogue'
import type { StoryboardDuration, StoryboardOptions, StoryboardShotPacing } from './types'

type BudgetOptions = Pick<StoryboardOptions, 'duration'> &
  Partial<Pick<StoryboardOptions, 'shotPacing' | 'emotionImpactLevel' | 'creative' | 'wuxiEnabled'>>

/** Spoken characters per video segment. */
export interface ScreenplayStoryboardBudget {
  /** For estimating how many segments an episode needs. */
  estimateBudget: number
  /** The most that a segment may be planned to carry. */
  planningBudget: number
}

/**
 * The count is the sum of its slices' counts, and whoever moves a slice must change both.
 */
export interface ScreenplayDialogueBucket {
  slices: ScreenplayDialogueSlice[]
  charCount: number
}

export interface ScreenplayStoryboardPlan {
  dialogueMode: StoryboardOptions['dialogueMode']
  dialogue: ScreenplayDialogueTurn[]
  requestedSegmentCount: StoryboardOptions['segmentCount']
  /** One per future segment; empty unless their number is unlimited. */
  dialogueBuckets: ScreenplayDialogueBucket[]
  estimatedSegmentCount: number
}

/**
 * Limits what is planned into a long take; the estimate of the segment count does not use it.
 */
const LONG_TAKE_CHARS_PER_SECOND = 3

/**
 * Starts from the capacity for this duration and pacing and lowers it for each strain that
 * applies. A segment that is both heavy and a fight gets the smallest of the three limits.
 */
export function getStoryboardScreenplayBudget(options: BudgetOptions): ScreenplayStoryboardBudget {
  const { duration, shotPacing, emotionImpactLevel, creative, wuxiEnabled } = options
  const capacity = getStoryboardSegmentDialogueCapacity(duration, shotPacing)
  const isHeavy =
    emotionImpactLevel === 'extreme' || creative?.modules.some((id) => STORYBOARD_DIALOGUE_CONSTRAINED_MODULES.has(id))
  let estimateBudget = capacity.targetMaxChars
  if (isHeavy) estimateBudget = Math.min(estimateBudget, capacity.heavyEmotionMaxChars)
  if (wuxiEnabled) estimateBudget = Math.min(estimateBudget, capacity.wuxiMaxChars)
  // A 45 second long take is held to 45 × 3 = 135 characters, or to the estimate if that is lower.
  // For other pacing both budgets are equal.
  const ceiling = shotPacing === 'acting-long-take' ? Number(duration) * LONG_TAKE_CHARS_PER_SECOND : estimateBudget
  return { estimateBudget, planningBudget: Math.min(estimateBudget, ceiling) }
}

export function estimateStoryboardSegmentCount(dialogueCharacters: number, options: BudgetOptions): number {
  // Rounds up, and gives one segment even when nobody speaks. With a budget of 100, 250 characters
  // need 3 segments.
  return Math.max(1, Math.ceil(dialogueCharacters / getStoryboardScreenplayBudget(options).estimateBudget))
}

/** At 45 seconds a turn above the budget becomes several, each with an id of its own. */
export function extractStoryboardScreenplayDialogue(source: string, options: BudgetOptions): ScreenplayDialogueTurn[] {
  const turns = extractScreenplayDialogue(source)
  if (options.duration !== '45') return turns
  const { planningBudget } = getStoryboardScreenplayBudget(options)
  // Numbering again comes after the cutting: if D01 becomes two pieces, they are D01 and D02, and
  // the former D02 is now D03. The pieces keep the speaker and the source line of their turn.
  return numberTurns(
    turns.flatMap((turn) =>
      splitLongTurn(turn, planningBudget).map(({ start, end, charCount }) => ({
        ...turn,
        text: turn.text.slice(start, end),
        charCount,
      })),
    ),
  )
}

/**
 * Fills in script order and never cuts a turn. With a budget of 100, turns of 40, 50, 30 and 120
 * give buckets of 90, 30 and 120: a turn above the budget stands alone in its bucket.
 */
function fillBuckets(dialogue: readonly ScreenplayDialogueTurn[], budget: number): ScreenplayDialogueBucket[] {
  const buckets: ScreenplayDialogueBucket[] = []
  for (const { id, text, charCount } of dialogue) {
    // Covers the whole text, as any cutting has been done before and the pieces are turns by now.
    const slice = { id, start: 0, end: text.length, charCount }
    const last = buckets.at(-1)
    if (last && last.charCount + charCount <= budget) {
      last.slices.push(slice)
      last.charCount += charCount
    } else buckets.push({ slices: [slice], charCount })
  }
  return buckets
}

/** Moves lines from the end of `left` to the front of `right` for as long as that evens the two out. */
function evenOut(left: ScreenplayDialogueBucket, right: ScreenplayDialogueBucket, budget: number): void {
  // The first slice is left out so that the left bucket is never emptied. The loop walks a copy,
  // which keeps it in step with the removals below.
  for (const slice of left.slices.slice(1).reverse()) {
    const gap = left.charCount - right.charCount
    // A move changes the gap by twice the slice. Take 40, 30 and 20 on the left, 30 on the right
    // and a budget of 100: moving 20 shrinks the gap from 60 to 20. Moving 30 as well would make
    // it 40, so it stops at 70 and 50.
    if (right.charCount + slice.charCount > budget || Math.abs(gap - 2 * slice.charCount) >= Math.abs(gap)) return
    left.slices.pop()
    left.charCount -= slice.charCount
    // Goes to the front, because the slice precedes in the script whatever the right bucket holds.
    right.slices.unshift(slice)
    right.charCount += slice.charCount
  }
}

function readSegmentCount(value: number | string): StoryboardOptions['segmentCount'] {
  if (value === 'unlimited') return value
  const count = Number(value)
  // Numeric text such as "3" is accepted; 0, 2.5 and words other than the one for no limit are
  // refused.
  if (Number.isSafeInteger(count) && count >= 1) return count
  throw new Error('剧本模式的分片段数量必须是大于 0 的整数或无上限')
}

/** Throws a message for the user when the screenplay cannot be read. */
export function buildScreenplayStoryboardPlan(
  source: string,
  options: BudgetOptions & { segmentCount?: number | string; dialogueMode?: StoryboardOptions['dialogueMode'] },
): ScreenplayStoryboardPlan {
  const { dialogueMode = 'verbatim', segmentCount = 5 } = options
  // Checked before the screenplay is read, so a wrong count is reported ahead of any fault in the
  // text.
  const requestedSegmentCount = readSegmentCount(segmentCount)
  const dialogue = extractStoryboardScreenplayDialogue(source, options)
  const isNarrative = (line: string) => line.trim() && !isNonSpeechLine(line.trim())
  // Complains only if some line is neither empty nor an action or heading. A script of pure action
  // may go without dialogue, and the adapting mode may turn narration into speech later.
  if (dialogueMode === 'verbatim' && !dialogue.length && source.split('\n').some(isNarrative)) {
    throw new Error('原词模式未识别到台词，请使用“角色：台词”格式；需要将叙述或心理描写改成台词/OS时请选择删改模式')
  }

  const { planningBudget } = getStoryboardScreenplayBudget(options)
  // With a fixed number of segments no distribution is proposed, and the list stays empty.
  const dialogueBuckets = requestedSegmentCount === 'unlimited' ? fillBuckets(dialogue, planningBudget) : []
  if (options.duration === '45') {
    // Runs from the last pair to the first. A bucket thus hands lines on to its right before it
    // receives any from its left, which makes room for them. The buckets are changed in place.
    for (const [index, right] of [...dialogueBuckets.entries()].reverse()) {
      const left = dialogueBuckets[index - 1]
      if (left) evenOut(left, right, planningBudget)
    }
  }
  const spoken = dialogue.reduce((sum, { charCount }) => sum + charCount, 0)
  // Comes from the character total and the estimate budget, not from the buckets, so it can differ
  // from their number.
  const estimatedSegmentCount = estimateStoryboardSegmentCount(spoken, options)
  return { dialogueMode, dialogue, requestedSegmentCount, dialogueBuckets, estimatedSegmentCount }
}

/** The two rule lines of the prompt. */
export function buildScreenplayStoryboardRules(
  { dialogueMode }: Pick<ScreenplayStoryboardPlan, 'dialogueMode'>,
  duration: StoryboardDuration,
  shotPacing?: StoryboardShotPacing,
): [mode: string, dialogue: string] {
  const isVerbatim = dialogueMode === 'verbatim'
  const mode = `剧本模式·${isVerbatim ? '原词模式' : '删改模式'}`
  const { shots } = getStoryboardSegmentDialogueCapacity(duration, shotPacing)
  // The pacing decides the first line and the dialogue mode the second. For a long take the shot
  // count is left to the host's range, and speech is tied to net acting time: 10 net seconds allow
  // floor(10 × 4.2) = 42 characters.
  return [
    shotPacing === 'acting-long-take'
      ? `- 【${mode}·演技长镜】每段严格 ${duration} 秒，镜数与单镜时长都须落在宿主给定的长镜范围内；每镜先扣除动作与停顿，得到净表演秒数 netSeconds，台词不得超过 floor(netSeconds×4.2) 字。`
      : `- 【${mode}】每段严格 ${duration} 秒、${shots} 镜；具体做法遵循本轮已加载的剧本模式参考。`,
    isVerbatim
      ? '- screenplay_dialogue_lock 是从本集正式原文逐行提取的声音清单：每条都保留原词与发声身份，不改字，不换人。清单是程序按“名称：内容”的写法摘出的，其中并不出声的（时间段、画面说明、字幕、产品信息）照它在原文里的用途处理，不让人念出来。'
      : '- screenplay_dialogue_reference 是供参考的声音来源：哪些原句必须保留、台词如何删改，以所选的删改模式参考为准。',
  ]
}
