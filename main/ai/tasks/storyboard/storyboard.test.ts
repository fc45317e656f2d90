import { WRITING_LINES } from '@local-cloud/routes/models'
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { findStoryboardEmotionEntry, STORYBOARD_EMOTION_CATALOG } from '@shared/storyboard/emotions/catalog'
import { asRecord, asText } from '@shared/values'
import { describe, expect, test } from 'vitest'
import { getTaskHandler } from '../registry'
import { storyboardHandlers } from './handlers'
import { buildSoftCheckPrompt } from './split/soft-check'

const EMOTION = 'short-drama-storyboard-emotion'
const SPLIT = 'short-drama-script-split'
const DIRECTOR = 'short-drama-director-script'

const inputOf = (task: AiTaskKind, context: AiTaskContext = {}) =>
  buildPromptInput({ task, context }, [], undefined, getTaskHandler(task))

async function startOffline() {
  const { model, cloud } = await startModelClient()
  const skills = { ...startTestAi([], []).skills, buildPromptInput }
  return { ai: startTestAi(storyboardHandlers, [], { model, skills }), cloud }
}

describe('emotions', () => {
  const handler = getTaskHandler(EMOTION)
  const ITEM = {
    unitId: 'u1',
    primaryEmotionId: 'brisa-deep-050',
    primaryEmotionLabel: '破釜沉舟',
    intensity: 'L3',
    dominantTrack: 'body',
  }
  const LATE = { transitions: [{ atSec: 9, toEmotionId: '', cue: '门响' }] }
  const read = (...analyses: object[]) => handler.normalize(JSON.stringify({ analyses }), inputOf(EMOTION))

  test('the catalogue keeps its ids, names each emotion once, and sorts by the first rule that fits', () => {
    const categories = new Map(STORYBOARD_EMOTION_CATALOG.map(({ label, category }) => [label, category]))
    expect(categories.size).toBe(150)
    expect(['笑里藏刀', '边笑边哭', '心如死灰'].map((label) => categories.get(label))).toEqual([
      '愤怒/对抗',
      '喜悦/亲密',
      '冷漠/疏离',
    ])
    expect(findStoryboardEmotionEntry('brisa-extended-100')).toMatchObject({ label: '释然', category: '复杂/复合' })
    expect(findStoryboardEmotionEntry(ITEM.primaryEmotionId)?.label).toBe(ITEM.primaryEmotionLabel)
  })

  test('a short reply becomes a record that can be stored', () => {
    const result = read({ ...ITEM, ...LATE, secondaryEmotionId: '', status: 'failed' })
    expect(result).toMatchObject({ analyses: [{ status: 'ready', unitHash: 'pending', durationSec: null }] })
    expect(result).not.toHaveProperty('analyses.0.secondaryEmotionId')
    expect(handler.validate(result)).toBe(true)
    expect(handler.validate(read(...Array(501).fill(ITEM)))).toBe(false)
  })

  test.each([
    [{ ...LATE, durationSec: 8 }, '情绪时间轴超出片段时长'],
    [{ secondaryEmotionId: 'brisa-deep-051' }, '情绪 ID 不在资料目录中'],
    [{ confidence: 1.2 }, 'confidence'],
    [{ unitId: undefined }, 'unitId'],
  ])('%j is refused', (fault, message) => {
    expect(() => read(ITEM, { ...ITEM, ...fault })).toThrow(message)
  })

  test.each([WRITING_LINES.chat, WRITING_LINES.deepSeek])('the sample passes at the first try on %s', async (line) => {
    const { ai, cloud } = await startOffline()
    const context = { units: [{ unitId: 'u1', durationSec: 8 }, { unitId: 'u2' }] }
    const settings = { model: line, modelSelectionMode: 'manual' as const }
    expect(await ai.channels.invoke('generateAi', aTaskRequest(EMOTION, { context, settings }))).toMatchObject({
      result: { analyses: context.units },
    })
    expect(cloud.requests.filter(({ taskType }) => taskType)).toHaveLength(1)
  })
})

describe('the director script', () => {
  const promptOf = (context: AiTaskContext) => getTaskHandler(DIRECTOR).buildPrompt(inputOf(DIRECTOR, context))

  test('a first episode without material has no empty blocks', () => {
    const { system, user } = promptOf({ projectTitle: '夜渡', chapterTitle: '第1集', storyStateBlock: ' ' })
    expect(system).toMatch(/\n\n当前 Skill：\n暂无$/)
    expect(user.split('\n\n').slice(1, -1)).toEqual([
      '项目：夜渡\n当前集：第1集\n当前集纲：\n暂无',
      '当前集原剧本：\n【空】',
      '== 上一集 ==\n本集没有可用上一集正文，不需要上一集承接。',
    ])
  })

  test('a later one reads the ending before it, the state and a request of bounded length', () => {
    const context = {
      previousEpisodeEnding: ' 灯亮了。 ',
      storyStateBlock: '林晚：负伤',
      userPrompt: '快'.repeat(5000),
    }
    expect(promptOf(context).user).toMatch(
      /依据） ==\n灯亮了。\n先确认.+约束） ==\n林晚：负伤\n\n.+ ==\n快{4000}\n\n.+\n请只输出/s,
    )
  })

  test('the sample keeps every line of the episode that it will replace', async () => {
    const { ai } = await startOffline()
    const script = ['3-1 夜 外 渡口', '', '林晚（攥紧信）：过江。', '△ 对岸亮起一盏灯。']
    const context = { chapterContentSnapshot: script.join('\n'), previousEpisodeEnding: '船夫：上船。' }
    await ai.startStream(aTaskRequest(DIRECTOR, { context, settings: {} }), 'startAiAgentStream')
    const lines = asText(asRecord(asRecord(await ai.streamEnd()).result).content).split('\n')
    expect(lines.filter((line) => !line.includes('示例'))).toEqual(script)
    expect(lines).toHaveLength(script.length + 2)
  })

  test('the lines get the marks of the studio', () => {
    const result = getTaskHandler(DIRECTOR).normalize('- △ 林晚推门\n【周屿】(冷): 打烊了', inputOf(DIRECTOR))
    expect(result).toEqual({ content: '△ 林晚推门\n周屿（冷）：打烊了' })
  })
})

describe('a script split', () => {
  const context = {
    chapterContentSnapshot: '林晚推门。周叔不敢看她。',
    scriptSplitStoryboardDuration: '30',
    scriptSplitStoryboardSegmentCount: 1,
  }

  test.each(Object.values(WRITING_LINES))('the sample and its review pass on %s', async (line) => {
    const settings = { model: line, modelSelectionMode: 'manual' as const }
    const split = async (more: AiTaskContext) => {
      const { ai } = await startOffline()
      await ai.startStream(aTaskRequest(SPLIT, { context: { ...context, ...more }, settings }), 'startAiAgentStream')
      const end = await ai.streamEnd()
      expect(end).toMatchObject({ type: 'done' })
      return 'result' in end ? end.result?.content : undefined
    }
    const review = {
      scriptSplitMode: 'skill-native',
      scriptSplitPhase: 'storyboard-soft-review',
      scriptSplitSoftCheckPhase: 'review',
      scriptSplitSoftCheckOutput: await split({}),
    }
    expect(JSON.parse(asText(await split(review)))).toHaveProperty('checks')
  })

  test('it knows who bears an old name in the script', () => {
    const scriptSplitEpisodeAssets = [{ kind: 'character', name: '苏荷', formerNames: ['林晚', '林晓'] } as const]
    const { user } = getTaskHandler(SPLIT).buildPrompt(inputOf(SPLIT, { ...context, scriptSplitEpisodeAssets }))
    expect(user).toContain('{"姓名":"苏荷","原文里的旧名":["林晚"]}')
  })

  test('its review knows what the author has asked for, and whom he has renamed since', () => {
    const { user } = buildSoftCheckPrompt(
      {
        ...{ ...context, scriptSplitUserPrompt: ' 结尾改成雨夜 ', scriptSplitSoftCheckOutput: '林晓推门' },
        scriptSplitEpisodeAssets: [{ kind: 'character', name: '林晚', formerNames: ['林晓', '林小姐'] }],
      },
      'review',
    )
    expect(JSON.parse(user)).toMatchObject({ userRequest: '结尾改成雨夜', renamed: '分镜里的“林晓”就是“林晚”' })
  })
})
