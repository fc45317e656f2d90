// The members of reading cards, registries and integration results, in the author's words.
import { APPEARANCE_KIND_LABELS, ASSET_KIND_LABELS, LIFE_STAGE_LABELS } from '@shared/characters/labels'

/** Bookkeeping, and what the viewer shows in a part of its own. */
export const INTERNAL_KEYS = new Set(
  `id type schemaVersion projectId sourceHash sourceRevision chunkId chunkIds chunkHash chapterId chapterOrder start end
  cardId localId mentionIds sourceIds path index metadata evidenceBindings candidateIdentities assetReviewSidecar
  assetReviewWriteEligible assetPayload output analysis reviewNotes rejectedDecisions excludedEntities ambiguityClusters
  identityId assetCode sourceLabel missingChunkIds invalidChunkIds`.split(/\s+/),
)

const table = (pairs: string) =>
  new Map(pairs.split(/\s+/).map((pair) => pair.split(':') as [key: string, label: string]))

export const FIELD_LABELS = table(
  `summary:摘要 complete:完成情况 topic:专题 chapterTitle:章节 chapterNumber:章序 chapterTitles:出现章节 title:标题
  firstSeenTitle:首次出现 characters:人物 appearances:形象与出场 sceneFamilies:场景族 scenes:场景 props:道具 events:事件
  relationships:关系 foreshadowing:伏笔 worldRules:世界规则 style:文风 unresolved:待核问题 name:名称 aliases:别名 type:类型
  form:形态 assetKind:人物类别 role:身份 description:描述 tags:标签 importance:重要程度 assetEligible:入库建议
  exclusionReason:不入库的原因 age:年龄 ageProfile:年龄 ageDescription:年龄描述 lifeStage:年龄段 voice:声线 voiceProfile:声线
  sampleText:台词样本 layer:叙事层 narrativeLayer:叙事层 basis:依据 confidence:置信度 kind:类别 label:名称
  sharedVisualRules:共同视觉特征 familyId:所属场景族 familyName:所属场景族 familyRole:在场景族中的位置 visualDescription:外观
  stateLabel:状态 timeState:时间 spatialArrangement:空间布局 physicalIdentity:辨识特征 holderId:持有者 holderName:持有者
  sceneId:所在场景 sceneName:所在场景 state:状态 currentState:当前状态 storyFunction:剧情作用 function:作用
  characterIds:涉及人物 sceneIds:涉及场景 propIds:涉及道具 cause:起因 result:结果 fromId:一方 toId:另一方 question:问题
  reason:理由 appearanceCount:出场次数 characterName:人物 stableTraits:固定特征 deltaDescription:与基础形象的差别
  generationPrompt:生图提示词 generateAssetImage:需要生图 assetState:场景状态 isBaseState:是基础状态 baseSceneName:基础场景
  spatialBlueprint:空间蓝图 layoutPrompt:布局 spatialRules:空间规则 materialContinuityRules:材质规则 spaces:空间
  mentions:提及 entities:实体 decisions:身份判定 relation:判定 fromMentionId:一方 toMentionId:另一方 tier:人物级别
  entityCoverageComplete:实体已全部核对 documents:拆书文档 sourceType:文档类型 content:正文 keywords:关键词
  styleAnalysis:文风分析 overview:概述 sentenceStyle:句式 dialogueRatio:对白比例 pacingControl:节奏 emotionExpression:情绪表达
  narrativePerspective:叙事视角 styleRules:文风规则 plotOutline:剧情梗概 reusableStylePrompt:可复用的文风提示 avoidRules:应当避免
  total:正文范围 completed:已读完 isComplete:没有遗漏 note:说明
  candidates:主人公候选 stages:阶段 cards:剧情卡 evidenceRefs:依据 sourceChapterStart:起始章 sourceChapterEnd:结束章
  targetEpisodeStart:起始集 targetEpisodeEnd:结束集 startState:起点状态 endState:终点状态 goal:目标 obstacle:阻碍
  personality:性格 emotionalNeed:情感需求 turningPoint:转折 stagePayoff:阶段回报 transitionHook:过渡钩子
  protagonistEvents:主人公经历 stageId:所属阶段 stageIds:所在阶段 synopsis:梗概 storyBeats:情节节拍
  participatingCharacterIds:参与人物 protagonistAction:主人公行动 conflict:冲突 emotionalEffect:情绪效果 dependencies:前置剧情
  dependentCards:后续剧情 mergeCandidates:可合并对象 protagonistRelation:与主人公的关系 protagonistGoal:主人公目标
  protagonistObstacle:主人公阻碍 protagonistChoice:主人公抉择 protagonistResult:主人公所得 protagonistStateChange:主人公变化
  nextHook:下一个钩子 gender:性别 identity:身份 socialStatus:社会地位 background:背景 fearOrWeakness:恐惧或弱点
  relationshipIds:关系 firstAppearanceChapter:首次出场章 lastAppearanceChapter:最后出场章 mergeConfidence:合并把握
  mergeReason:合并理由 dramaticFunction:戏剧功能 protagonistImpact:对主人公的影响 participationSummary:参与概况
  mergePlan:合并方案 mergeRisk:合并风险 fromCharacterId:一方 toCharacterId:另一方 intensity:强度`,
)

const withLabels = (labels: Record<string, string>, more = '') =>
  new Map([...Object.entries(labels), ...(more ? table(more) : [])])

export const VALUE_LABELS = new Map(
  Object.entries({
    layer: table('present:当下 past:回忆 dream:梦境 vision:异象 hypothetical:假设或愿望 claimed:人物声称 unknown:待核'),
    basis: table('explicit:原文明确 inferred:推断 unspecified:原文未明确'),
    importance: table('main:主要 supporting:重要配角 minor:次要 core:核心 recurring:常见'),
    form: table('human:人类 animal:动物 nonhuman:非人 unknown:未确定'),
    assetKind: withLabels(ASSET_KIND_LABELS),
    lifeStage: withLabels(LIFE_STAGE_LABELS),
    kind: withLabels(APPEARANCE_KIND_LABELS, 'character:人物 scene-family:场景族 scene:场景 prop:道具'),
    tier: table('protagonist:主角 major_supporting:重要配角 minor_supporting:次要配角 passerby:路人'),
    relation: table('same:同一个 different:不是同一个 uncertain:无法确定'),
    role: table('male-lead:男主 female-lead:女主 dual-lead:双主角 other:其他'),
    topic: table(
      `characters:角色 scenes:场景 props:道具 reference:参考拆书 adaptation-lead:改编主人公 adaptation-stages:改编阶段
      adaptation-cards:改编剧情卡 adaptation-characters:改编人物`,
    ),
    function: table(
      `opening:开场 trigger:触发 escalation:升级 reversal:反转 reveal:揭示 relationship:关系推进 emotional-reward:情绪回报
      payoff:兑现 transition:过渡`,
    ),
    protagonistRelation: table(
      'direct-action:主动行动 external-pressure:外部压力 relationship-change:关系变化 information-reveal:信息揭示 side-branch:支线',
    ),
  }),
)
