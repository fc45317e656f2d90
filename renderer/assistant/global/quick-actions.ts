import type { GlobalAssistantMode } from '@shared/assistant/modes'

/** A text that ends in a line break waits for what the author pastes after it. */
export interface QuickAction {
  label: string
  text: string
}

/** Says by itself that what follows is an outline. */
export const IMPORT_OUTLINES = {
  label: '导入分集集纲',
  text: '请导入下面的分集集纲，保留原文（每集另起一行，以集数开头）：\n',
}

type ActionsByMode = Record<GlobalAssistantMode, QuickAction[]>

const SETTINGS = {
  label: '录入设定',
  text: '请把下面的设定拆成世界观、人物和组织条目。保留我的命名和数字，已有的并入原条目，与现有资料冲突的单独列出来：\n',
}
const RULES = { label: '立下写作禁区', text: '请把下面这些今后不能违背的规则立为项目约束，一条只讲一件事：\n' }
const CHARACTER = {
  label: '纠正人设',
  text: '有个人物写偏了。请找出角色卡和大纲里仍沿用旧说法的地方，只改错的部分。正确的设定是：\n',
}
const WORLD = {
  label: '改一条设定',
  text: '我要改一条设定。请先列出它牵动的人物、情节和伏笔，再给出改动最小的方案：\n',
}
const OUT_OF_CHARACTER = {
  label: '检查人物是否走样',
  text: '请对照角色卡，检查主要人物最近的言行：有没有违背动机的选择，有没有知道了他不该知道的事。每个问题给出出处和最小修法。',
}
const THREADS = {
  label: '找出没回收的伏笔',
  text: '请找出埋下后还没有回收的伏笔，按读者等待的时间从长到短排列，并建议各自在哪个节点回收。',
}

const NOVEL: ActionsByMode = {
  ingest: [
    SETTINGS,
    {
      label: '整理粗纲',
      text: '请把下面的粗纲整理成大纲节点，每个节点写清冲突、转折和结果；我没写到的地方标为建议，不要当成定稿：\n',
    },
    RULES,
  ],
  correct: [
    CHARACTER,
    WORLD,
    {
      label: '把大纲拉回主线',
      text: '请对照主角的长期目标检查尚未写到的大纲，指出偏离主线或重复同一种爽点的节点，给出调整建议和连锁影响。',
    },
  ],
  audit: [
    OUT_OF_CHARACTER,
    THREADS,
    {
      label: '核对战力与时间线',
      text: '请核对力量等级、资源得失、人物年龄和事件先后，列出互相矛盾的两处出处和最小修法。',
    },
  ],
}

const SHORT_DRAMA: ActionsByMode = {
  ingest: [IMPORT_OUTLINES, SETTINGS, RULES],
  correct: [
    CHARACTER,
    WORLD,
    {
      label: '加强集尾卡点',
      text: '请找出结尾没有悬住的几集，在不改主线的前提下给出新的卡点，并说明下一集开场怎样接住。',
    },
  ],
  audit: [
    OUT_OF_CHARACTER,
    THREADS,
    {
      label: '检查集间承接',
      text: '请逐集检查：上一集的卡点下一集是否接住，身份和秘密的知情范围是否前后一致，同一种打脸是否连用。',
    },
  ],
}

export const quickActionsOf = (mode: GlobalAssistantMode, isShortDrama: boolean): QuickAction[] =>
  (isShortDrama ? SHORT_DRAMA : NOVEL)[mode]
