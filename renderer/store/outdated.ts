// Which chapters have something that is older than their text, and how the author reads it.
import { platformApi } from '@renderer/platform/api'
import type { OutdatedChapters } from '@shared/channels/workspace'
import { readUnitTitle } from '@shared/text/unit-titles'
import type { AppStore } from '.'

const FLAWS: Record<keyof OutdatedChapters, string> = {
  humanized: '去 AI 版早于现在的正文',
  outgrown: '去 AI 版里没有后来写的内容',
  storyboards: '分镜早于现在的正文',
  reviews: '审阅早于现在的正文',
  summaries: '摘要不是按现在的正文写的',
}
const NAMED_CHAPTERS = 6

/** Where it cannot be told, all counts as of today: nobody pays for a guess. */
export async function findOutdated(store: AppStore, projectId = store.selectedProjectId): Promise<OutdatedChapters> {
  store.flushEditorContent()
  await store.flushChapterMutations()
  await store.persistWorkspace()
  const answer = await platformApi.listOutdated({ projectId }).catch(() => undefined)
  return answer?.success ? answer : { humanized: [], outgrown: [], storyboards: [], reviews: [], summaries: [] }
}

/** 第5集、第7集的分镜早于现在的正文, or nothing where none is. */
export function tellOutdated(
  store: AppStore,
  kind: keyof OutdatedChapters,
  chapterIds: readonly string[],
  projectId = store.selectedProjectId,
): string {
  const ids = new Set(chapterIds)
  const titles = store.getProjectWorkspace(projectId).chapters.flatMap(({ id, title }) => (ids.has(id) ? title : []))
  const named = titles.slice(0, NAMED_CHAPTERS).map((title) => readUnitTitle(title)?.label ?? `《${title}》`)
  const more = titles.length > named.length ? `等 ${titles.length} ${readUnitTitle(titles[0]!)?.unit ?? '篇'}` : ''
  return named.length > 0 ? `${named.join('、')}${more}的${FLAWS[kind]}` : ''
}
