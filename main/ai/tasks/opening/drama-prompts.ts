// The prompts that open a short drama: at once, stage by stage, and from confirmed stages.
import type { PromptInput } from '@shared/ai/handler'
import {
  block,
  blocks,
  field,
  isOverseasMode,
  lines,
  numbered,
  optionalField,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import type { AiTaskContext, TaskPrompt } from '@shared/ai/types'
import { OPENING_FLOWS, stageLabel } from '@shared/opening/flows'
import { resolveGenreQualityProfile } from '@shared/short-drama/genre-recognition'
import type { UnknownRecord } from '@shared/values'
import { writingRules } from '../prompt/references'
import { workflowDocumentBlocks } from '../prompt/story'
import {
  CHARACTER_RULE,
  CHARACTER_TEMPLATE,
  constraintsBlock,
  JSON_REPLY,
  jsonBlock,
  LOCKED_STAGES_RULE,
  materialBlock,
  missingSkillNotice,
  qualityGate,
  RESULT_FORM,
  RESULT_FORM_BLOCK,
  referenceBlocks,
  referenceRule,
  STAGE_FIELD_RULES,
  STORY_LISTS,
  stageForm,
  stageFormBlock,
  stageHistoryBlocks,
} from './prompt-blocks'

const EDITOR = '你是做过多部上线作品的微短剧总编剧，清楚观众在哪一秒划走、为哪一集付费，也清楚剧组拍得起什么。'

const CRAFT = [
  '按短剧而不是小说来想：每个设定都要能变成镜头前的动作、物件和台词；主场景少而可以反复使用，人数和场面不超出制作约束。',
  '阻力必须可信：对手要有具体的利害、动手的资格和逐级加码的理由，不能只因为坏；主角靠自己的判断和行动破局，不靠巧合和天降的救兵。',
]

const EPISODE_RULE =
  '每集只演一个主事件，容量与单集时长相称。conflict 用一句话写本集谁要什么、被谁拦住；summary 依次写开场冲突、主事件与因果、情绪回报、信息或关系的变化、集尾停在哪个动作或哪句话上。第 1 集开场就是冲突，相邻两集不用同一种钩子。只有必须原样演出的台词才加引号，引号里的话会被锁定进剧本。'

const RESULT_SHAPE =
  'outlineVolumes 通常只建 1 个分集组“微短剧分集”，wordTarget 写总集数，如“60集”；outlineItems 是分集集纲，标题形如“第1集：集名”，从第 1 集起连续编号，集名互不相同；chapters 是与集纲一一对齐的空分集草稿，不写剧本正文；两者的 wordTarget 一律写 "1000"。'

const DOCUMENTS_RULE =
  '流程文件的分工：task_plan 是创作方案（卖点、受众、开场引擎、核心阻力、情绪回报颗粒、集数策略）；novel_setting 是故事背景、核心规则和按集数区间划分的全剧阶段大纲；character_relationships 是角色与阻力档案；pending_hooks 是钩子与付费卡点；resource_ledger 是主场景、关键道具和剧本格式规则（场景头“N-1 日/夜 内/外 地点”，动作行以“△”开头，台词写成“角色名（状态）：台词”）。'

const REFERENCE_USAGE = { mainStyleRules: [], beatFunctions: [], hardConstraints: [] }

/** The project is put together from these members without another request, so each stage is shown its own. */
const STAGE_PATCHES: Record<string, UnknownRecord> = {
  'drama-start': { logline: '', audiencePromise: '', openingEngine: '', coreObstacle: '', rewardUnits: [''] },
  'drama-plan': {
    storyPackage: '',
    wholeSeriesStageOutline: [''],
    openingPacingMap: [''],
    coreRules: [''],
    coreHighlights: [''],
    episodeCountStrategy: '',
  },
  'drama-characters': {
    characters: [CHARACTER_TEMPLATE],
    organizations: [{ name: '', type: '', description: '', motto: '' }],
    characterRelationships: [{ fromName: '', toName: '', type: '', description: '', intensity: 70 }],
  },
  'drama-outline': { episodeOutlines: [{ title: '', conflict: '', summary: '' }] },
  'drama-review': { risks: [''], pendingHooks: [''], writingRules: [''] },
}

function projectLines(context: AiTaskContext): string {
  const mode = isOverseasMode(context.dramaMode)
    ? '海外短剧（人名、身份、社会规则和冲突的由来要让海外观众一看就懂；资料仍用简体中文写）'
    : '国内短剧'
  return lines(
    field('项目标题', context.projectTitle),
    field('短剧题材', context.projectGenre),
    optionalField('故事简介', context.projectPremise),
    optionalField('目标受众', context.dramaAudience),
    optionalField('基调', context.dramaTone),
    optionalField('结局', context.dramaEnding),
    optionalField('总集数', context.dramaEpisodeCount),
    optionalField('单集时长', context.dramaEpisodeDuration),
    optionalField('目标平台', context.dramaPlatform ?? context.projectPlatform),
    optionalField('制作约束', context.dramaProductionScale),
    context.dramaMode !== undefined && field('模式', mode),
  )
}

/** The episodes are audited by this standard later, so the opening is planned with it in view. */
function genreBlock({ projectGenre, projectPremise, workflowDocuments }: AiTaskContext): string {
  const profile = resolveGenreQualityProfile({ projectGenre, projectPremise, workflowDocuments })
  return lines(
    `题材参考（${profile.label}；挑合用的，与作者的设想冲突时听作者的）：`,
    field('观众承诺', profile.audiencePromise),
    field('开场引擎', profile.openingEngines.join(' / ')),
    field('核心阻力', profile.coreObstacleTypes.join(' / ')),
    field('情绪回报颗粒', profile.rewardUnits.join(' / ')),
    field('必须避开', profile.hardFailSignals.join(' / ')),
  )
}

function groundwork(input: PromptInput): string {
  const { context, skillsBlock } = input
  return blocks(
    genreBlock(context),
    referenceBlocks(input, referenceRule('集尾钩子')),
    constraintsBlock(context),
    block('强制挂载的开书 skill', skillsBlock, missingSkillNotice(OPENING_FLOWS['short-drama'].skillId, '微短剧')),
  )
}

export function buildDramaOpeningPrompt(input: PromptInput): TaskPrompt {
  const { context } = input
  const requirements = numbered(
    '先根据题材、平台、受众、集数、单集时长和制作约束，选定首集开场引擎、核心阻力、情绪回报颗粒和集数策略，再依次写创作方案、角色与阻力档案、前期分集集纲。',
    ...CRAFT,
    '集纲写前 10 集（全剧不足 10 集时写完全剧），写到第一个付费卡点；其余各集只在阶段大纲里定方向，并在 progress 里写明集纲写到了哪一集。项目已有集纲时沿用原来的集名，只补空缺或往后续写。',
    RESULT_SHAPE,
    EPISODE_RULE,
    DOCUMENTS_RULE,
  )
  return withPreamble(input, {
    system: `${EDITOR}现在执行微短剧的全流程开书：优先遵循所挂载的短剧 skill，把作者的设想扩展成应用可以直接保存、编剧拿到就能写第一集的结构化资料。${JSON_REPLY}`,
    user: blocks(
      lines(
        projectLines(context),
        field('补充要求', context.userPrompt, '无'),
        writingRules(context, '项目约束和已有资料'),
      ),
      groundwork(input),
      workflowDocumentBlocks('当前项目流程文件', context),
      materialBlock(context, STORY_LISTS),
      block('执行要求', requirements),
      RESULT_FORM_BLOCK,
      qualityGate('项目已有的资料要续建、合并，沿用原名，不得再造一个同名的实体。'),
    ),
    form: RESULT_FORM,
  })
}

export function buildDramaStagePrompt(input: PromptInput): TaskPrompt {
  const { context } = input
  const stageId = textOf(context.stageId)
  const rules = numbered(
    '遵循 short-drama-main 的协同开书流程，只产出当前阶段可供确认的草案，不要当作后续阶段已经锁定。',
    ...CRAFT,
    stageId === 'drama-characters' &&
      `draftMarkdown 里每个角色单独成节，以“## 角色：姓名”这样的标题开头；characters 与这些小节逐个对应，其中的 ${CHARACTER_RULE}`,
    stageId === 'drama-outline' && EPISODE_RULE,
    stageId === 'drama-outline' &&
      'draftMarkdown 先写“参考落实”，再逐集写集纲，每集以“## 第1集：集名”这样的标题开头；episodeOutlines 与草案逐集对应。',
    LOCKED_STAGES_RULE,
    'structuredPatch 会原样写入项目，之后不再经过整理：只用下面给出的键，每个值都写成脱离草案也读得懂的完整中文；不要重复其他阶段的角色、关系或集纲；关系里的人名与角色的 name 逐字一致。',
  )
  const form = stageForm(stageId, { ...STAGE_PATCHES[stageId], referenceUsage: REFERENCE_USAGE })
  return withPreamble(input, {
    system: `${EDITOR}现在和作者协同开书，一次只完成一个阶段：优先遵循所挂载的短剧 skill，拿出具体的方案，把决定权留给作者。${JSON_REPLY}`,
    user: blocks(
      lines(
        projectLines(context),
        field('当前阶段 ID', stageId),
        field('当前阶段目标', stageLabel('short-drama', stageId)),
        field('用户本轮反馈', context.userFeedback, '无'),
      ),
      groundwork(input),
      stageHistoryBlocks(context),
      block('执行规则', rules),
      stageFormBlock(form),
      STAGE_FIELD_RULES,
    ),
    form,
  })
}

export function buildDramaFinalizePrompt(input: PromptInput): TaskPrompt {
  const { context } = input
  const requirements = numbered(
    '把已锁定的阶段转换成可以入库的结构，不得推翻用户确认过的内容。',
    context.allowManualEpisodeOutlineImport === true
      ? '已锁定的阶段里有分集集纲就逐集转写；没有时 outlineItems 和 chapters 留成空数组，不要代写，并在 progress 里注明集纲待导入或后续生成。'
      : '已锁定的阶段里有分集集纲就逐集转写；没有时依据已确认的方案写出前 10 集，outlineItems 和 chapters 不得为空。',
    RESULT_SHAPE,
    EPISODE_RULE,
    DOCUMENTS_RULE,
  )
  return withPreamble(input, {
    system: `${EDITOR}现在把作者已经锁定的阶段草案转换成结构化的项目数据，优先遵循所挂载的短剧 skill。这一步是誊清，不是再创作。${JSON_REPLY}`,
    user: blocks(
      projectLines(context),
      groundwork(input),
      jsonBlock('已锁定协同阶段', context.lockedStages ?? []),
      block('执行要求', requirements),
      RESULT_FORM_BLOCK,
      qualityGate('忠实合并已锁定的阶段，用户确认过的每一处修改都不得遗漏。'),
    ),
    form: RESULT_FORM,
  })
}
