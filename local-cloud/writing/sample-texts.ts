// The sample answers of tasks whose text has a form of its own.

import { ADAPTATION_SAMPLES } from './sample-adaptation'
import { sampleAssetAnswer } from './sample-assets'
import { CARD_SAMPLES, NOT_A_MODEL } from './sample-cards'
import { sampleExtractionAnswer } from './sample-extraction'
import { FUSION_SAMPLES } from './sample-fusion'
import { RANGE_SAMPLES } from './sample-ranges'
import { SCREENPLAY_SAMPLES } from './sample-screenplays'
import { STORYBOARD_SAMPLES } from './sample-storyboards'
import { SAMPLE_ENTRY } from './sample-tool-calls'

// Sample answers for a story's material, where a filled-in template would be too thin to try a panel with.

const IDEAS = [
  ['没有署名的信', '林晚发现信封上的火漆是自己三年前丢失的那枚印章盖的。', '信物'],
  ['船夫认得她', '船夫收钱时少要了一半，说另一半三年前已经有人替她付过。', '旧账'],
  ['空宅里的灯', '对岸的灯每晚亮一刻钟，恰好是渡船过江所需的时间。', '悬念'],
  ['多出来的乘客', '船到江心，吃水比两个人该有的深了一寸。', '危机'],
]

function sampleInspirations(prompt: string) {
  // at(-1) picks the latest focus line, and the same type is then put on all the entries.
  const type = [...prompt.matchAll(/^灵感焦点：(.+)$/gm)].at(-1)?.[1]
  return {
    entries: IDEAS.map(([title, idea, tag]) => ({
      type,
      title: `示例：${title}`,
      content: `【示例】${idea}（本地云的示例，不是模型的创作。）`,
      tags: ['示例', tag],
    })),
  }
}

function sampleWorldviewEntry(prompt: string) {
  // The category named in the prompt is returned as the type; 法则 stands in when no such line
  // exists.
  return {
    type: /^- 词条分类：(.+)$/m.exec(prompt)?.[1] ?? '法则',
    title: '示例：夜渡之约',
    content:
      '【示例】入夜后过江的人不付船钱，只须留下一句真话；说了谎的，船会在天亮时回到原来的渡口。船夫因此知道两岸所有的秘密，却终身不得上岸。（本地云的示例，不是模型的创作。）',
  }
}

/** One paragraph under each heading that the prompt asks for. */
function sampleAuditReport(prompt: string): string {
  // Needs another second-level heading after the format section, since the lazy match runs up to
  // it.
  const format = /^## 输出格式$([\s\S]*?)^## /m.exec(prompt)?.[1] ?? ''
  const [summary, ...others] = format.match(/^### .+$/gm) ?? []
  return [
    `${summary}\n\n【示例】整体健康度：**良**。这份报告由本地云给出，没有读过你的作品，只用来试用流程。`,
    ...others.map((heading) => `${heading}\n\n- 示例：连接模型后，这里是依据世界状态得出的结论。`),
  ].join('\n\n')
}

/**
 * The undefined at the end matters: sampleTextOfTask goes on to the asset samples when it gets it.
 */
function sampleStoryAnswer(taskType: string, prompt: string): string | undefined {
  if (taskType === 'inspiration-pack') return JSON.stringify(sampleInspirations(prompt))
  if (taskType === 'worldview-entry' || taskType === 'worldview-enhance')
    return JSON.stringify(sampleWorldviewEntry(prompt))
  return taskType === 'story-deep-audit' ? sampleAuditReport(prompt) : undefined
}

// Sample answers for the canvas's assistants, made from the story or the prompt that they were given.

const SHOTS = [
  { cameraAngle: '大远景，高机位', cameraMovement: '缓慢推近', lighting: '雨夜冷光，对岸一点暖灯', mood: '不安' },
  { cameraAngle: '中景，平视', cameraMovement: '跟随', lighting: '船头提灯的侧光', mood: '戒备' },
  { cameraAngle: '特写，低机位', cameraMovement: '静止', lighting: '灯焰在脸上晃动', mood: '震动' },
]

/**
 * Reads the rest of one line only, and gives an empty string when the label is absent. The label
 * goes into the pattern unescaped, so it must hold no special characters.
 */
const afterLabel = (prompt: string, label: string) => new RegExp(`^${label}：(.*)$`, 'm').exec(prompt)?.[1] ?? ''

/** The story, sentence by sentence, in as many scenes as were asked for. */
function scenes(prompt: string): string {
  // Without a stated count, one scene is made.
  const count = Number(/生成恰好 (\d+) 个/.exec(prompt)?.[1] ?? 1)
  // Each sentence keeps its closing marks. An empty or missing story matches nothing, and the
  // stock sentence takes its place.
  const sentences = afterLabel(prompt, '故事').match(/[^。！？]+[。！？]*/g) ?? ['渡口亮起一盏灯。']
  // A name runs from the @ to a colon of either width or the end of the line.
  const names = [...prompt.matchAll(/^- @([^:：\n]+)/gm)].map(([, name = '']) => name)
  // Sentences and shots wrap around on their own: five scenes from two sentences use sentences 1,
  // 2, 1, 2, 1 and shots 1, 2, 3, 1, 2. So the count is met however short the story is.
  return JSON.stringify({
    styleAnchor: '【示例】写实电影质感，冷青色调',
    characterDNA: Object.fromEntries(names.map((name) => [name, '【示例】青布长衫，右手戴一枚旧银戒'])),
    scenes: Array.from({ length: count }, (_, index) => ({
      ...SHOTS[index % SHOTS.length],
      sceneNumber: index + 1,
      description: `【示例】${sentences[index % sentences.length]}`,
    })),
  })
}

/**
 * Two of these carry the user's text into the answer: optimize repeats the story line, and
 * canvas-prompt repeats what follows the last 原文 label, so an earlier mention of the label does
 * not shift the cut.
 */
const CANVAS_SAMPLES: Record<string, (prompt: string) => string> = {
  'canvas-storyboard-brainstorm': () =>
    `【示例】雨夜，林晚带着一封没有署名的信赶到渡口。船到江心，对岸空了三年的宅子亮起一盏灯。灯下的人抬起手，腕上是她母亲下葬时戴的镯子。${NOT_A_MODEL}`,
  'canvas-storyboard-optimize': (prompt) => `【示例】${afterLabel(prompt, '原始故事')}`,
  'canvas-storyboard-scenes': scenes,
  'canvas-prompt': (prompt) =>
    `${prompt.slice(prompt.lastIndexOf('原文：\n') + '原文：\n'.length)}\n【示例】中景平视，侧逆光勾出轮廓，空气里有薄雾。`,
}

function sampleScript(prompt: string): string {
  // The title line is isolated first, so an episode number elsewhere in the prompt is not taken
  // for this one. 第 3 集 with spaces also gives 3, and the fallback is 1.
  const episode = /第\s*(\d+)\s*集/.exec(/分集标题：.*/.exec(prompt)?.[0] ?? '')?.[1] ?? '1'
  return [
    `第${episode}集：示例剧本`,
    `${episode}-1 夜 外 渡口`,
    '人物：林晚、船夫',
    '字幕：【示例】本地云给出的示例剧本，不是模型的创作，只用来试用流程。',
    '△ 林晚拿出一封没有署名的信，踏上湿滑的跳板。',
    '船夫（横过竹篙）：这么晚过江，是找人，还是躲人？',
    '林晚（攥紧信封）：找一个欠我真相的人。',
    `${episode}-2 夜 外 江心`,
    '人物：林晚、船夫',
    '△ 对岸那座空了三年的宅子里，亮起一盏灯。',
    '船夫（压低声）：上一个带着这封信过江的，没回来。',
    '林晚（盯着灯火）OS：这就是我要的线索。',
  ].join('\n')
}

const SAMPLE_SUMMARY =
  '核心事件：【示例】林晚带着一封匿名信连夜过江。信息增量：对岸的空宅里有人。状态变化：她从躲避转为追查。留存悬念：点灯的人是谁。（本地云的示例，不是模型的创作。）'

const SAMPLE_ADVICE =
  '【示例】这是本地云的示例回复，没有真正阅读你的项目。在“录入”模式下它会附上一条示例提案，可以借此试用审阅和写回。\n\n连接一个能调用工具的模型后，这里就是针对这部作品的回答。'

/** Not the filled-in template, which would propose a deletion. */
const SAMPLE_PROPOSAL = JSON.stringify({ summary: '【示例】新增一条世界观设定。', worldviewCreates: [SAMPLE_ENTRY] })

/**
 * Serialized once at load, as it depends on nothing in the prompt. The append mode goes with the
 * title, which speaks of the end of the text.
 */
const SAMPLE_ACTION = JSON.stringify({
  commandType: 'insert-into-chapter',
  title: '【示例】在文末加一句',
  payload: { content: '【示例】对岸亮起了一盏灯。', mode: 'append' },
})

/**
 * On a shared key the later spread would win, so a new table must not reuse a task type unless it
 * is meant to replace it. The values are functions that are run with the prompt on lookup.
 */
const PROMPT_SAMPLES = new Map(
  Object.entries({
    ...CARD_SAMPLES,
    ...RANGE_SAMPLES,
    ...SCREENPLAY_SAMPLES,
    ...ADAPTATION_SAMPLES,
    ...FUSION_SAMPLES,
    ...CANVAS_SAMPLES,
    'screenplay-create': sampleScript,
  }),
)

/**
 * Tries exact task types first, then the fulltext- prefix, then the fixed texts, and last the
 * story and asset samples. The order counts: an exact entry for a fulltext- type would take
 * precedence over the extraction sample.
 */
export function sampleTextOfTask(taskType: string, prompt: string): string | undefined {
  if (PROMPT_SAMPLES.has(taskType)) return PROMPT_SAMPLES.get(taskType)?.(prompt)
  // hasOwn keeps inherited names such as toString from being taken for a task type; the Map above
  // needs no such check.
  if (Object.hasOwn(STORYBOARD_SAMPLES, taskType)) return STORYBOARD_SAMPLES[taskType]?.(prompt)
  if (taskType === 'assistant-action-proposal') return SAMPLE_ACTION
  if (taskType.startsWith('fulltext-')) return sampleExtractionAnswer(taskType, prompt)
  if (taskType === 'spawn_subagent' || taskType === 'submit_unit') return '完成'
  if (taskType === 'global-assistant') return SAMPLE_ADVICE
  if (taskType === 'style-fingerprint-extract') return '【示例】已保存一份示例风格指纹。'
  if (taskType === 'global-assistant-proposal') return SAMPLE_PROPOSAL
  // Drafts and repairs get the same script as screenplay-create, so a repair does not reflect the
  // text it was given.
  if (taskType === 'short-drama-episode-draft' || taskType === 'short-drama-repair') return sampleScript(prompt)
  return taskType === 'chapter-summarize'
    ? SAMPLE_SUMMARY
    : (sampleStoryAnswer(taskType, prompt) ?? sampleAssetAnswer(taskType, prompt))
}
