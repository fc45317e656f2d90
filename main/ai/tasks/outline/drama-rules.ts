// What an episode outline needs beyond a novel's: lines that can be locked into the script, and a sense of pace.

import { lines, numbered, optionalBlock } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { scalarTextList } from '@shared/values'
import {
  formatCharacterRelationships,
  formatCharacters,
  formatOrganizationMemberships,
  formatOrganizations,
} from '../prompt/cast'

export const SHORT_DRAMA_OUTLINE_PACING_RULES = numbered(
  '先判断每个情节点的功能，再决定它占多少篇幅：它是有起因、行动和结果的主事件，还是动机揭示、情绪场、铺垫或结尾钩子。',
  '只有完成了的主事件才值得单独成集：主角为一个具体目标采取行动，遇到阻力，最后让信息、关系、资源或处境发生回不去的变化。',
  '动机揭示、情绪场和结尾钩子不单独成集，并入它们所服务的那一集；赶路、商量、回忆和等待，一句话带过。',
  '一集只完成一个主事件。节奏快是每个来回都有新筹码，不是把几件大事压成流水账；装不下的留给下一集。',
  '开场直接落在冲突现场，或接住上一集留下的压力，不重讲前情；上一集的钩子要在本集前段得到回应。',
  '压抑之后要有回报：同一种受辱、误会或追问不要连用两集；连续受压时，每集至少让主角拿到一个看得见的小结果。',
  '结尾钩子从本集的结果里长出来，停在新危机刚刚露面的那一刻；不靠天降新人物硬断，也不提前演完下一集。',
  '付费点放在观众最想看的那次兑现即将发生之前，并且在此之前已经兑现过一次较小的承诺。',
)

const KEY_LINE_RULES = numbered(
  '先确定说话人对听话人的位置：压制、试探、乞求、示弱、拉拢、背刺、保护、误导还是反击。',
  '对照角色档案里的性格关键词、口头禅或语言特征、表演提示和情绪外露程度；没有这些资料时，至少依据角色功能位、当前利益和强弱位置。',
  '每集只保留 1 到 3 句关键台词。',
  '每句关键台词既要推动事件或信息，又要暴露性格、改变关系或刺伤对方。',
  '去掉名字后可以交给另一个角色说的台词，必须重写。',
  '不写客客气气的解释、剧情总结和设定说明，也不要让所有人用同一种狠话腔。',
  '台词写成“角色名（状态）：台词”“角色名（状态）OS：内心”或“角色名（状态）VO：旁白”，状态必须能拍、能演。',
  '关系型阻力说伤人的话，明面上的反派说带刀的话，悬疑阻力说误导的话，甜宠和爱情关系说试探、嘴硬、退让或反向保护的话；不要把所有题材都写成打脸式的威胁。',
)

function castOf({ characters, characterNames }: AiTaskContext): string {
  const names = scalarTextList(characterNames)
  const fallback = names.length > 0 ? `已有角色名：${JSON.stringify(names)}` : '相关角色：暂无完整角色档案'
  return optionalBlock('相关角色', formatCharacters(characters)) || fallback
}

export function buildShortDramaOutlineDialogueContext(context: AiTaskContext): string {
  const { characters, characterRelationships, organizations, organizationMemberships } = context
  return lines(
    '== 分集集纲台词声线硬约束（最高优先级，仅短剧集纲使用） ==',
    '集纲里的关键对白、OS 和 VO 会成为后续单集剧本的锁定素材，所以任何一句都不能是占位台词。',
    '【可用角色依据】',
    castOf(context),
    optionalBlock('角色关系', formatCharacterRelationships(characterRelationships, characters)) ||
      '角色关系：暂无结构化关系；不要编造固定口头禅，语气依据本集的利益和关系动作来定。',
    optionalBlock('相关组织', formatOrganizations(organizations)),
    optionalBlock('成员归属', formatOrganizationMemberships(organizationMemberships, organizations, characters)),
    '【生成关键对白前必须执行】',
    KEY_LINE_RULES,
  )
}
