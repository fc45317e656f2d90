// The screenplay of one episode. Whatever the model writes is kept: it was paid for, and the author can mend it.

import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { blocks, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import {
  asList,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
  stableStringify,
  type UnknownRecord,
} from '@shared/values'
import { UNTOLD_TRUTHS_RULE } from '../prompt/cast'
import { mergedSelfNote, OTHER_LANGUAGE_RULE } from '../prompt/story'
import { readScript } from '../text-reply'
import { readDialogueAnchor } from './outline-reply'
import {
  CHAPTER_NOTE,
  finaleRule,
  isFaithful,
  logPromptSize,
  projectRules,
  SPEAKER_RULE,
  settledBlocks,
  skillsLine,
  writtenBlocks,
} from './wording'

const TASK = 'short-drama-fusion-script'
type Input = PromptInput<typeof TASK>

/** What stands before it is the same for every episode of a project, so that a model can keep it in its cache. */
const EPISODE_INPUT_MARKER = '== 本集动态正文输入（从此处起每集可以不同） =='

const ROLE = '你是动态漫短剧编剧。只返回最小 JSON 容器，不要 Markdown 代码块。'

const FAITHFUL_RULE =
  '本次是已获授权的忠实改编：沿用已确认的人名、世界规则、主线因果和分配给本集的剧情卡，把叙述改成动态漫里看得见、听得见的表达；不另起主线，只在非用不可时引用极短的原文。'

const ORIGINAL_RULE =
  '本次是原创融合：只借用已确认素材的剧情功能和情绪作用，不使用来源作品的人名、设定、连续原句和标志性表达。'

const SCREENPLAY_RULES = lines(
  '【正文写法】',
  numbered(
    '集纲是蓝图：其中每一个核心事件、冲突、结果和结尾交接都要先落实，再用原书证据、人物关系和上一集正文把它写丰满。',
    '一集是一到两分钟的动态漫，正文约 800-1000 个中文字，可随剧情浮动，不为凑字数注水。',
    '对白与画面、动作描写大致各半。对白承担信息、选择和关系；画面承担空间、动作、表情、道具、站位和情绪落点。',
    '写成连续的剧本页，优先用“第N集：标题 / 场景头 / 人物 / △可拍动作 / 角色名（状态）：台词”。',
    '每场戏都有看得见的动作或站位变化，也有必要的对白。对白连续不超过三个来回，中间用能改变局面的动作隔开。',
    '只留下会改变信息、选择、关系或压力的台词：去掉它剧情照样走的，删掉；换个人也能说的，重写。',
    '不用旁白概括剧情，不把原文整段改成对白。人物不解释自己的感受，让他做一件事。',
    '比例跟着戏走，不必计数。',
  ),
)

const NO_GATES =
  '时长、场数、字数、标题、场景头和动作符号都不是验收门槛：不要为了格式检查重写、截断或删去正文。只要写出了剧本内容就算完成，同时尽量靠近目标篇幅。'

const OUTPUT_RULES = numbered(
  `screenplay 是可以直接阅读和修改的中文剧本正文；时长、场数、字数、标题、场景头样式和动作符号都没有硬性要求。${OTHER_LANGUAGE_RULE}`,
  '只推进分配给本集的主事件，不提前用掉后面的剧情卡；下一集的边界只用来知道在哪里停。',
  '原书证据是事实的最高依据；已被合并的角色不再出场，他的戏由合并后的角色接过来。',
  '剧本之外不写下集内容、分析或说明。',
  'screenplay 以外的字段都可以省略，省略不算失败。',
)

const FORM = { script: { screenplay: '本集剧本正文' } }

const listText = (value: unknown): string => stableStringify(asList(value))
const recordText = (value: unknown): string => stableStringify(value ?? null)

function rewriteBlock({ previousCandidate, rewriteInstruction }: Input['context']): string {
  if (!isRecord(previousCandidate)) return ''
  const wish = textOf(rewriteInstruction) || '重新创作一个明显不同、但仍严格执行本集集纲的版本。'
  return lines(
    `本次为重写。用户修改要求：${wish}`,
    `待重写旧候选（只作为问题定位和改进参考，不能原样复述）：${recordText(previousCandidate)}`,
  )
}

function buildPrompt(input: Input) {
  const { context } = input
  const modeRule = isFaithful(context) ? FAITHFUL_RULE : ORIGINAL_RULE
  const prompt = withPreamble(input, {
    system: blocks(`${ROLE}${modeRule}`, SCREENPLAY_RULES, NO_GATES),
    user: blocks(
      lines(
        '【本集所需改编资产】',
        field('阶段契约', listText(context.adaptationStageContract)),
        field('人物资产', listText(context.adaptationCharacterLedger)),
        field('人物关系', listText(context.adaptationRelationshipLedger)),
        field('角色合并账本', listText(context.characterMergeLedger)),
        field('禁止重新出现的角色', listText(context.forbiddenCharacters)),
        mergedSelfNote(context),
        field('全书基调', recordText(context.adaptationToneProfile)),
        field('用户全局要求', context.userPrompt, '按原书和剧情卡继续改编，并保留自然承接。'),
        projectRules(context),
        skillsLine(input),
      ),
      settledBlocks(context, UNTOLD_TRUTHS_RULE),
      lines(
        EPISODE_INPUT_MARKER,
        `目标第${requestedEpisode(input)}集。`,
        field('本集已确认/自动生成集级执行计划', recordText(context.episodeOutline)),
        field('本集素材分配', recordText(context.groupAllocation)),
        field('本集剧情卡', listText(context.episodeSources)),
        field('本集原书章节范围', listText(context.sourceChapterRanges)),
        field('本集原书证据', listText(context.sourceEvidence)),
        field('本集可用原书台词', listText(context.sourceDialogueQuotes)),
        SPEAKER_RULE,
        CHAPTER_NOTE,
        field('前后集连续性', listText(context.neighborEpisodes)),
        field('已应用正文连续性快照（比候选集纲更权威）', recordText(context.continuitySnapshot)),
        field('连续性账本', context.continuityLedger),
      ),
      writtenBlocks(context),
      finaleRule(context, requestedEpisode(input)),
      lines(rewriteBlock(context), '输出要求：', OUTPUT_RULES, `返回最小结构：${JSON.stringify(FORM)}`),
    ),
    form: FORM,
  })
  logPromptSize('script', context.episodeNumber, {
    contextChars: JSON.stringify(context).length,
    systemChars: prompt.system.length,
    userChars: prompt.user.length,
  })
  return prompt
}

const requestedEpisode = ({ context }: Input): number =>
  Math.max(1, Math.round(finiteNumber(context.episodeNumber) || 1))

const FENCE = /```(?:json|text|markdown)?/gi
/** Up to the quote that ends the member, or to the end of a reply that was cut. */
const SCREENPLAY_MEMBER = /"screenplay"\s*:\s*"((?:\\[\s\S]|(?!"\s*[,}])[^\\])*)/

const withoutFences = (reply: string): string => reply.replace(FENCE, '').trim()

function screenplayMember(text: string): string {
  const written = SCREENPLAY_MEMBER.exec(text)?.[1] ?? ''
  return written.replace(/\\([n"])/g, (_, mark: string) => (mark === 'n' ? '\n' : mark)).trim()
}

function scriptRecord(reply: string): UnknownRecord {
  const text = withoutFences(reply)
  let record: UnknownRecord
  try {
    record = extractJsonObject(reply)
  } catch (error) {
    if (!text) throw error
    return { screenplay: screenplayMember(text) || text }
  }
  const script = isRecord(record.script) ? record.script : { screenplay: record.script, ...record }
  if (scalarText(script.screenplay)) return script
  // The reply was cut inside the screenplay and read up to the member before it, or it is a script with a bracket in it.
  return { ...script, screenplay: screenplayMember(text) || (text.startsWith('{') ? '' : text) }
}

const positiveWhole = (value: number): number => (value > 0 ? Math.round(value) : 0)

export const episodeScriptHandler: AiTaskHandler<typeof TASK> = {
  name: TASK,
  outputType: 'json',
  defaultCapabilities: ['characters', 'relations', 'project-skills'],
  buildPrompt,
  normalize(reply) {
    const script = scriptRecord(reply)
    return {
      script: {
        episodeNumber: finiteNumber(script.episodeNumber) ?? 0,
        title: scalarText(script.title),
        // The episode shows its title above the text.
        screenplay: readScript(scalarText(script.screenplay), { title: scalarText(script.title) || '第1集' }),
        durationSeconds: finiteNumber(script.durationSeconds) ?? 0,
        sceneCount: finiteNumber(script.sceneCount) ?? 0,
        continuityLedger: scalarText(script.continuityLedger),
        sourceEvidenceRefs: scalarTextList(script.sourceEvidenceRefs),
        dialogueAnchors: recordList(script.dialogueAnchors).map(readDialogueAnchor),
        validationWarnings: [],
      },
    }
  },
  finalizeWithInput({ script }, input) {
    const requested = requestedEpisode(input)
    const isNumbered = Number.isInteger(script.episodeNumber) && script.episodeNumber > 0
    return {
      script: {
        ...script,
        episodeNumber: isNumbered ? script.episodeNumber : requested,
        title: script.title || `第${requested}集：未命名`,
        durationSeconds: positiveWhole(script.durationSeconds),
        sceneCount: positiveWhole(script.sceneCount),
      },
    }
  },
  texts: textsUnder('screenplay', 'continuityLedger'),
  validate: ({ script }) => script.screenplay !== '',
  describeValidationErrors: () => ['screenplay 不能为空'],
}
