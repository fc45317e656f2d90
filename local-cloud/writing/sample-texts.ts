// The sample answers of tasks whose text has a form of its own.

import { ADAPTATION_SAMPLES } from './sample-adaptation'
import { sampleAssetAnswer } from './sample-assets'
import { CANVAS_SAMPLES } from './sample-canvas'
import { CARD_SAMPLES } from './sample-cards'
import { sampleExtractionAnswer } from './sample-extraction'
import { FUSION_SAMPLES } from './sample-fusion'
import { RANGE_SAMPLES } from './sample-ranges'
import { SCREENPLAY_SAMPLES } from './sample-screenplays'
import { sampleStoryAnswer } from './sample-story'
import { STORYBOARD_SAMPLES } from './sample-storyboards'
import { SAMPLE_ENTRY } from './sample-tool-calls'

function sampleScript(prompt: string): string {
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

const SAMPLE_ACTION = JSON.stringify({
  commandType: 'insert-into-chapter',
  title: '【示例】在文末加一句',
  payload: { content: '【示例】对岸亮起了一盏灯。', mode: 'append' },
})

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

export function sampleTextOfTask(taskType: string, prompt: string): string | undefined {
  if (PROMPT_SAMPLES.has(taskType)) return PROMPT_SAMPLES.get(taskType)?.(prompt)
  if (Object.hasOwn(STORYBOARD_SAMPLES, taskType)) return STORYBOARD_SAMPLES[taskType]?.(prompt)
  if (taskType === 'assistant-action-proposal') return SAMPLE_ACTION
  if (taskType.startsWith('fulltext-')) return sampleExtractionAnswer(taskType, prompt)
  if (taskType === 'spawn_subagent' || taskType === 'submit_unit') return '完成'
  if (taskType === 'global-assistant') return SAMPLE_ADVICE
  if (taskType === 'style-fingerprint-extract') return '【示例】已保存一份示例风格指纹。'
  if (taskType === 'global-assistant-proposal') return SAMPLE_PROPOSAL
  if (taskType === 'short-drama-episode-draft' || taskType === 'short-drama-repair') return sampleScript(prompt)
  return taskType === 'chapter-summarize'
    ? SAMPLE_SUMMARY
    : (sampleStoryAnswer(taskType, prompt) ?? sampleAssetAnswer(taskType, prompt))
}
