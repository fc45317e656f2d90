// What an adaptation has found out, as documents of the reference library: they can be searched, read and shared.
import { mergeReferenceDocuments } from '@renderer/reference-library/deconstruction/library-writes'
import { characterFinder } from '@shared/adaptation/characters'
import { isRetainedPlotCard } from '@shared/adaptation/run'
import { adaptationCardFunctionLabel, adaptationProtagonistRelationLabel } from '@shared/adaptation/run-labels'
import type { AdaptationPlotCard, AdaptationRun, AdaptationStage } from '@shared/adaptation/run-types'
import { toneInstruction } from '@shared/adaptation/tone'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { nowIso } from '@shared/values'

const SUMMARY_LENGTH = 180

const lines = (...entries: [label: string, text: string][]) =>
  entries.filter(([, text]) => text).map(([label, text]) => `- ${label}：${text}`)

const rangeText = ({
  sourceChapterStart,
  sourceChapterEnd,
  targetEpisodeStart,
  targetEpisodeEnd,
}: AdaptationStage | AdaptationPlotCard) =>
  `原书第${sourceChapterStart}～${sourceChapterEnd}章，改编第${targetEpisodeStart}～${targetEpisodeEnd}集`

const stageText = (stage: AdaptationStage): string =>
  [
    `## 阶段 ${stage.index}：${stage.title}`,
    rangeText(stage),
    ...lines(
      ['目标', stage.goal],
      ['阻力', stage.obstacle],
      ['状态变化', [stage.startState, stage.endState].filter(Boolean).join(' → ')],
      ['关键转折', stage.turningPoint],
      ['阶段兑现', stage.stagePayoff],
      ['主角事件', stage.protagonistEvents.join('；')],
    ),
  ].join('\n')

function cardsText(run: AdaptationRun): string {
  const find = characterFinder(run.characters)
  return run.plotCards
    .filter(isRetainedPlotCard)
    .map((card) =>
      [
        `## ${card.title}`,
        rangeText(card),
        ...lines(
          ['剧情功能', adaptationCardFunctionLabel(card.function)],
          ['主角关联', adaptationProtagonistRelationLabel(card.protagonistRelation)],
          ['参与角色', card.participatingCharacterIds.map((id) => find(id)?.name ?? id).join('、')],
          ['备注', card.userNote],
        ),
        ...(card.storyBeats.length > 0 ? card.storyBeats.map((beat, at) => `${at + 1}. ${beat}`) : [card.synopsis]),
      ].join('\n'),
    )
    .join('\n\n')
}

function charactersText({ characters, relationships }: AdaptationRun): string {
  const find = characterFinder(characters)
  const people = characters
    .filter(({ userDecision }) => userDecision !== 'omit')
    .map((character) =>
      [
        `## ${character.name}`,
        ...lines(
          ['身份', [character.identity, character.socialStatus].filter(Boolean).join(' · ')],
          ['性格', character.personality],
          ['目标', character.goal],
          ['人物定位', character.dramaticFunction],
          ['对主角的作用', character.protagonistImpact],
          ['参与', character.participationSummary],
        ),
      ].join('\n'),
    )
  const ties = relationships.map(({ fromCharacterId, toCharacterId, type, description }) => {
    const names = [fromCharacterId, toCharacterId].map((id) => find(id)?.name ?? id)
    return `- ${names.join(' → ')}：${type}${description && `，${description}`}`
  })
  return [...people, ...(ties.length > 0 ? [['## 人物关系', ...ties].join('\n')] : [])].join('\n\n')
}

function adaptationDocuments(run: AdaptationRun): KnowledgeDocument[] {
  const { bookUnderstanding: book, toneProfile } = run
  const tone = [book?.wholeBookSummary, toneProfile && toneInstruction(toneProfile)].filter(Boolean).join('\n\n')
  const parts: [part: string, title: string, content: string][] = [
    ['stages', '主角阶段', run.stages.map(stageText).join('\n\n')],
    ['cards', '剧情卡', cardsText(run)],
    ['characters', '角色与关系', charactersText(run)],
    ['tone', '全书基调', tone],
  ]
  // A book can be adapted once for each lead.
  const lead = run.leadSelection?.name
  const now = nowIso()
  return parts
    .filter(([, , content]) => content)
    .map(([part, title, content]) => ({
      id: `${run.id}-${part}`,
      projectId: '',
      title: `${run.sourceTitle} · 改编${title}${lead ? `（${lead}）` : ''}`,
      sourceType: 'reference-summary',
      sourceLabel: '80集改编拆书',
      content,
      summary: content
        .replace(/[#\s]+/g, ' ')
        .trim()
        .slice(0, SUMMARY_LENGTH),
      keywords: ['80集改编拆书', title],
      metadata: {
        adaptationRunId: run.id,
        referenceWorkId: run.referenceWorkId,
        sourceTitle: run.sourceTitle,
        documentKey: `adaptation::${run.id}::${part}`,
        // Without it, an adapted book would count as taken apart as a whole.
        plotOnly: true,
      },
      createdAt: now,
      updatedAt: now,
    }))
}

export const saveAdaptationDocuments = (run: AdaptationRun): void => mergeReferenceDocuments(adaptationDocuments(run))
