// The quick actions that every project has, and what they say instead in a script.
import type { ChapterAssistantTemplate } from '@shared/projects/types'

export const HUMANIZE_TEMPLATE_ID = 'humanize-ai'

type Wording = Record<string, Partial<Pick<ChapterAssistantTemplate, 'label' | 'prompt'>>>

const AS_EDIT = '用 edit_chapter 提交修改，再用一两句话说明改了什么；不能调用工具时，只输出改好的文字。'

const template =
  (group: string, mode: string, requiresSelection = false) =>
  (id: string, label: string, length: string, prompt: string): ChapterAssistantTemplate => ({
    id,
    label,
    prompt,
    group,
    mode,
    length,
    requiresSelection,
  })
const write = template('write', 'continue')
const rewrite = template('rewrite', 'polish', true)
const planning = template('planning', 'suggest')
const reference = template('reference', 'reference')

export const BUILT_IN_TEMPLATES: readonly ChapterAssistantTemplate[] = [
  write(
    'continue-passage',
    '续写下一段',
    'medium',
    `从正文停下的地方续写 300 到 500 字。先接住最后一个动作或最后一句话，不复述前文；这一段要让局面发生一个看得见的变化，停在还能往下写的位置，不要总结。${AS_EDIT}`,
  ),
  write(
    'finish-chapter',
    '按大纲补全本章结尾',
    'long',
    `对照本章大纲，找出还没有写到的事件，续写到本章结束。兑现本章开头许下的期待，不提前写下一章的事；收在一个具体的动作、发现或抉择上。${AS_EDIT}`,
  ),
  write(
    'ending-hooks',
    '给出三个章尾钩子',
    'short',
    '为本章写三个不同类型的结尾钩子：危机逼近、信息反转、两难抉择各一个。每个 60 到 120 字，能直接放进正文，并用一句话说明下一章怎样接住。只用已有的人物和伏笔，不要改动正文。',
  ),
  rewrite(
    'tighten-selection',
    '精简选中段落',
    'short',
    `把选中的文字精简三成左右：删去重复的信息、多余的修饰和替读者下的结论，保留事件、线索和最有力的那个细节。${AS_EDIT}`,
  ),
  rewrite(
    'expand-selection',
    '扩写选中段落',
    'medium',
    `把选中的文字扩写到两倍左右：把一笔带过的关键时刻写成现场，补上动作的先后、对方的反应和一两处感官细节。不加新事件，不改结果。${AS_EDIT}`,
  ),
  rewrite(
    'voice-dialogue',
    '让对话更像这个人',
    'medium',
    `先查看说话人的角色设定，再改写选中的对话：用词、句子长短和避而不谈的事都要合他的身份与此刻的目的，遮住名字也认得出是谁。传达的信息不变。${AS_EDIT}`,
  ),
  rewrite(
    HUMANIZE_TEMPLATE_ID,
    '降低AI感',
    'medium',
    `改写选中的文字，去掉 AI 腔：拆掉“不是……而是……”和三连排比，删去“仿佛”“一丝”“不禁”一类的惯用词与段尾升华，把直说的情绪换成动作和对白，让长短句自然错落。情节、人名、段落和篇幅保持不变。${AS_EDIT}`,
  ),
  planning(
    'analyze-pacing',
    '分析本章节奏',
    'medium',
    '按场景梳理本章的节奏：每一段推进了什么，读者在等什么，期待在哪里兑现。指出最可能让人弃读的两三处，引用原句，各给一个最小的改法。不要改动正文。',
  ),
  {
    ...planning(
      'next-outline',
      '起草下一章大纲',
      'medium',
      '根据本章结尾、本卷目标和未回收的伏笔，起草下一章的大纲：标题、主角的目标、阻力、转折、付出的代价和章尾钩子，共 200 到 300 字。已有下一章大纲时，在它的基础上细化。不要改动正文。',
    ),
    task: 'outline-draft',
  },
  reference(
    'check-continuity',
    '核对伏笔与前文',
    'medium',
    '读取剧情线索、角色设定和必要的前文，核对当前正文：时间、地点、伤势、物品和“谁知道什么”有没有矛盾，哪些伏笔该回应却没有回应。每一条给出两处出处和改法；没有问题就直说。不要改动正文。',
  ),
  reference(
    'compare-reference',
    '对照参考作品找差距',
    'medium',
    '读取拆书知识库里已选的参考作品，从开场、冲突升级、情绪兑现和结尾四处对照当前正文，给出三条最值得借鉴的做法，并说明放在正文哪里。只借结构和手法，不搬句子和情节；没有参考资料就直说。不要改动正文。',
  ),
]

export const SHORT_DRAMA_WORDING: Wording = {
  'continue-passage': {
    label: '续写下一场',
    prompt: `按现有剧本格式续写下一场：场景头、人物行、△ 动作行和台词齐全。进场就有冲突，每句台词都在争取或隐瞒什么，只写拍得到、听得见的东西，出场时局面已经变了。${AS_EDIT}`,
  },
  'finish-chapter': {
    label: '按集纲补全本集',
    prompt: `对照本集集纲，按现有剧本格式续写还没有写到的场次，直到本集结束。先给一次情绪兑现，再卡在答案揭晓之前（大结局除外）；不要写进下一集的事件。${AS_EDIT}`,
  },
  'ending-hooks': {
    label: '给出三个集尾卡点',
    prompt:
      '为本集写三个不同的集尾卡点：身份将露、危机降临、关系反转各一个。每个三到五行剧本，落在一句台词或一个画面上，并说明下一集开头十秒怎样接住。不要改动剧本。',
  },
  'tighten-selection': {
    label: '压缩选中片段',
    prompt: `压缩选中的剧本：删去寒暄、重复交代和拍不出来的描写，一句台词只做一件事。保留冲突、信息点和剧本格式。${AS_EDIT}`,
  },
  'expand-selection': {
    label: '加强这场冲突',
    prompt: `扩写选中的剧本，多加一轮交锋：对手再逼一步，主角的反击要有前文的依据，并给旁观者一个看得见的反应。结果和剧本格式不变。${AS_EDIT}`,
  },
  'voice-dialogue': {
    label: '让台词更像这个人',
    prompt: `先查看角色设定，再改写选中的台词：短、顺口、带着各人的身份和目的，不让人物念出观众已经知道的事。信息和剧本格式不变。${AS_EDIT}`,
  },
  'analyze-pacing': {
    label: '分析本集节奏',
    prompt:
      '逐场分析本集：开头几秒是否抓人，冲突是否逐场升级，爽点有没有铺垫和兑现，卡点是否让人非看下一集不可。指出最可能被划走的两三处，引用原句，各给一个最小的改法。不要改动剧本。',
  },
  'next-outline': {
    label: '起草下一集集纲',
    prompt:
      '根据本集卡点和未回收的线索起草下一集集纲：怎样接住卡点、核心冲突、一次反转、情绪兑现和新的卡点，写成连续的叙述。已有下一集集纲时，在它的基础上细化。不要改动剧本。',
  },
}

export const OVERSEAS_WORDING: Wording = {
  'continue-passage': {
    prompt: `沿用现有剧本的格式和台词语言续写下一场。人物的欲望说得直接，冲突靠当面的选择和行动推进；称谓、场所和规矩要合故事所在地，不用只有中文观众才懂的人情和典故。${AS_EDIT}`,
  },
  'ending-hooks': {
    label: '给出三个付费卡点',
    prompt:
      '沿用现有剧本的格式和台词语言，写三个不同的付费卡点：秘密将被撞破、背叛当面发生、被迫二选一各一个。每个三到五行，不靠文化背景也能一眼看懂，并用中文说明下一集怎样接住。不要改动剧本。',
  },
  'voice-dialogue': {
    label: '让台词更地道',
    prompt: `先查看角色设定，再用剧本现有的台词语言改写选中的台词：像当地同阶层、同年龄的人会说的话，去掉翻译腔和直译的成语，每句短到一行字幕放得下。信息和格式不变。${AS_EDIT}`,
  },
}
