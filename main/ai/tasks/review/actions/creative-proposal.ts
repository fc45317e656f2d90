// Plans the new or changed facts that a repair needs. The author approves them before any card is written.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { block, blocks, field, numbered, withPreamble } from '@shared/ai/prompt-layout'
import { FACT_TYPES, readFactType } from '@shared/review/range-vocabulary'
import type { CreativeProposalContent } from '@shared/review/results'
import { asRecord, recordList, trimmedList, trimmedText } from '@shared/values'
import { basisBlock, REVIEW_TASK } from '../basis'
import { jsonBlock } from '../episode/wording'
import { withEpisodeIds } from '../range/episode-ids'
import { scopeChaptersOf } from '../range/verify'

type Input = PromptInput<'short-drama-review-creative-proposal'>

const MAX_ITEMS = 20
const MAX_TEXT_LENGTH = 600

const ROLE =
  '你是 short-drama-main /review 的跨集创意补设规划器。你只提出供主创批准的事实变更方案，不生成正文改稿，不自动写回，不把建议伪装成既有事实。只返回 JSON。'

const FORM = {
  proposal: {
    objective: '',
    rationale: '',
    newFacts: [{ fact: '', type: FACT_TYPES.join('|'), affectedChapterIds: [''] }],
    changedExistingFacts: [{ before: '', after: '', affectedChapterIds: [''] }],
    risks: [''],
    plannedEdits: [{ chapterId: '', purpose: '' }],
  },
}

const RULES = numbered(
  '只使用输入里存在的 chapterId。',
  '每一个新事实都单独列入 newFacts，不得藏在 rationale 里：金额、人物、秘密、职业步骤、资源数量、世界规则都算。affectedChapterIds 列出获准写到它的每一集，没列的分集不能用。',
  '改动既有事实时，before 写正文现在的说法，after 写建议的说法。',
  'plannedEdits 覆盖每一个必须承担修复责任的分集，一集一条，写清这一集要让观众看见什么，但不写改后的正文。',
  '最小改动优先：删减、把已有证据提前或降低行为烈度就够用时，在 rationale 里说明不需要新事实，newFacts 留空。确需补设，也先从已有的人物和物件上长出来。',
  'risks 要说到对后续人物、资源账、伏笔和故事契约的影响。',
  '这是交给主创把关（Human Gate）的候选方案，不得声称已经批准或已经应用。',
)

function buildPrompt(input: Input) {
  const { context } = input
  const user = blocks(
    basisBlock('用户确认的项目依据', context.reviewContextSnapshot),
    block('可信审阅标准', input.skillsBlock, 'short-drama-main /review'),
    jsonBlock('跨集问题', context.diagnostic),
    jsonBlock('相关正式正文', scopeChaptersOf(context)),
    field('用户对方案的补充要求', context.userInstruction, '无'),
    block('必须返回', JSON.stringify(FORM)),
    block('规则', RULES),
    '只返回 proposal JSON。',
  )
  return withPreamble(input, { system: ROLE, user, form: FORM })
}

function normalizeProposal(value: unknown, { context }: Input): CreativeProposalContent {
  const chapters = scopeChaptersOf(context)
  const given = asRecord(withEpisodeIds(value, chapters))
  const text = (member: unknown) => trimmedText(member, MAX_TEXT_LENGTH)
  // An edit planned for an episode that does not exist would leave its bundle unfinished for good.
  const known = new Set(chapters.map(({ chapterId }) => chapterId))
  const exists = (chapterId: string) => chapterId !== '' && (known.size === 0 || known.has(chapterId))
  return {
    objective: text(given.objective),
    rationale: trimmedText(given.rationale, 2 * MAX_TEXT_LENGTH),
    newFacts: recordList(given.newFacts)
      .map(({ fact, type, affectedChapterIds }) => ({
        fact: text(fact),
        type: readFactType(type),
        affectedChapterIds: trimmedList(affectedChapterIds),
      }))
      .filter(({ fact }) => fact)
      .slice(0, MAX_ITEMS),
    changedExistingFacts: recordList(given.changedExistingFacts)
      .map(({ before, after, affectedChapterIds }) => ({
        before: text(before),
        after: text(after),
        affectedChapterIds: trimmedList(affectedChapterIds),
      }))
      .filter(({ before, after }) => before && after && before !== after)
      .slice(0, MAX_ITEMS),
    risks: trimmedList(given.risks, { maxItems: MAX_ITEMS }),
    plannedEdits: recordList(given.plannedEdits)
      .map(({ chapterId, purpose }) => ({ chapterId: trimmedText(chapterId), purpose: text(purpose) }))
      .filter(({ chapterId, purpose }) => exists(chapterId) && purpose)
      .slice(0, MAX_ITEMS),
  }
}

export const creativeProposalHandler: AiTaskHandler<'short-drama-review-creative-proposal'> = {
  ...REVIEW_TASK,
  name: 'short-drama-review-creative-proposal',
  // The repair pass does not see the episodes, and would invent a plan for the author to approve.
  repairOnValidationFailure: false,
  buildPrompt,
  normalize: (reply, input) => ({ proposal: normalizeProposal(extractJsonObject(reply).proposal, input) }),
  validate: ({ proposal }) => proposal.objective !== '' && proposal.rationale !== '',
}
