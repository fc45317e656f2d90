// The tone of the book, by which every episode is measured later.
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, field, lines, requirements, withPreamble } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import {
  chunkOf,
  jsonText,
  MARKER_NOTE,
  MARKER_TEXT_ONLY,
  NO_SOURCE,
  readingMarkers,
  TONE_TEMPLATE,
} from './marker-text'

const TASK = 'adaptation-tone-profile'

const ROLE =
  '你是改编项目的总编剧，负责给整个编剧组定调。几十集会由不同的人来写，你要留下一份拿来就能对照的基调档案：换了人写，观众仍然觉得是同一部戏。'

const CRAFT_RULE =
  '基调从写法里看，不从题材推。看主角受了委屈是当场还手还是忍到翻盘，看狠话说出口还是咽回去，看一场冲突过后留给人的是痛快、心疼还是发冷。“热血”“虐恋”“节奏快”这类放在哪本书上都对的话，等于没写。'

function passSentence(context: AiTaskContext): string {
  if (context.adaptationChunkPass) {
    return `当前是原文分块 ${chunkOf(context)}，只写本块看得出的基调，不替没有读到的章节下结论。`
  }
  return context.adaptationSynthesis
    ? '当前是多个分块基调的最终聚合：各块一致的是底色，只在一处出现的是变奏。以底色为准，变奏写进节奏或情绪色盘，不要取平均。'
    : '当前是完整原文扫描。'
}

export const toneHandler: AiTaskHandler<typeof TASK> = {
  ...readingMarkers(TASK),
  buildPrompt(input) {
    const { context } = input
    return withPreamble(input, {
      system: lines(ROLE, MARKER_TEXT_ONLY, passSentence(context), CRAFT_RULE),
      user: blocks(
        lines(
          field('作品', context.sourceTitle),
          field('主角确认', jsonText(context.leadSelection ?? {})),
          field('已确认阶段', jsonText(context.stages ?? [])),
          field('章节索引', jsonText(context.chapterManifest ?? [])),
          field('原文分块', context.sourceText, NO_SOURCE),
        ),
        requirements(
          '只返回一个 TONE 条目，15 个字段全部填写。CORE_TONE 用一句话，要具体到能排除别的书。',
          'GENRE_PROMISE 写观众冲着什么点进来，AUDIENCE_PROMISE 写他们每隔几集能再得到一次的情绪。',
          'EMOTIONAL_PALETTE 写 3-8 个情绪词，用“；”隔开，最常出现的在前。',
          'HUMOR_LEVEL、ROMANCE_LEVEL、DARKNESS_LEVEL 只写 0-100 的整数：0 是全书没有，50 是常常出现，100 是几乎场场都在。',
          'MUST_KEEP_RULES 和 AVOID_RULES 各 3-8 条，写成编剧动笔时能照做的动作，例如“主角反击前必须先让对方把话说满”，不写“保持爽感”。',
          'DEVIATION_WARNINGS 2-6 条，写在成稿里一眼能认出的迹象，例如“反派连续两集主动认错”。',
          '原著靠大段心理描写或旁白立住的气质，在 NARRATIVE_VOICE 里说明竖屏短剧改用什么来承担：动作、停顿、物件，还是一句短台词。',
          '证据写具体的事件，不抄原文，不写逐集内容。',
        ),
        MARKER_NOTE,
        TONE_TEMPLATE,
      ),
    })
  },
}
