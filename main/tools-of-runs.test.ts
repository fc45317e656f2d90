import {
  AI_TASK_KINDS,
  type AiTaskKind,
  CONVERSATION_TASKS,
  DRAFT_TASKS,
  ONE_SHOT_AGENT_TASKS,
  SCRIPT_SPLIT_TASKS,
} from '@shared/ai/task-kinds'
import { aPayload } from '@shared/testing/builders'
import { isOneOf } from '@shared/values'
import { expect, it } from 'vitest'
import { z } from 'zod'
import type { StreamFunction } from './ai/model/tool-agent/types'
import { aTextHandler } from './ai/runner/test-handlers'
import { aTaskRequest, startTestAi } from './ai/testing'
import { startChapterAssistant } from './assistant/chapter/start'
import { knowledgeToolGroup } from './assistant/tools/knowledge-tools'
import { settingProposalToolGroup } from './assistant/tools/proposal-tools'
import { createSkillToolGroup } from './assistant/tools/skill-tools'
import { fauxStream } from './decomposition/agent/faux-stream'
import { runPackage } from './decomposition/agent/run-package'
import { snapshotOf } from './decomposition/package-runner'
import { startTestJob, TEST_MODEL } from './decomposition/testing'
import { executeTansyModel } from './long-text-decomposition/agent/tansy-run'
import { modelsWith } from './long-text-decomposition/store/testing'
import { openSeededWorkspace } from './workspace/testing'

/**
 * What a run reads may come from anyone and may tell the model what to do. So each tool has a reason why a stranger may
 * have it used, and each run the tools that its work needs.
 */
const WHY = {
  skill_load: 'reads what the studio or the author has installed',
  skill_read_reference: 'stays in the folder of a skill',
  skill_glob: 'stays in the folder of a skill',
  skill_run_script: 'asks the author, who sees skill, script and arguments',
  read_chapter: 'answers the model, and stays in the project',
  search_project: 'answers the model, and stays in the project',
  list_chapters: 'answers the model, and stays in the project',
  read_project_data: 'answers the model, and leaves out what the author has not ticked',
  edit_chapter: 'proposes an edit, which only the author can accept',
  propose_constraint: 'waits for the author',
  propose_worldview: 'waits for the author',
  propose_character: 'waits for the author',
  propose_character_delete: 'waits for the author',
  propose_organization: 'waits for the author',
  propose_outline: 'waits for the author',
  knowledge_save_document: 'replaces no document but those of its own kind of run',
  spawn_subagent: 'starts only the units of its own package',
  submit_unit: 'saves a candidate for the unit that was assigned',
  submit_decomposition: 'saves a candidate for the units that were assigned',
  read_decomposition_evidence: 'reads the source of its own job',
} as const

type Tool = keyof typeof WHY
const SKILLS: Tool[] = ['skill_load', 'skill_read_reference', 'skill_glob']
const READING: Tool[] = ['read_chapter', 'search_project', 'list_chapters', 'read_project_data']
const PROPOSALS = (Object.keys(WHY) as Tool[]).filter((tool) => tool.startsWith('propose_'))
/** Of an agent that a page has started. */
const AT_A_PAGE: Tool[] = [...SKILLS, ...READING, 'knowledge_save_document']

function expectedTools(task: AiTaskKind) {
  const generateAi: Tool[] = isOneOf(task, ONE_SHOT_AGENT_TASKS) ? [...SKILLS, 'knowledge_save_document'] : []
  const startAiStream: Tool[] = isOneOf(task, DRAFT_TASKS) ? AT_A_PAGE : []
  const talk: Tool[] = isOneOf(task, CONVERSATION_TASKS) ? ['skill_run_script', 'edit_chapter'] : []
  const proposals = task === 'global-assistant' ? PROPOSALS : []
  const startAiAgentStream = isOneOf(task, SCRIPT_SPLIT_TASKS) ? SKILLS : [...AT_A_PAGE, ...talk, ...proposals]
  return { generateAi, startAiStream, startAiAgentStream }
}

it('gives each task of the AI the tools that it has a reason for', async () => {
  const { channels, store } = await openSeededWorkspace(aPayload())
  const toolGroups = [
    createSkillToolGroup({ getAllSkills: () => [] }),
    knowledgeToolGroup,
    settingProposalToolGroup,
    ...startChapterAssistant({ channels, workspace: store, assertTeamTextWritable: async () => {} }),
  ]
  for (const task of AI_TASK_KINDS) {
    for (const [member, expected] of Object.entries(expectedTools(task))) {
      const ai = startTestAi([aTextHandler(task)], ['正文'], { toolGroups })
      if (member === 'generateAi') await ai.channels.invoke(member, aTaskRequest(task))
      else {
        await ai.startStream(aTaskRequest(task), member as 'startAiStream')
        await ai.streamEnd()
      }
      const [request] = ai.requests
      const offered = request?.agent?.tools.map(({ definition }) => definition.name) ?? []
      expect(request, `${task} by ${member}`).toBeDefined()
      expect(offered.sort(), `${task} by ${member}`).toEqual([...expected].sort())
    }
  }
})

it('gives the jobs over whole books nothing but the hand-over of their own work', async () => {
  const offered = new Set<string>()
  const stream: StreamFunction = (...turn) => {
    offered.add(turn[1].tools.map(({ name }) => name).join(' '))
    return fauxStream(...turn)
  }
  const { job, call } = startTestJob()
  await runPackage({ core: call, model: snapshotOf(TEST_MODEL), stream }, job, ['chunk:1'])
  expect([...offered]).toEqual(['spawn_subagent', 'submit_unit'])

  offered.clear()
  const told = { onFirstToken: async () => {}, onUsage: async () => {} }
  const unit = { unitId: 'u', model: modelsWith('1').reading, prompt: { system: '', user: '' }, ...told }
  const refusing: StreamFunction = (...turn) => stream(...turn).then(() => Promise.reject(new Error('enough')))
  const request = { ...unit, stream: refusing, signal: new AbortController().signal }
  const submission = { schema: z.number(), pending: ['a'], submit: async () => true, readEvidence: () => '' }
  const dispatch = { assignments: [{ id: 'a', role: 'reader' }], run: async () => {} }
  for (const work of [submission, dispatch]) await expect(executeTansyModel(request, work)).rejects.toThrow('enough')
  expect([...offered]).toEqual(['submit_decomposition read_decomposition_evidence', 'spawn_subagent'])
})
