/*
 * Builds the request for a better picture or video prompt, and takes the bare new prompt out of
 * the model's reply. Both halves get the original: the request ends with it, and the reading
 * compares the reply with it, so that marks the author wrote are not taken for the model's
 * wrapping.
 */
import { readManuscript } from '@shared/ai/manuscript'

const VIDEO_LINES = [
  '- 动作：按先后写清每个人从什么姿态开始、做了什么、停在哪里；一段时长里只放演得完的动作，原文标了秒数就沿用。',
  '- 镜头：景别、机位和一种主要的运镜，以及画面从哪里起、落在哪里；原文分了镜头就逐个写，不增减镜头。',
]
const IMAGE_LINES = [
  '- 动作：选定一个瞬间，写清姿势、手上的事、视线和表情，不写前因后果。',
  '- 镜头：景别、机位角度、构图，以及前景和背景各有什么。',
]

/** Asks for a better prompt of the same picture or video. */
export function buildPromptAssistantPrompt(prompt: string, kind: string): string {
  // Any other kind, an empty one included, is treated as a picture.
  const isVideo = kind === 'video'
  return [
    `你是短剧和漫剧剧组的提示词师。请把下面的原文改写成可以直接交给${isVideo ? '视频' : '图片'}模型的提示词。`,
    '',
    '原样保留，一个字都不改：',
    '- 以 @ 开头的名字，例如“@林舟”；',
    '- “图片1”“@视频2”“【参考图】”这类参考标记，它们各指一份素材，不能合并、换号或改成描述；',
    '- 引号里的台词，画面上要出现的文字，以及原文写明的数字和画风。',
    '',
    '原文已经说清的照原意写，没有说到的才补足：',
    '- 主体：画面里有谁或有什么，各在什么位置。带 @ 或参考标记的人和物，长相服装以素材为准，不另外描写。',
    ...(isVideo ? VIDEO_LINES : IMAGE_LINES),
    '- 光线：光从哪里来、冷暖和明暗，天气和空气里看得见的东西。',
    '',
    '只写看得见、听得到的内容，心理活动改成表情和动作。不添人物、不改剧情，不堆“杰作”“超清”一类空话。用原文的语言，一般不超过 300 字；原文更长时不得为了缩短而丢掉其中的要求。',
    '只输出改写后的提示词本身，不要标题、引号、解释或多个版本。',
    '',
    `原文：\n${prompt}`,
  ].join('\n')
}

const HERALD =
  '(?:好的|当然|没问题|以下|下面|这是|改写|优化|润色|修改|改进|新|完整|最终|视频|图[片像]|画面|sure|here|improved|optimized|revised|final)'
/**
 * "好的，以下是改写后的提示词：" is cut up to and including the colon. A colon after a verb such as 写着 is no
 * label, because it introduces words inside the scene.
 */
const LABEL = new RegExp(
  `^[\\s#*【]*(?:${HERALD}[^\\n：:]{0,40})?(?:提示词|\\bprompt\\b)[^\\n：:]{0,12}(?:(?<![写说念问道着])[：:][\\s*】]*|\\n\\s*)`,
  'i',
)
/**
 * Takes a single last line, such as "说明：保留了原文台词". A last line with 说明 that mentions neither the
 * prompt nor the rewriting stays.
 */
const NOTE =
  /\n\s*(?:-{3,}\s*)?[（(【]?(?:(?:说明|备注|注)[：:][^\n]*(?:提示词|原文|改写|(?:保留|补充|增加|强化)了)|如(?:需|果[您你](?:需要|愿意|想))[^\n“”"]*(?:告诉我|我(?:还|也)?可以))[^\n]*$/
const FENCED = /```[^\n]*\n([\s\S]*?)\n?```/
/**
 * No quotation mark may stand inside, so a text that merely begins and ends with two separate
 * quotes keeps them.
 */
const WHOLE_QUOTE = /^["“]([^"“”]+)["”]$/

/** The new prompt alone: a video model would take the label above it, or the remark below, for part of the scene. */
export function readImprovedPrompt(reply: string, prompt: string): string {
  const fenced = prompt.includes('```') ? undefined : FENCED.exec(reply)?.[1]
  const text = readManuscript(fenced ?? reply, { own: prompt, isPrompt: true })
  // An original with a label of its own turns off both cuts, the label's and the remark's.
  const bare = LABEL.test(prompt) ? text : text.replace(LABEL, '').replace(NOTE, '').trim()
  return WHOLE_QUOTE.test(prompt.trim()) ? bare : bare.replace(WHOLE_QUOTE, '$1')
}
