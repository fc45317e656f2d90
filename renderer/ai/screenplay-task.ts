// The three screenplay tasks. Each runs under exactly one skill, and the host keeps its result as an artifact.
import { type AiRequest, requestAi } from '@renderer/ai/client'
import type { TrackedRun } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import type { ScreenplayContext, ScreenplaySpecialty, ScreenplayTasks } from '@shared/ai/tasks/screenplay'
import type { AiSettingsInput } from '@shared/ai/types'
import { screenplayMaterial } from './context/screenplay-material'

type ScreenplayTask = keyof ScreenplayTasks

interface ScreenplayTaskInput extends ScreenplayContext {
  projectId: string
  settings?: AiSettingsInput
  skillId?: string
}

function defaultSkillOf(task: ScreenplayTask, specialty?: ScreenplaySpecialty): string {
  if (task === 'screenplay-create') return 'screenplay-writer-v1'
  const doctor = specialty ?? (task === 'screenplay-review' ? 'script-doctor' : 'dialogue-diagnostic')
  return doctor === 'script-doctor' ? 'screenplay-doctor-v1' : 'screenplay-dialogue-diagnostic-v1'
}

export function screenplayRequest<Kind extends ScreenplayTask>(
  task: Kind,
  { settings, skillId, ...given }: ScreenplayTaskInput,
): AiRequest<Kind> {
  const skillIds = [skillId || defaultSkillOf(task, given.specialty)]
  const { projectId, title = projectId, sourceText = '', sourceHash = '', userPrompt = '' } = given
  const texts = { title, sourceText, sourceHash, userPrompt }
  return {
    task,
    settings,
    failureText: '剧本任务执行失败',
    skillExecutionPolicy: { mode: 'required', requiredSkillIds: skillIds },
    context: { ...given, ...texts, forcedSkillIds: skillIds, projectKind: 'screenplay' },
  }
}

export async function runScreenplayTask<Kind extends ScreenplayTask>(
  task: Kind,
  input: ScreenplayTaskInput,
  run?: Partial<TrackedRun>,
) {
  const material = await screenplayMaterial(useAppStore(), input)
  return (await requestAi(screenplayRequest(task, { ...material, ...input }), run)).result
}
