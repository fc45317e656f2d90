// Rewrites an episode's screenplay under one director skill. The result replaces the episode's text.

import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { block, blocks, lines, optionalBlock, textOf } from '@shared/ai/prompt-layout'
import { ASK_FOR_MARKED_TEXT } from '@shared/ai/text-marks'
import { asText, trimmedText } from '@shared/values'
import { formatCharacters } from '../prompt/cast'
import { DOCUMENT_REPLY, readScript } from '../text-reply'

const MAX_REQUEST_LENGTH = 4000

const ROLE = lines(
  '你是导演剧本转化宿主。用户选择的云端 Skill 是格式、结构和导演方法的唯一依据，必须严格遵循；不要套用客户端的任何拆分模板。',
  '只输出可以直接替换正式正文的完整剧本文本，从第一场写到最后一场；不要输出分析、JSON、代码围栏或关于客户端的说明。',
)

const PRESERVATION = lines(
  '保留当前剧本的事实、人物关系、主要事件和结局走向。可以按 Skill 的要求重组场次、动作、调度、镜头和对白，但不得新增会改变故事走向的人物、反转或结局。',
  '人物连续性的依据，优先级从高到低：上一集最新正文结尾与结构化状态、当前集原剧本、当前集纲、项目资料。',
  '每个正式角色首次出场时，都要写出拍得到的位置、动作或身体状态，以及精神状态；此后每一次状态变化，都要有观众看得见的触发。',
)

const CONTINUITY = '先确认上一集结束时各人物的位置、身体与精神状态、随身物品和关系变化，再自然承接到本集。'

const section = (heading: string, text: string) => text && `== ${heading} ==\n${text}`

function previousEpisode(ending: string): string {
  return ending
    ? section('上一集最新正文结尾（只读连续性依据）', lines(ending, CONTINUITY))
    : section('上一集', '本集没有可用上一集正文，不需要上一集承接。')
}

function buildPrompt(input: PromptInput<'short-drama-director-script'>) {
  const { context } = input
  return {
    system: blocks(
      input.capabilityPreamble.system,
      ROLE,
      PRESERVATION,
      block('当前 Skill', input.skillsBlock),
      optionalBlock('项目参考资料', input.knowledgeBlock),
    ),
    user: blocks(
      '请使用当前选择的导演 Skill，把当前集原剧本转化为新的导演剧本。',
      lines(
        `项目：${asText(context.projectTitle)}`,
        `当前集：${asText(context.chapterTitle)}`,
        block('当前集纲', textOf(context.chapterOutline)),
      ),
      block('当前集原剧本', textOf(context.chapterContentSnapshot), '【空】'),
      previousEpisode(textOf(context.previousEpisodeEnding)),
      section('角色卡（只读约束）', formatCharacters(context.characters)),
      section('结构化角色与世界状态（只读约束）', textOf(context.storyStateBlock)),
      section('作者对整部作品的写作要求', textOf(context.writingWishes)),
      section(
        '用户本次任务要求（优先满足，不改变 Skill 输出格式）',
        trimmedText(context.userPrompt, MAX_REQUEST_LENGTH),
      ),
      lines(`剧本的起止要标出来：${ASK_FOR_MARKED_TEXT}`, '请只输出转化后的完整导演剧本正文。'),
    ),
  }
}

export const directorScriptHandler: AiTaskHandler<'short-drama-director-script'> = {
  ...DOCUMENT_REPLY,
  name: 'short-drama-director-script',
  normalize(reply, { context }) {
    return { content: readScript(reply, { own: asText(context.chapterContentSnapshot) }) }
  },
  maxSkills: 1,
  defaultCapabilities: ['settings', 'chapters', 'characters', 'relations', 'outline', 'project-skills'],
  buildPrompt,
}
