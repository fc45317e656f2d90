// The audit of a whole project against its story state, as a report in Markdown.
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  blocks,
  field,
  isShortDrama,
  lines,
  numbered,
  optionalField,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList, finiteNumber, recordList } from '@shared/values'
import { formatCharacterRelationships, formatOrganizations } from '../prompt/cast'
import { formatOpenPlotThreads, formatWorldviewEntries, STORY_END_CHECK, workflowDocumentBlocks } from '../prompt/story'
import { DOCUMENT_REPLY } from '../text-reply'
import { constraintsBlock } from './material'

type Rows = [name: string, text: string][]

interface Variant {
  role: string
  unit: string
  form: string
  dimensions: Rows
  sections: Rows
}

const CONSISTENCY: Rows[number] = ['设定一致性', '逐条列出发现的矛盾，写明互相冲突的两处记录；没有就写“未发现”。']

const NOVEL: Variant = {
  role: '长篇小说审计专家',
  unit: '章',
  form: '小说',
  dimensions: [
    ['伏笔健康度', '未回收的伏笔是否多到读者记不住？哪些已过预计回收的章节，或埋下后再没有推进？'],
    ['角色出场频率', '是否有主要角色长期缺席（超过 50 章没有戏份）？'],
    ['节奏评估', '是否有连续 30 章以上张力没有变化的疲劳区间？'],
    ['主题偏离', '核心主题是否已超过 100 章没有被触及？'],
    ['设定矛盾', '世界设定之间，或角色的位置、能力、物品与既定规则之间，是否互相矛盾？'],
    ['关系僵化', '哪些关系长期没有互动，成了“僵尸关系”？'],
    ['时间线连贯', '故事时间是否有跳跃或矛盾？倒计时是否已过期却没有交代？'],
  ],
  sections: [
    ['审计概要', '当前进度，整体健康度（优/良/中/差），以及最要紧的一个问题。'],
    ['伏笔健康度', '活跃伏笔的数量，逾期的伏笔，密度是否合理。'],
    ['角色活跃度', '长期缺席的角色，以及适合借哪件事、在何时让他们回来。'],
    ['节奏评估', '疲劳区间和调整办法。'],
    ['关系网络', '停滞的关系，以及能让它重新动起来的事件。'],
    CONSISTENCY,
    ['改进建议', '按优先级排列的具体行动：在哪一章、让谁、做什么。'],
  ],
}

const DRAMA: Variant = {
  role: '微短剧项目一致性审计专家',
  unit: '集',
  form: '微短剧剧本',
  dimensions: [
    ['连续钩子健康度', '每一集的集尾钩子是否接得住？有没有断钩、假悬念或重复的钩子？'],
    ['付费卡点密度', '反转、信息差、关系推进和危机升级是否分布得当？'],
    ['人物关系推进', '核心关系是否在动：有没有进展、误会、反制或地位的变化？'],
    ['剧本格式一致性', '分集、场景头、角色台词和 OS/VO 的写法是否前后一致？'],
    ['设定矛盾', '世界设定、人物动机或关系状态是否前后矛盾？'],
    ['场景可拍性', '每个关键推进是否落在拍得出的动作、录得下的台词或看得见的证据上？'],
    ['分集节奏连贯', '每一集是否都有观众察觉得到的推进？集与集之间是否接得上？'],
  ],
  sections: [
    ['审计概要', '当前分集进度，整体健康度（优/良/中/差），以及最要紧的一个问题。'],
    ['连续钩子与付费卡点', '活跃的钩子，断钩风险，付费卡点的密度。'],
    ['人物关系爆点', '关系推进、误会、反制和地位变化是否足够。'],
    ['剧本格式与可拍性', '场景头、台词、OS/VO 和可拍动作方面的问题。'],
    CONSISTENCY,
    ['改进建议', '按优先级排列的具体建议：补哪一集、改哪个钩子、修哪处格式。'],
  ],
}

const DOCUMENTS_LENGTH = 6000
const EMPTY_STATE = '（状态库为空：可能是新项目，或还没有开始写作。请依据现有的章节和大纲进行审计。）'

function bookBlocks(context: AiTaskContext): string {
  const { outlineItems, characters, worldviewEntries, plotThreads } = context
  const [settings, threads] = [formatWorldviewEntries(worldviewEntries), formatOpenPlotThreads(plotThreads)]
  const [camps, ties] = [
    formatOrganizations(context.organizations),
    formatCharacterRelationships(context.characterRelationships, characters),
  ]
  const outline = recordList(outlineItems).map(
    ({ title, conflict, summary }) => `- ${[title, conflict, summary].map(textOf).filter(Boolean).join(' ｜ ')}`,
  )
  const cast = recordList(characters).map(
    ({ name, role, age, description, 曾用名: former }) =>
      `- ${[name, role, age, description, optionalField('曾用名', former)].map(textOf).filter(Boolean).join(' ｜ ')}`,
  )
  return blocks(
    outline.length > 0 && lines('## 大纲（标题 ｜ 冲突 ｜ 剧情）', ...outline),
    cast.length > 0 && lines('## 角色卡（姓名 ｜ 定位 ｜ 年龄 ｜ 人设）', ...cast),
    ties && lines('## 角色关系', ties),
    camps && lines('## 组织', camps),
    settings && lines('## 世界观设定', settings),
    threads && lines('## 还没有回收的伏笔和剧情线', threads),
  )
}

export const storyDeepAuditHandler: AiTaskHandler<'story-deep-audit'> = {
  ...DOCUMENT_REPLY,
  name: 'story-deep-audit',
  defaultCapabilities: ['settings', 'analysis'],
  buildPrompt(input) {
    const { context, skillsBlock } = input
    const { role, unit, form, dimensions, sections } = isShortDrama(context) ? DRAMA : NOVEL
    const titles = asList(context.chapterTitles).flatMap((title, at) =>
      textOf(title) ? `${at + 1}. ${textOf(title)}` : [],
    )
    return withPreamble(input, {
      system: blocks(
        `你是**${role}**。你的任务是对当前项目做一次全面的一致性检查，找出潜在的问题，写成审计报告。`,
        lines('## 审计维度', numbered(...dimensions.map(([name, question]) => `**${name}** — ${question}`))),
        lines(
          '## 输出格式',
          `请用中文，按下面的结构写一份 Markdown 报告。每个问题都点出人名、线索名和所在${unit}的标题；只写记录能证实的事，不为凑数而编造问题，有意留下的悬念不算矛盾。${STORY_END_CHECK}`,
        ),
        ...sections.map(([heading, content]) => lines(`### ${heading}`, content)),
        skillsBlock && lines('## 项目启用 skills', skillsBlock),
      ),
      user: blocks(
        lines(
          '## 审计上下文',
          field('项目', context.projectTitle, '当前项目'),
          field('项目形态', form),
          field('当前进度', `第 ${finiteNumber(context.currentChapterIndex) ?? 0} ${unit}`),
        ),
        titles.length > 0 &&
          lines(
            `## 各${unit}的序号与标题`,
            `状态库里的“第几${unit}”是这里的序号，与标题里的编号可能不同；报告里只写标题。标着“还没有写”的只有大纲，其中的伏笔和人物不算拖延或缺席。`,
            ...titles,
          ),
        constraintsBlock(context),
        bookBlocks(context),
        workflowDocumentBlocks('项目流程文档', context, { characters: DOCUMENTS_LENGTH }),
        lines('## 当前世界状态（来自结构化状态库）', textOf(context.storyStateBlock) || EMPTY_STATE),
        textOf(context.passagesBlock) && lines('## 正文里写到作者所问之事的地方', textOf(context.passagesBlock)),
        lines(
          '## 审计指令',
          optionalField('作者的要求', context.userPrompt),
          `请依据上面的记录执行完整的一致性审计。状态数据不足时，说明哪些维度无法判断，并建议先生成几${unit}内容来积累状态数据。`,
        ),
      ),
    })
  },
}
