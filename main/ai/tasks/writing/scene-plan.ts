import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  blocks,
  field,
  isShortDrama,
  JSON_ONLY,
  lines,
  requirements,
  textOf,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { asList, finiteNumber, isRecord } from '@shared/values'

const MAX_SCENES = 4

const NOVEL = {
  role: '小说章节场景规划助手',
  unit: '章节',
  summary: '章节摘要',
  volume: '分卷目标',
  planned: '场景段落',
  focusRule: '每个 focus 写明这一段的核心动作、冲突或转折。',
}

const DRAMA = {
  role: '微短剧分集场景规划助手',
  unit: '分集',
  summary: '分集集纲',
  volume: '分集组目标',
  planned: '剧本场景/镜头组',
  focusRule: '每个 focus 写明一个场景或镜头组的核心动作、对白冲突、信息差、反转或带进下一集的压力。',
}

function sceneCountFor(target: number): number {
  if (target <= 2500) return 2
  return target <= 4500 ? 3 : MAX_SCENES
}

const FORM = { scenes: [{ focus: '' }] }

export const chapterScenePlanHandler: AiTaskHandler<'chapter-scene-plan'> = {
  name: 'chapter-scene-plan',
  outputType: 'json',
  defaultCapabilities: ['chapters', 'outline'],
  buildPrompt(input) {
    const { context } = input
    const { role, unit, summary, volume, planned, focusRule } = isShortDrama(context) ? DRAMA : NOVEL
    const target = finiteNumber(context.targetWordCount) ?? 0
    const count = sceneCountFor(target)
    return askInForm(input, FORM, {
      system: `你是${role}。${JSON_ONLY}对象必须包含 scenes 数组。`,
      user: blocks(
        `请把下面的${unit}规划成 ${count} 个连续的${planned}，每个用一句 20 到 40 字的话写明写作重点。`,
        lines(
          field(`${unit}标题`, context.chapterTitle),
          field(summary, context.chapterSummary),
          field(volume, context.chapterVolumeSummary),
          `目标字数：${target} 字（每段约 ${Math.round(target / count)} 字）`,
        ),
        requirements(
          focusRule,
          '前后两段之间要有明确的递进，前一段的结果引出后一段。',
          `恰好返回 ${count} 条。`,
          isShortDrama(context) && '规划的是剧本场景，要服务于场景头、角色台词和带进下一集的压力，不要规划成小说段落。',
        ),
      ),
    })
  },
  normalize(reply) {
    const focuses = asList(extractJsonObject(reply).scenes).map((scene) =>
      textOf(isRecord(scene) ? scene.focus : scene),
    )
    return {
      scenes: focuses
        .filter(Boolean)
        .slice(0, MAX_SCENES)
        .map((focus) => ({ focus })),
    }
  },
  texts: textsUnder('focus'),
  validate: ({ scenes }) => scenes.length > 0,
  describeValidationErrors: () => ['scenes 缺失'],
}
