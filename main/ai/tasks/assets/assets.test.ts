import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { scanSkillDefinitionsUnderRoot } from '@main/skills/loader'
import { buildPromptInput } from '@main/skills/prompt-input'
import { resourcePath } from '@main/support/installation'
import type { AiTaskContext } from '@shared/ai/types'
import { SCENE_GRAPH_AUTO_SKILL_ID } from '@shared/scenes/auto-description'
import { selectSkills } from '@shared/skills/selection'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'
import { assetHandlers } from './handlers'

const SCENE = 'scene-visual-description'
const EVIDENCE = [{ chapterTitle: '一', snippet: '她穿粗布衫' }]

// The task, its context, what the prompt holds, and what it must not.
test.each<[string, AiTaskContext, string[], string[]]>([
  ['character-enhance', { currentForm: { tags: [] } }, ['从零创造', '80-160字', '角色名称：（待生成）'], []],
  ['character-enhance', { currentForm: { tags: ['冷'] } }, ['保留作者的原意', '不与任何已有角色重名'], ['从零创造']],
  [
    'character-enhance',
    { currentForm: { name: '林晚' }, characterSourceEvidence: EVIDENCE },
    ['【一】她穿粗布衫', '保持“林晚”不变'],
    ['80-160字'],
  ],
  [
    'character-appearance',
    { characterName: '林晚', projectGenre: '武侠', characterVisualStyleContext: '皮肤：瓷白' },
    ['服装结构：', '前现代服装约束', '写法示例', '皮肤：瓷白'],
    [],
  ],
  ['character-appearance', { characterName: '众弟子', assetKind: 'crowd' }, [], ['写法示例']],
  [
    'character-appearance',
    { characterName: '灵狐', characterTags: ['灵兽'], characterVisualStyleContext: '皮肤：瓷白' },
    [],
    ['皮肤：瓷白'],
  ],
  [
    SCENE,
    {
      sceneAssetState: { isBaseState: false, stateLabel: '雨夜' },
      sceneBaseVisualDescription: '入口朝南',
      sceneArtDirection: { presetId: 'wuxia' },
      sceneVisualStyleContext: '冷光',
      userSceneVisualRequirement: '要有天井',
      sceneFacts: { interiorExterior: 'interior', foreground: '水帘', keyFixtures: ['乌木柜台'] },
    },
    ['这是变化状态', '雨夜', '入口朝南', '武侠江湖', '冷光', '要有天井', '前景：水帘', '乌木柜台', '内景'],
    ['四宫格'],
  ],
])('%s asks by its context: %j', (task, context, held, absent) => {
  const handler = getTaskHandler(task)
  const { system, user } = handler.buildPrompt(
    buildPromptInput({ task: handler.name, context }, [], undefined, handler),
  )
  expect(held.filter((text) => !(system + user).includes(text))).toEqual([])
  expect(absent.filter((text) => (system + user).includes(text))).toEqual([])
})

test('in auto mode a description that misses the format is repaired once, else refused', async () => {
  const { model, cloud } = await startModelClient()
  const skills = { ...startTestAi([], []).skills, buildPromptInput }
  async function run(sceneGraphAutoMode: boolean, ...replies: object[]) {
    const before = cloud.requests.length
    cloud.queueReply('*', ...replies.map((json) => ({ json })))
    const request = aTaskRequest(SCENE, { settings: {}, context: { sceneName: '客栈', sceneGraphAutoMode } })
    const answer = await startTestAi(assetHandlers, [], { model, skills }).channels.invoke('generateAi', request)
    return { answer, prompts: cloud.requests.slice(before).flatMap(({ prompt }) => prompt || []) }
  }
  const thin = { visualDescription: '一间客栈' }

  const sample = await run(true)
  expect(sample).toMatchObject({ answer: { success: true }, prompts: [expect.any(String)] })
  const whole = sample.answer.success ? sample.answer.result : {}
  expect(await run(true, thin, whole)).toMatchObject({
    answer: { result: whole },
    prompts: [expect.any(String), expect.stringContaining('未满足四宫格规格')],
  })
  expect((await run(true, thin, thin)).answer).toMatchObject({ success: false })
  expect(await run(false, { 视觉描述: thin.visualDescription })).toMatchObject({
    answer: { result: thin },
    prompts: [expect.any(String)],
  })
})

test('the skill of auto mode is mounted only when it is forced', async () => {
  const catalogue = await scanSkillDefinitionsUnderRoot(resourcePath('skills'), 'builtin')
  const mounted = (context: AiTaskContext) =>
    selectSkills(catalogue, { task: SCENE, context }, 1).map(({ skill }) => skill.id)
  expect(mounted({})).toEqual([])
  expect(mounted({ forcedSkillIds: [SCENE_GRAPH_AUTO_SKILL_ID] })).toEqual([SCENE_GRAPH_AUTO_SKILL_ID])
})
