// Every served skill, mounted by the host as it is, leads the local cloud to a finished document.
import { WRITING_LINES } from '@local-cloud/routes/models'
import { startModelClient } from '@main/ai/model/testing'
import { storyboardHandlers } from '@main/ai/tasks/storyboard/handlers'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { createSkillToolGroup } from '@main/assistant/tools/skill-tools'
import { cloudSkillOperations } from '@main/skills/cloud/operations'
import { createCloudSkillService } from '@main/skills/cloud/service'
import { createSkillRegistry } from '@main/skills/registry'
import { createSkills } from '@main/skills/skills'
import { resourcePath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { SCRIPT_SPLIT_TASKS } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { parseStoryboardSemanticCheck } from '@shared/storyboard/semantic-check'
import { STAGED_PROFILES } from '@shared/storyboard/split-profiles'
import { aPayload } from '@shared/testing/builders'
import { asRecord, asText } from '@shared/values'
import { expect, test } from 'vitest'

type ScriptSplitTask = (typeof SCRIPT_SPLIT_TASKS)[number]

/**
 * The one script given to every run. The last test looks for its first action line in the result,
 * and the review is parsed against this text, so a change here can break both.
 */
const EPISODE = '1-1 夜 外 渡口\n△ 林晚踏上跳板。\n周屿（没抬头）：还过江？\n林晚：过。\n△ 对岸亮起一盏灯。'

/**
 * Sets up a cloud, a seeded workspace and the storyboard handlers, and hands back only `run`. Each
 * test calls it for itself, while the runs within one test share the same cloud and its request
 * log.
 */
async function start() {
  const { cloud, client, model } = await startModelClient()
  const workspace = await openSeededWorkspace(aPayload())
  // Serves both as the user data folder and as the folder for the project's own skills.
  const userDataDir = temporaryDirectory()
  const worker = cloudSkillOperations
  const cloudSkills = createCloudSkillService({ cloud: client, userDataDir, appVersion: '1.0.0', worker })
  const builtinDir = resourcePath('skills')
  const registry = createSkillRegistry({ ...cloudSkills, builtinDir, projectSkillsDir: userDataDir })
  const skills = createSkills(registry, workspace.store.ensureWorkspaceDb, cloudSkills.syncCloudSkills)
  // Built on the same registry as `skills`, so a skill loaded through a tool is the one the task
  // was told to use.
  const toolGroups = [createSkillToolGroup(registry)]
  const ai = startTestAi(storyboardHandlers, [], { model, skills, toolGroups })

  async function run(skillId: string, context: AiTaskContext, task: ScriptSplitTask = 'short-drama-script-split') {
    // The cloud logs requests across all runs of a test. Remembering the count lets the slice
    // below hold only those of this run.
    const before = cloud.requests.length
    // The caller's context is spread last and can override the defaults. The policy requires
    // exactly the named skill, so a run cannot finish with another one.
    const request = aTaskRequest(task, {
      settings: { model: WRITING_LINES.chat, modelSelectionMode: 'manual' },
      context: { projectKind: 'short-drama', chapterContentSnapshot: EPISODE, ...context },
      skillExecutionPolicy: { mode: 'required', requiredSkillIds: [skillId] },
    })
    const runs = ai.runs.length
    await ai.startStream(request, 'startAiAgentStream')
    // The run is polled for instead of being expected at once when `startStream` returns. The
    // count of earlier runs is the baseline, so a second call in the same test waits for its own
    // run.
    await expect.poll(() => ai.runs.length).toBe(runs + 1)
    const end = asRecord(await ai.streamEnd())
    // Checked before the content, so a failed run shows its own error and not merely a missing
    // text.
    expect(end.error).toBeUndefined()
    // Requests without a task type are left out, so the prompt counts below cover only calls made
    // for a task.
    const prompts = cloud.requests.slice(before).filter(({ taskType }) => taskType)
    return { content: asText(asRecord(end.result).content), prompts: prompts.map(({ prompt }) => prompt) }
  }
  return run
}

test('each skill is answered in its own form', async () => {
  const run = await start()
  const storyboard = await run('director-storyboard-short-drama', { scriptSplitStoryboardDuration: '30' })
  // The markers are counted at the start of a line, so a mention of the heading inside a sentence
  // would not add to the five.
  expect(storyboard.content.match(/^## 视频编号/gm)).toHaveLength(5)
  expect(storyboard.prompts.at(-1)).toContain('# 输出版式')
  // Reviews the storyboard made just above, so the first run must come before this one.
  const review = await run('director-storyboard-short-drama', {
    scriptSplitStoryboardDuration: '30',
    scriptSplitMode: 'skill-native',
    scriptSplitPhase: 'storyboard-soft-review',
    scriptSplitSoftCheckPhase: 'review',
    scriptSplitSoftCheckOutput: storyboard.content,
  })
  // The parser gets the same script and storyboard that the review was given, because it judges
  // the answer against both.
  const { status, issues } = parseStoryboardSemanticCheck(review.content, EPISODE, storyboard.content)
  expect([status, issues.length]).toEqual(['completed', 1])

  // Each marker is the fourth unit in that skill's own numbering, so a document that stops after
  // three units fails.
  for (const [skillId, kind, unit] of [
    ['fine-storyboard-v1', 'fine', '## B04'],
    ['industrial-shotlist-seedance-v1', 'shotlist', '## SL04'],
    ['fenwei-fenjing', 'fenwei', '## 片段 004'],
  ] as const) {
    const { profile, first } = STAGED_PROFILES[kind]
    // Starts at the profile's first stage. The context names the stage outright, in contrast to
    // the next test, which leaves it out.
    const { content } = await run(skillId, { scriptSplitExecutionProfile: profile, scriptSplitPhase: first })
    expect(content).toContain(unit)
  }
})

test('without stages the skill is loaded first', async () => {
  const run = await start()
  const { content, prompts } = await run('fine-storyboard-v1', {})
  // Two calls are expected: one in which the skill is loaded, and a second whose prompt carries
  // the skill's own text, as the next line checks.
  expect(prompts).toHaveLength(2)
  expect(prompts[1]).toContain('一个 B 单元就是一次视频生成')
  expect(content).toContain('## B04')

  // Passes another task kind in place of the default split. It checks both ends: the skill's text
  // reaches the last prompt, and the action line from the episode survives into the script.
  const script = await run('director-script-short-drama', {}, 'short-drama-director-script')
  expect(script.prompts.at(-1)).toContain('你交的稿子明天就要开拍')
  expect(script.content).toContain('△ 林晚踏上跳板。')
})
