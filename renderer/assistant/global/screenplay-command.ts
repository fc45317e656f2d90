// The commands that run a screenplay task in place of the agent.

import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import type { TrackedRun } from '@renderer/ai/tracked'
import { buildShortDramaDialogueLocalEvidence } from '@shared/review/dialogue-evidence'
import { formatScreenplayResult } from '@shared/review/screenplay-text'
import { type RunScope, settingsForSession } from './runs'
import type { SkillCommandActivation } from './skill-commands'

/** What follows the command is the request, and for a review also the text. */
export async function runScreenplayCommand(scope: RunScope, command: SkillCommandActivation, run: TrackedRun) {
  const { screenplayTask: task = 'screenplay-create', screenplaySpecialty: specialty, body = '' } = command
  const { id: projectId, title, genre } = scope.project
  if (specialty && !body) throw new Error('请把要审阅的剧本正文写在命令后面')
  const reviewed = specialty && { specialty, sourceText: body }
  const evidence = specialty === 'dialogue-diagnostic' ? buildShortDramaDialogueLocalEvidence(body) : undefined
  const input = { projectId, title, projectTitle: title, projectGenre: genre, userPrompt: body, ...reviewed }
  const settings = settingsForSession(scope)
  const result = await runScreenplayTask(task, { ...input, dialogueLocalEvidence: evidence, settings }, run)
  return { text: formatScreenplayResult(result), truncated: result.truncated }
}
