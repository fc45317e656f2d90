// Everything that the stages of one run tell the model, gathered once at its start.
import { buildChapterFirstDraftContext } from '@renderer/ai/context/chapter-context'
import { readNeighbourhood, textsIn } from '@renderer/ai/context/neighbourhood'
import { bookAtChapter } from '@renderer/ai/context/place'
import { buildSkillSwitches, loadEnabledProjectSkillsContext } from '@renderer/ai/context/project-skills'
import { buildReferenceUsageLabel } from '@renderer/ai/context/references'
import type { AppStore } from '@renderer/store'
import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { chapterWithin } from '@shared/ai/context-budget'
import type { DraftContext } from '@shared/ai/tasks/writing'
import { resolveProjectDramaMode } from '@shared/short-drama/drama-mode'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { DraftConfig } from './config'
import { type DraftTarget, missingTargetError } from './target'

const EXISTING_TEXT_LIMIT = 12_000

export type DraftMaterial = Awaited<ReturnType<typeof gatherDraftMaterial>>

function buildUserPrompt({ targetWordCount, userPrompt }: DraftConfig, isShortDrama: boolean): string {
  const request = isShortDrama
    ? `请生成这一集的完整微短剧剧本，目标字数约 ${targetWordCount} 字。必须使用短剧剧本格式，不要写成小说正文。`
    : `请生成这一章的完整初稿，目标字数约 ${targetWordCount} 字（参考值，优先保证情节自然完整）。如果当前正文为空，就从零起稿；如果当前正文不为空，也按整章重写处理，而不是续写。`
  return userPrompt ? `${request}\n\n正文基调、要求与约束：${userPrompt}` : request
}

export async function gatherDraftMaterial(store: AppStore, target: DraftTarget, config: DraftConfig) {
  const { projectId, chapterId, isShortDrama } = target
  store.flushEditorContent()
  await store.flushChapterMutations()
  const chapter = await store.readChapterWithBody(chapterId, projectId)
  const project = store.projects.find(({ id }) => id === projectId)
  const workspace = store.projectWorkspaces[projectId]
  if (!chapter || !project || !workspace) throw missingTargetError(target)

  const texts = textsIn(store, projectId)
  const { previous, next, chapterIndex, ...around } = await readNeighbourhood(workspace, chapter, texts, true)
  const skills = await loadEnabledProjectSkillsContext(project, 'draft')
  const constraints = store.getProjectConstraints(projectId)
  const workIds = config.selectedReferenceWorkIds
  const allDocuments = workspace.outlineVolumes.flatMap(({ workflowDocuments }) => workflowDocuments)

  const chapterText = getPlainTextFromEditorContent(chapter.content)

  const context = {
    ...buildChapterFirstDraftContext({
      ...bookAtChapter(store, project, workspace, { chapter, chapterIndex }, workIds),
      ...around,
      chapterContent: chapterWithin(chapterText, EXISTING_TEXT_LIMIT),
      targetWordCount: config.targetWordCount,
      userPrompt: buildUserPrompt(config, isShortDrama),
      authorWishes: config.userPrompt,
      previousChapterHandoff: previous,
    }),
    projectSkills: [
      ...buildSkillSwitches(project, 'draft'),
      ...skills.filter(({ id }) => config.enabledSkillIds.includes(id)),
    ],
    authorWishes: config.userPrompt,
    chapterId,
    chapterIndex,
    chapterSortOrder: chapterIndex,
    outlineAdherenceMode: config.outlineAdherenceMode,
    dramaMode: resolveProjectDramaMode(project, allDocuments),
    dramaLanguage: project.dramaLanguage,
    ...(isShortDrama && {
      previousEpisodeHandoff: previous,
      // Where nobody has planned the next one, its text tells what must be left to it.
      textBehind: next?.summary ? around.textBehind : null,
      nextEpisodeBoundary: next && { ...next, summary: next.summary || (around.textBehind?.openingText ?? '') },
      forcedSkillIds: [SHORT_DRAMA_SKILL_ID],
    }),
  } satisfies DraftContext
  return {
    context,
    chapterText,
    projectConstraints: formatProjectConstraints(constraints, 'tagged'),
    referenceUsageLabel: buildReferenceUsageLabel(workIds, store.referenceWorks),
  }
}
