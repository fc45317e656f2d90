import { sampleAnswer } from '@local-cloud/writing/sample'
import { aTaskRequest, type ModelRequest, type ScriptedReply, startTestAi } from '@main/ai/testing'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { OPENING_FLOWS } from '@shared/opening/flows'
import { readStoryOpeningResult } from '@shared/opening/read-opening'
import { describe, expect, it } from 'vitest'
import { normalizeShortDramaOpeningResult } from './drama-result'
import { openingHandlers } from './handlers'

const DOCUMENTS = { workflowDocuments: { task_plan: '计划', novel_setting: '设定' } }

const sample = async ({ user }: ModelRequest) => sampleAnswer({ messages: [{ role: 'user', content: user }] })

async function run(task: AiTaskKind, context: AiTaskContext, ...replies: ScriptedReply[]) {
  const ai = startTestAi(openingHandlers, replies)
  const answer = await ai.channels.invoke('generateAi', aTaskRequest(task, { context }))
  return { answer, prompts: ai.requests.map(({ user }) => user) }
}

describe('a prompt', () => {
  it.each([
    [
      'story-opening',
      { projectPremise: '秤砣轻了' },
      ['目标平台：未指定', '故事简介：秤砣轻了', '"3000"', '按长篇开书'],
    ],
    [
      'story-opening',
      { projectNovelLength: 'short', projectPlatform: '' },
      ['目标平台：\n', '未读取到 story-short-write'],
    ],
    ['story-opening-finalize', { flowType: 'short', lockedStages: [{ id: 'a' }] }, ['阶段：\n[{"id":"a"}]', '"2000"']],
    ['short-drama-opening', { dramaEpisodeCount: '80', characters: [{ name: '林晚' }] }, ['总集数：80', '林晚']],
    ['short-drama-opening-finalize', { allowManualEpisodeOutlineImport: true }, ['不要代写']],
  ] as const)('of %s carries its context, and the local cloud can answer it (%#)', async (task, context, passages) => {
    const { answer, prompts } = await run(task, context, sample)
    for (const passage of passages) expect(prompts[0]).toContain(passage)
    expect(answer).toMatchObject({ success: true, result: { chapters: [{ title: expect.stringContaining('示例') }] } })
  })

  it.each(Object.entries(OPENING_FLOWS))('of a %s stage names its goal', async (flowType, { stageTask, stages }) => {
    for (const { id: stageId, goal } of stages) {
      const { answer, prompts } = await run(stageTask, { flowType, stageId }, sample)
      expect(prompts[0]).toContain(goal)
      expect(prompts[0]).toContain('当前阶段旧草案：\nnull')
      expect(answer.result).toMatchObject({ stageId, draftMarkdown: expect.stringContaining('示例') })
    }
  })
})

describe('a reply', () => {
  it.each([
    ['story-opening', {}, { ...DOCUMENTS, outlineItems: [{}] }, 'chapters 至少需要 1 条'],
    ['story-opening-stage', {}, { stageId: 'long-core' }, 'draftMarkdown 缺失'],
    ['short-drama-opening-stage', {}, { stageId: 'drama-plan' }, 'draftMarkdown 缺失'],
    ['short-drama-opening', {}, DOCUMENTS, '不能跳过生成；chapters 至少需要 1 条分集草稿'],
    ['short-drama-opening-finalize', { allowManualEpisodeOutlineImport: true }, { notes: [] }, 'novel_setting 缺失'],
  ] as const)('to %s is refused for what it lacks', async (task, context, reply, lack) => {
    const { answer } = await run(task, context, JSON.stringify(reply), JSON.stringify(reply))
    expect(answer).toMatchObject({ success: false, meta: { diagnostic: { reason: expect.stringContaining(lack) } } })
  })

  it('may set off the draft of a stage in a fence', async () => {
    const reply = JSON.stringify({ draftMarkdown: '```markdown\n## 主角\n林晚\n```' })
    for (const task of ['story-opening-stage', 'short-drama-opening-stage'] as const)
      expect((await run(task, {}, reply)).answer.result).toMatchObject({ draftMarkdown: '## 主角\n林晚' })
  })

  it('may lack episodes when the author will import them', async () => {
    const context = { allowManualEpisodeOutlineImport: true }
    expect((await run('short-drama-opening-finalize', context, JSON.stringify(DOCUMENTS))).answer.success).toBe(true)
  })

  it.each(['story-opening', 'short-drama-opening'] as const)(
    'to %s may hold just what the project lacks',
    async (task) => {
      const workflowDocuments = ['task_plan', 'novel_setting'].map((key) => ({ key, content: '已经写好' }))
      const held = { workflowDocuments, outlineItems: [{ title: '第1章' }], chapters: [{ title: '第1章' }] }
      const reply = JSON.stringify({ organizations: [{ name: '灯船会', description: '替死人送信。' }] })
      expect((await run(task, held, reply)).answer.success).toBe(true)
      expect((await run(task, held, '{}', '{}')).answer.success).toBe(false)
    },
  )

  it('may call relationships and volumes otherwise', async () => {
    const reply = {
      ...DOCUMENTS,
      relationships: [{ from: '沈砚', to: '林晚', relation: '同船' }],
      outlineItems: [{ title: '第1章：夜渡', volume: '第二卷' }],
    }
    expect((await run('story-opening', {}, JSON.stringify(reply))).answer.result).toMatchObject({
      characterRelationships: [{ fromName: '沈砚', toName: '林晚', type: '同船' }],
      outlineItems: [{ volumeTitle: '第二卷' }],
    })
  })

  it('keeps only relationships and threads that say something', () => {
    const tie = (intensity: unknown, description = '旧怨') => ({ fromName: '甲', toName: '乙', description, intensity })
    const result = readStoryOpeningResult({
      characters: [null],
      characterRelationships: [tie(150), tie(-3), tie(72.5), tie('80'), tie(50, ' '), { ...tie(1, ''), type: '宿敌' }],
      plotThreads: [{ title: '秤砣' }],
    })
    expect(result.characterRelationships.map(({ intensity }) => intensity)).toEqual([100, 0, 73, 60, 1])
    expect(result).toMatchObject({ characters: [], plotThreads: [] })
  })

  it('of a short drama is renumbered, and every reference follows the record it named', () => {
    const read = readStoryOpeningResult({
      outlineVolumes: [{}],
      outlineItems: [
        { title: '第2集：重逢', volumeTitle: '故事开端' },
        { title: '第1集：重逢' },
        {},
        {},
        { title: '第9集' },
      ],
      chapters: ['第1集: 重逢', '第2集：重逢', '剧情节点', '剧情节点'].map((title) => ({ title, outlineTitle: title })),
      plotThreads: [{ description: '旧伤', openedInChapterTitle: '第2集：重逢' }],
    })
    expect(normalizeShortDramaOpeningResult(read)).toMatchObject({
      outlineVolumes: [{ title: '微短剧分集', wordTarget: '60集' }],
      outlineItems: [
        { title: '第1集：重逢', volumeTitle: '微短剧分集', wordTarget: '1000', summary: '待补充分集集纲。' },
        { title: '第2集：重逢', conflict: '待补充本集可感知推进事件。' },
        {},
        {},
        { title: '第9集：剧情节点' },
      ],
      chapters: [
        { title: '第1集：重逢', outlineTitle: '第2集：重逢', summary: '待补充分集集纲' },
        { outlineTitle: '第1集：重逢' },
        { title: '第3集：开篇', outlineTitle: '第3集：剧情节点' },
        { outlineTitle: '第4集：剧情节点' },
      ],
      plotThreads: [{ openedInChapterTitle: '第2集：重逢' }],
    })
  })
})
