// Where an entry of a list only says that it was left out, nothing is told.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { asRecord, parseJson, recordList } from '@shared/values'
import { expect, test } from 'vitest'
import { getTaskHandler } from './registry'

const PLOT = '闻度在闸口查到盐船少了一船盐，押船的老许当众喊冤，闻度扣下船牌，逼出一个新的名字。'
const LEFT_OUT = ['（其余各集同上，略）', '同上', '同第3集', '（由于篇幅限制，此处省略）', '……', '（略）', '待补充']

async function ask(kind: AiTaskKind, context: object, answer: object) {
  const ai = startTestAi([await getTaskHandler(kind)], [JSON.stringify(answer)])
  const { result } = await ai.channels.invoke('generateAi', aTaskRequest(kind, { context }))
  expect(ai.requests).toHaveLength(1)
  return asRecord(result)
}

test('outlines of a fusion', async () => {
  const episodes = [PLOT, ...LEFT_OUT].map((summary, at) => ({
    ...{ episodeNumber: at + 1, title: `第${at + 1}集：盐船`, conflict: '查与藏', summary, endingHook: '灯灭了。' },
    ...{ wordTarget: '1000', dialogueAnchors: [{ speaker: '闻度', text: '……', mode: 'adapted' }] },
  }))
  const context = { episodes: episodes.map(({ episodeNumber }) => ({ episodeNumber })) }
  const result = await ask('short-drama-fusion-outline-batch', context, { episodes, continuityLedger: '账' })
  expect(recordList(result.episodes).map(({ summary }) => summary)).toEqual([PLOT, ...LEFT_OUT.map(() => '')])
  expect(recordList(result.episodes)[0]).toMatchObject({ dialogueAnchors: [{ text: '……' }] })
})

test('the nodes and chapters of an opening', async () => {
  const item = (title: string, summary: string) => ({ title, conflict: '查与藏', summary })
  const result = await ask(
    'story-opening',
    { projectTitle: '潮下盐' },
    {
      workflowDocuments: { task_plan: '先写十章', novel_setting: '盐课按官秤计' },
      characters: [{ name: '闻度', role: '主角', description: '南汊场司秤' }],
      outlineItems: [item('第1章：盐船', PLOT), item('第2章：闸口', '（以下各章同上，略）'), '……（第3-10章略）'],
      chapters: [{ title: '第1章：盐船', summary: PLOT }, '……（其余略）'],
    },
  )
  expect(recordList(result.outlineItems).map(({ title }) => title)).toEqual(['第1章：盐船', '第2章：闸口'])
  expect(recordList(result.chapters)).toHaveLength(1)
  expect(JSON.stringify(result)).not.toContain('略')
})

test('the nodes that were written stay, and are paid for once', async () => {
  const node = (title: string, summary: string) => ({ title, wordTarget: '3000', conflict: '查与藏', summary })
  for (const summary of [...LEFT_OUT, '抱歉，我无法创作这类内容。这违反了内容政策。']) {
    const result = await ask('outline-batch', {}, { entries: [node('退潮', PLOT), node('船骸', summary)] })
    expect(recordList(result.entries).map((entry) => entry.summary)).toEqual([PLOT, ''])
  }
})

test('a storyboard that points to segments it has not written is not finished', async () => {
  const kind = 'short-drama-script-split'
  const [head = '', storyboard = ''] = readFileSync(join(import.meta.dirname, 'answers', `${kind}.txt`), 'utf8').split(
    '\n=====\n',
  )
  const ai = startTestAi([await getTaskHandler(kind)], [`${storyboard.trimEnd()}\n\n（视频编号 03–05 同上，略）`])
  const { context } = asRecord(parseJson(head))
  const { result } = await ai.channels.invoke('generateAi', aTaskRequest(kind, { context: asRecord(context) }))
  expect(result).toMatchObject({ truncated: true })
})

test('a story that speaks of an AI, or begins with an apology, beside one that was refused', async () => {
  const stories = [
    '作为人工智能“天枢”的宿主，林晚不能向任何人讨论系统的存在。',
    '对不起，我不能继续骗你了——林晚终于当众说出真相，顾沉转身离开。',
    '我理解你的想法，但我不能帮你杀人。师父把剑收回鞘里。',
  ]
  for (const description of stories) {
    const card = { name: '小七', role: '管家', description, tags: ['忠诚', '好奇'] }
    expect(await ask('character-card', {}, card)).toMatchObject({ description })
  }
  const refusal = '抱歉，我无法创作这类内容。这违反了内容政策。'
  const outlineItems = [...stories, refusal].map((summary, at) => ({
    title: `第${at + 1}章：灯`,
    conflict: '查与藏',
    summary,
  }))
  const result = await ask(
    'story-opening',
    {},
    {
      workflowDocuments: { task_plan: '先写十章', novel_setting: stories[0] },
      characters: [{ name: '小七', role: '管家', description: stories[1] }],
      outlineItems,
      chapters: outlineItems,
    },
  )
  for (const story of stories) expect(JSON.stringify(result)).toContain(story)
  expect(recordList(result.outlineItems).map(({ summary }) => summary)).not.toContain(refusal)
  expect(result.refusal).toBeDefined()
})
