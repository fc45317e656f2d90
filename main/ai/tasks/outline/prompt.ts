// The frame that all outline prompts share.

import { nearestWithin } from '@shared/ai/context-budget'
import type { PromptInput } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  field,
  JSON_ONLY,
  lines,
  optionalBlock,
  optionalField,
  type PromptPart,
  requirements,
} from '@shared/ai/prompt-layout'
import type { AiTaskContext, TaskPrompt } from '@shared/ai/types'
import { characterAgeProfileLabel } from '@shared/characters/labels'
import { asList, isRecord, recordList } from '@shared/values'
import { formatTags, LATER_CHANGES_RULE } from '../prompt/cast'
import { enabledSkillsBlock, referenceWorksRule, writingStyleForNotes } from '../prompt/references'
import { passagesBlock, STORY_END_RULE } from '../prompt/story'
import { castTieBlocks, constraintsBlock, jsonListField, storyBlocks } from '../story/material'
import { buildShortDramaOutlineDialogueContext, SHORT_DRAMA_OUTLINE_PACING_RULES } from './drama-rules'
import { outlineWordingOf } from './wording'

export interface OutlineRequest {
  role: string
  /** Names the keys of the reply. */
  keys: string
  task: string
  /** Between the project's lines and those of the characters. */
  facts: string[]
  /** Several nodes may also borrow the structure between them. */
  spansNodes?: boolean
  rules: PromptPart[]
  template: object
}

/** The nearest to the work stand first. A long book has hundreds. */
const MAX_CAST_LENGTH = 20_000
const KEY_DIALOGUE_RULE =
  '短剧集纲里的每句关键对白、OS 或 VO，都要听得出说话人的性格、当下的关系动作和场上谁强谁弱，不能只是在解释剧情。'

function referenceWorksBlock(context: AiTaskContext, spansNodes = false): string {
  if (asList(context.selectedReferenceWorks).length === 0) return ''
  const functions = [
    '桥段功能、冲突组织、反转铺垫、爽点释放',
    ...(spansNodes ? ['支线结构、信息差'] : []),
    outlineWordingOf(context).isDrama ? '付费点和结尾承接压力' : '章末钩子',
  ].join('、')
  return lines(
    jsonListField('参考资产输入', context.selectedReferenceWorks),
    referenceWorksRule(
      context,
      `参考资产协议：第 1 本（referenceRole 为 main-style）只用于主文风；第 2 本起（referenceRole 为 beat-pool）只用于${functions}，并且必须转译成本项目自己的人物、设定和事件，禁止照搬原作的人名、设定名、台词和具体事件。`,
    ),
  )
}

const volumesAround = ({ previousVolume, nextVolume }: AiTaskContext, volume: string): string =>
  lines(
    isRecord(previousVolume) && field(`上一${volume}的结尾`, JSON.stringify(previousVolume)),
    isRecord(nextVolume) &&
      field(`下一${volume}的开头（已经排定：要能接到那里，那里的事一件也不提前）`, JSON.stringify(nextVolume)),
  )

/** How they speak matters only to an episode's key lines, whose rules tell it. */
const charactersToRefer = ({ characters }: AiTaskContext) =>
  recordList(characters).map((character) => ({
    name: character.name,
    role: character.role,
    description: character.description,
    tags: formatTags(character.tags) || undefined,
    age: characterAgeProfileLabel(character) || undefined,
  }))

export function buildOutlinePrompt(input: PromptInput, request: OutlineRequest): TaskPrompt {
  const { context } = input
  const { isDrama, volume, languageRule } = outlineWordingOf(context)
  return askInForm(input, request.template, {
    system: `你是${request.role}。${JSON_ONLY}${request.keys}。${languageRule}`,
    user: blocks(
      request.task,
      storyBlocks(context),
      constraintsBlock(context),
      lines(
        field('项目标题', context.projectTitle),
        field('项目题材', context.projectGenre),
        optionalField('作品形式', context.workForm),
        volumesAround(context, volume),
        ...request.facts,
        jsonListField('角色参考', nearestWithin(charactersToRefer(context), 0, MAX_CAST_LENGTH)),
      ),
      isDrama ? buildShortDramaOutlineDialogueContext(context) : castTieBlocks(context),
      referenceWorksBlock(context, request.spansNodes),
      passagesBlock(context),
      optionalBlock('实际注入的知识来源', input.knowledgeBlock),
      enabledSkillsBlock(input),
      field('补充要求', context.userPrompt),
      isDrama && block('短剧集纲节奏理解规则', SHORT_DRAMA_OUTLINE_PACING_RULES),
      requirements(...request.rules, isDrama && KEY_DIALOGUE_RULE, writingStyleForNotes(context)),
      lines(LATER_CHANGES_RULE, STORY_END_RULE),
    ),
  })
}
