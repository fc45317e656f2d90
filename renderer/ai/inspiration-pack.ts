// A pack of inspiration cards, as the workbench and the chapter studio both ask for it.
import type { AppStore } from '@renderer/store'
import { projectBasics } from '@shared/ai/project-basics'
import type { InspirationContext, InspirationDraft } from '@shared/ai/tasks/story'
import { bookOf } from '@shared/chapters/book'
import type { ProjectRecord } from '@shared/projects/types'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { bookMaterial } from './context/book'
import { placeInBook } from './context/place'
import { buildSkillSwitches } from './context/project-skills'
import { buildReferenceContext } from './context/references'
import { readToldPlan } from './context/told-plan'

/** Everything but the chapter. */
export async function buildInspirationContext(
  store: AppStore,
  project: ProjectRecord,
  focusType: string,
  chapterText = '',
  chapterId = store.authorChapterId(project.id),
): Promise<InspirationContext> {
  const plan = await readToldPlan(store, project.id)
  const workspace = store.getProjectWorkspace(project.id)
  const { itemOf, planAround } = bookOf(workspace)
  const place = placeInBook(workspace, chapterId)
  const workIds = project.selectedReferenceWorkIds
  const documents = store.getProjectKnowledgeDocuments(project.id, workIds)
  return {
    ...buildReferenceContext(workIds, store.referenceWorks, documents, undefined, workspace.fusionWorkspace),
    ...projectBasics(project),
    projectSkills: buildSkillSwitches(project, 'draft'),
    forcedSkillIds: project.projectKind === 'short-drama' ? [SHORT_DRAMA_SKILL_ID] : undefined,
    focusType,
    existingInspirationTitles: workspace.inspirationEntries.map(({ title }) => title),
    ...bookMaterial(store, project.id, [chapterText, ...place.work], {
      volumeId: place.volumeId,
      chapterId: place.chapter?.id,
      isPlan: true,
    }),
    outlineItems: planAround(place.chapter, plan).map((item) => ({
      ...item,
      isCurrent: item.id === itemOf(place.chapter)?.id,
    })),
  }
}

/** Answers the report of success. */
export function addInspirationCards(
  store: AppStore,
  projectId: string,
  focus: string,
  cards: InspirationDraft[],
): string {
  if (cards.length === 0) throw new Error('AI 没有返回有效灵感卡片')
  cards.forEach(({ type = focus, title, content = 'AI 未返回有效灵感内容', tags }, index) => {
    store.createInspirationEntry(
      { type, title: title ?? `${focus} ${index + 1}`, content, tags, source: 'ai' },
      projectId,
    )
  })
  return `已生成 ${cards.length} 张${focus}灵感卡片`
}
