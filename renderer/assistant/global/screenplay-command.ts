// The commands that run a screenplay task in place of the agent.

import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import type { TrackedRun } from '@renderer/ai/tracked'
import { readEpisode } from '@renderer/store/chapters/episode-text'
import { titleMatchesEpisode } from '@shared/episodes/episode-titles'
import { buildShortDramaDialogueLocalEvidence } from '@shared/review/dialogue-evidence'
import { formatScreenplayResult } from '@shared/review/screenplay-text'
import { type RunScope, settingsForSession } from './runs'
import type { SkillCommandActivation } from './skill-commands'

/** One line may name an episode in place of its text. */
async function textToReview({ store, workspace, at: { projectId } }: RunScope, body: string): Promise<string> {
  const named = !body.includes('\n') && workspace.chapters.find(({ title }) => titleMatchesEpisode(title, body))
  return named ? (await readEpisode(store, { projectId, chapterId: named.id })).sourceText : body
}

/** What follows the command is the request, and for a review also the text. */
export async function runScreenplayCommand(scope: RunScope, command: SkillCommandActivation, run: TrackedRun) {
  const { screenplayTask: task = 'screenplay-create', screenplaySpecialty: specialty, body = '' } = command
  const { id: projectId, title, genre } = scope.project
  const sourceText = specialty ? await textToReview(scope, body) : ''
  if (specialty && !sourceText) throw new Error('请把要审阅的剧本正文写在命令后面')
  const reviewed = specialty && { specialty, sourceText }
  const evidence = specialty === 'dialogue-diagnostic' ? buildShortDramaDialogueLocalEvidence(sourceText) : undefined
  const input = { projectId, title, projectTitle: title, projectGenre: genre, userPrompt: body, ...reviewed }
  const settings = settingsForSession(scope)
  const result = await runScreenplayTask(task, { ...input, dialogueLocalEvidence: evidence, settings }, run)
  return { text: formatScreenplayResult(result), truncated: result.truncated }
}
