// What the prompts of the fusion tasks have in common: the words of novel and drama, continuity, evidence and tone.
import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import type { PromptInput } from '@shared/ai/handler'
import { blocks, field, isOverseasMode, lines, optionalBlock, optionalField, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList } from '@shared/values'
import { formatCharacterRelationships, formatCharacters } from '../prompt/cast'
import { writingRules } from '../prompt/references'
import { formatOpenPlotThreads, formatTextBehind, passagesBlock } from '../prompt/story'
import { settingBlocks } from '../writing/chapter-blocks'

export const isNovel = ({ projectKind }: AiTaskContext): boolean => projectKind === 'novel'

export const unitOf = (context: AiTaskContext): '章' | '集' => (isNovel(context) ? '章' : '集')

export const listText = (value: unknown): string => JSON.stringify(asList(value))

export const recordText = (value: unknown): string => JSON.stringify(value ?? null)

export function continuityRule({ continuitySnapshot }: AiTaskContext, demand: string): string {
  return `已应用正文连续性快照（它比候选集纲更权威）：${recordText(continuitySnapshot)}\n${demand}`
}

/** The kind of work decides first: an author who adapts a novel into a novel still gets chapters. */
export function modeRule(context: AiTaskContext, novelRule: string): string {
  if (isNovel(context)) return novelRule
  return isOverseasMode(context.dramaMode) ? '海外平台短剧规则，中文输出' : '国内短剧规则，中文输出'
}

/** Settled for the whole project. */
export const projectRules = (context: AiTaskContext): string =>
  lines(
    optionalField('作品名', context.projectTitle),
    optionalBlock('项目约束', formatProjectConstraints(context.projectConstraints, 'tagged')),
    writingRules(context, '全书基调或创作要求'),
    optionalField(
      '已改名的人物（一律写现名；素材、证据和旧稿里的旧名是同一个人）',
      asList(context.renamedCharacters).join('、'),
    ),
  )

/** What the author has made beside the board. The ledgers of an adaptation tell the same people as they were then. */
export function settledBlocks(context: AiTaskContext, ruleOnPeople = ''): string {
  const { characters, characterRelationships, plotThreads } = context
  const people = formatCharacters(characters)
  return blocks(
    settingBlocks(context),
    people &&
      lines(
        '项目的角色卡（已经定下的人：照此写，不改名，也不另造一个来代替；素材和账本里的同一个人以此为准）：',
        people,
        ruleOnPeople,
      ),
    optionalBlock('角色关系', formatCharacterRelationships(characterRelationships, characters)),
    optionalBlock('未收伏笔 / 活跃剧情线', formatOpenPlotThreads(plotThreads)),
  )
}

export const writtenBlocks = (context: AiTaskContext): string =>
  blocks(textOf(context.numberNote), passagesBlock(context), formatTextBehind(context.textBehind, unitOf(context)))

export const skillsLine = ({ skillsBlock }: PromptInput): string => field('项目 skills', skillsBlock, '暂无')

export const isFaithful = ({ adaptationMode }: AiTaskContext): boolean => adaptationMode === 'faithful-adaptation'

export const CHAPTER_NOTE = '素材里的“原书第N章”只注明出处，不写进剧情和正文。'

/** The speaker of a quote is found by the colon before it. */
export const SPEAKER_RULE = '可用原书台词的 speaker 截自引号前的文字，不一定是人名：是谁说的，以摘录为准。'

export const evidenceRule = (context: AiTaskContext): string =>
  lines(
    '原书证据是本次事实的最高依据：谁在场、谁先动手、谁知道什么，都以摘录为准；素材卡与摘录不一致时，信摘录。',
    SPEAKER_RULE,
    CHAPTER_NOTE,
    // An original story is told neither to keep the book's own lines nor to mark whatever the book lacks.
    isFaithful(context)
      ? '证据里没有、又必须补上的关键事件，在句末注明“（改编桥接）”，不要写成原书事实。'
      : '本项目是原创融合：证据只用来看清这段戏怎样成立，写出来的人名、事件和台词都要是新的，台词都算改编。',
  )

export const KEEP_FUNCTION = '偏离的地方改写法，不改已经确认的主线功能。'

export const episodeLabel = (context: AiTaskContext, number: number): string => `第${number}${unitOf(context)}`

/** Every other rule asks the last one for a hook. That the plots end is no end yet: the author may go on planning. */
export function finaleRule(context: AiTaskContext, last: number): string {
  const { targetEpisodeCount, endsPlots } = context
  const isLast = targetEpisodeCount && last === targetEpisodeCount
  if (!isLast && !endsPlots) return ''
  const label = episodeLabel(context, last)
  const why = isLast
    ? `${label}是整部作品的最后一${unitOf(context)}，后面没有可以承接的内容`
    : `剧情卡到${label}全部讲完。故事在这里有了结局的，它就是最后一${unitOf(context)}`
  return `${why}：不留悬念，也不把压力带出去；了结主线，收在素材和用户要求给出的结局上。它的结尾钩子只写停在哪个画面。用户要求留续作的，照他的写。`
}

export function logPromptSize(kind: 'outline' | 'script', episode: unknown, sizes: Record<string, number>): void {
  const name = `[ai] fusion-${kind}-prompt`
  const listed = Object.entries(sizes).map(([part, length]) => ` | ${part}=${length}`)
  console.info(`${name}-size | episode=${textOf(episode)}${listed.join('')}`)
  const { userChars = 0 } = sizes
  if (userChars > 50_000) console.warn(`${name}-over-budget | episode=${textOf(episode)} | userChars=${userChars}`)
}
