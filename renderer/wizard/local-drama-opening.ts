// A short drama's opening, put together from its confirmed stages without asking the AI again.
import type { WorkflowDocumentTexts } from '@shared/ai/workflow-document-texts'
import type { OpeningOutlineItem, StoryOpeningResult } from '@shared/opening/types'
import { OPENED_DRAMA_VOLUME_SUMMARY, SHORT_DRAMA_DEFAULT_VOLUME_TITLE } from '@shared/stand-ins/outline'
import {
  cleanEpisodeTitleBody,
  extractShortDramaEpisodeNumber,
  hasOwnName,
  normalizeShortDramaEpisodeTitle,
} from '@shared/text/episode-titles'
import { scalarText, uniqueBy } from '@shared/values'
import {
  type ConfirmedStage,
  collectCast,
  collectEpisodeOutlines,
  completeFromDraft,
  decisionSources,
  extractOutlineItemsFromMarkdown,
  stringifyDecisionBlock,
} from './drama-patches'
import { type DramaSpec, isChosenSpec, type WizardForm } from './form'
import { CAST_STAGE, EPISODE_OUTLINE_STAGE, PLAN_STAGE } from './opening-stages'

type Stages = readonly ConfirmedStage[]

const paragraphs = (...parts: string[]) => parts.filter(Boolean).join('\n\n')
const findStage = (stages: Stages, stageId: string) => stages.find(({ id }) => id === stageId)

function readPlan(stages: Stages) {
  const [patch, decisions] = decisionSources(findStage(stages, PLAN_STAGE)?.structuredPatch)
  const plan = { ...patch, ...decisions }
  return {
    storyPackage: stringifyDecisionBlock(plan.storyPackage),
    stageOutline: stringifyDecisionBlock(plan.wholeSeriesStageOutline),
    pacingMap: stringifyDecisionBlock(plan.openingPacingMap),
    coreRules: stringifyDecisionBlock(plan.coreRules),
    coreHighlights: stringifyDecisionBlock(plan.coreHighlights),
    episodeCountStrategy: scalarText(plan.episodeCountStrategy),
  }
}

const numberOf = ({ title }: OpeningOutlineItem) => extractShortDramaEpisodeNumber(title) ?? 0
const isSameNumber = (one: OpeningOutlineItem, other: OpeningOutlineItem) => numberOf(one) === numberOf(other)

const lettersOf = (title: string) => cleanEpisodeTitleBody(title).replace(/[^\p{L}\p{N}]/gu, '')

/** A heading may say more than the episode's name, and set other marks. */
const isHeadedBy = ({ title: heading }: OpeningOutlineItem, { title }: OpeningOutlineItem) =>
  hasOwnName(title) && lettersOf(heading).startsWith(lettersOf(title))

/** The list tells an episode in the better form, but which episodes there are was confirmed in the draft. */
function readOutline(stages: Stages): OpeningOutlineItem[] {
  const stage = findStage(stages, EPISODE_OUTLINE_STAGE)
  const drafted = extractOutlineItemsFromMarkdown(stage?.draftMarkdown ?? '')
  const listed = collectEpisodeOutlines(stages).flatMap((episode) => {
    const headed = drafted.filter((draft) => isHeadedBy(draft, episode))
    const own =
      headed.find((draft) => isSameNumber(draft, episode)) ??
      headed[0] ??
      drafted.find((draft) => isSameNumber(draft, episode) && !(hasOwnName(draft.title) && hasOwnName(episode.title)))
    const { title } = own && !hasOwnName(episode.title) ? own : episode
    if (own) return { ...episode, title: normalizeShortDramaEpisodeTitle(title, numberOf(own)) }
    return drafted.some((draft) => isSameNumber(draft, episode)) ? [] : episode
  })
  const episodes = completeFromDraft(listed, drafted, stage?.isCut === true, isSameNumber)
  return uniqueBy(episodes, ({ title }) => title).toSorted((a, b) => numberOf(a) - numberOf(b))
}

/** The stages that may have settled more than the project gets. */
export function findIncompleteStages(
  stages: Stages,
  { characters, outlineItems }: StoryOpeningResult,
): ConfirmedStage[] {
  return stages.filter(({ id, isCut, draftMarkdown }) => {
    if (id === EPISODE_OUTLINE_STAGE)
      return outlineItems.length === 0 || (isCut && extractOutlineItemsFromMarkdown(draftMarkdown).length === 0)
    return (isCut && [PLAN_STAGE, CAST_STAGE].includes(id)) || (id === CAST_STAGE && characters.length === 0)
  })
}

function writeDocuments(stages: Stages, form: WizardForm, references: string, outlined: number): WorkflowDocumentTexts {
  const plan = readPlan(stages)
  // What the author has chosen is a constraint of the project. A copy would contradict it once he changes that.
  const unlessChosen = (key: DramaSpec) => (isChosenSpec(form, key) ? [] : form[key])
  const overview = [
    `模式：${form.dramaMode === 'domestic' ? '国内短剧' : '海外短剧'}`,
    ...[unlessChosen('dramaProductionScale')].flat().map((scale) => `制作约束：${scale}`),
  ]
  const stageLines = stages.map(({ title }) => `- ${title}：已确认`).join('\n')
  function stageBlock(stageId: string): string {
    const stage = findStage(stages, stageId)
    return stage ? paragraphs(`## ${stage.title}`, stage.draftMarkdown) : ''
  }
  const creativePlan = paragraphs(stageBlock('drama-start'), stageBlock('drama-plan'))
  // The author goes on changing the episodes in their plan. A copy would tell the former plot.
  const isPlanned = extractOutlineItemsFromMarkdown(stageBlock(EPISODE_OUTLINE_STAGE)).length > 0
  const outline = isPlanned ? '' : stageBlock(EPISODE_OUTLINE_STAGE)
  return {
    task_plan: creativePlan && paragraphs('# 微短剧创作方案', creativePlan),
    findings: paragraphs('# 参考落实', `参考资产：${references}`, stageLines),
    progress: paragraphs(
      '# 开书进度',
      stageLines,
      outlined > 0 ? `- 已写入 ${outlined} 条分集集纲。` : '- 分集集纲待导入或后续生成。',
    ),
    current_status: ['# 项目概况', form.premise, overview.join('；')].join('\n\n'),
    // The whole of the plan stands above. What holds in every group is this.
    novel_setting: paragraphs('# 短剧世界与规则', plan.storyPackage, plan.stageOutline || stageBlock('drama-plan')),
    character_relationships: paragraphs('# 角色与阻力系统', stageBlock('drama-characters')),
    pending_hooks: paragraphs('# 钩子与付费卡点', plan.pacingMap, outline, stageBlock('drama-review')),
    resource_ledger: paragraphs(
      '# 短剧资源账本',
      plan.coreRules,
      plan.coreHighlights,
      `平台/投流：${form.dramaPlatform}`,
      `集数策略：${plan.episodeCountStrategy || `${form.dramaEpisodeCount}集`}`,
    ),
  }
}

export function buildLocalShortDramaOpeningResult(
  stages: Stages,
  form: WizardForm,
  referenceLabel: string,
): StoryOpeningResult {
  const { storyPackage, stageOutline, pacingMap } = readPlan(stages)
  const outlineItems = readOutline(stages)
  const hookThread = {
    title: '开局钩子与付费承接',
    description: pacingMap,
    openedInChapterTitle: outlineItems[0]?.title ?? '',
    tags: ['协同开书', '短剧钩子'],
  }
  return {
    workflowDocuments: writeDocuments(stages, form, referenceLabel, outlineItems.length),
    worldviewEntries: [
      { type: '故事包', title: '故事背景与核心亮点', content: storyPackage },
      { type: '阶段大纲', title: '全剧阶段推进规则', content: stageOutline },
      { type: '开局节奏', title: '开局节奏理解表', content: pacingMap },
    ].filter(({ content }) => content),
    ...collectCast(stages),
    outlineVolumes: [
      {
        title: SHORT_DRAMA_DEFAULT_VOLUME_TITLE,
        wordTarget: `${form.dramaEpisodeCount}集`,
        summary: stageOutline || form.premise.trim() || OPENED_DRAMA_VOLUME_SUMMARY,
      },
    ],
    outlineItems,
    chapters: outlineItems.map(({ title, summary, wordTarget }) => ({
      outlineTitle: title,
      title,
      summary,
      wordTarget,
    })),
    plotThreads: pacingMap ? [hookThread] : [],
  }
}
