// A library of the size that a productive author collects, for tests and the benchmark. Its texts are repeatable.
import { formatProjectWordCount } from '@shared/projects/display'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'

export interface LibrarySize {
  /** Every fifth is a short drama. */
  books: number
  chaptersPerBook: number
  charactersPerChapter: number
  /** Characters, and as many relationships, scenes, props and worldview entries. */
  castPerBook: number
  aiRunsPerBook: number
}

export const DEFAULT_LIBRARY_SIZE: LibrarySize = {
  books: 50,
  chaptersPerBook: 100,
  charactersPerChapter: 3000,
  castPerBook: 20,
  aiRunsPerBook: 50,
}

const CHAPTERS_PER_VOLUME = 40
const TIME = '2025-03-01T08:00:00.000Z'
const SENTENCES = [
  '雨从傍晚下到现在，码头上的灯一盏接一盏地亮了。',
  '林晚把那封信折好，塞回大衣的内袋。',
  '“你不该回来的。”苏然没有抬头。',
  '远处传来汽笛声，像是有人在雾里叹了口气。',
  '她数到第七级台阶，听见身后的门轻轻合上。',
  '账本少了一页，撕口还是新的。',
  '“三天，我只给你三天。”',
]

const times = <T>(count: number, make: (index: number) => T) => Array.from({ length: count }, (_, index) => make(index))

/** Chinese prose of exactly this length. */
export function sampleProse(length: number, seed = 0): string {
  let text = ''
  for (let index = seed; text.length < length; index++) text += SENTENCES[index % SENTENCES.length]
  return text.slice(0, length)
}

/** Editor HTML in paragraphs whose plain text has exactly this length. */
export function sampleChapterBody(length: number, seed = 0): string {
  const paragraphs: string[] = []
  for (let left = length; left > 0; ) {
    const size = left > 90 ? 60 : left
    paragraphs.push(`<p>${sampleProse(size, seed + paragraphs.length)}</p>`)
    left -= size + 1
  }
  return paragraphs.join('')
}

function manuscript(projectId: string, unit: string, size: LibrarySize) {
  const volumeId = (index: number) => `${projectId}-volume-${index}`
  const plan = (index: number) => ({
    volumeId: volumeId(Math.floor(index / CHAPTERS_PER_VOLUME)),
    title: `第${index + 1}${unit}：${sampleProse(6, index)}`,
    summary: sampleProse(120, index),
  })
  const chapters = times(size.chaptersPerBook, (index) => ({
    ...plan(index),
    id: `${projectId}-chapter-${index}`,
    outlineItemId: `${projectId}-outline-${index}`,
    content: sampleChapterBody(size.charactersPerChapter, index),
  }))
  return {
    outlineVolumes: times(Math.ceil(size.chaptersPerBook / CHAPTERS_PER_VOLUME), (index) => ({
      id: volumeId(index),
      title: `雾港 ${index + 1}`,
    })),
    outlineItems: chapters.map(({ outlineItemId: id }, index) => ({ ...plan(index), id, conflict: sampleProse(30) })),
    chapters,
    chapterVersions: chapters
      .filter((_, index) => index % 10 === 0)
      .map(({ id, title, content }) => ({ id: `${id}-version`, chapterId: id, title, content, createdAt: TIME })),
  }
}

function storyMaterial(projectId: string, { castPerBook, aiRunsPerBook }: LibrarySize) {
  const records = (kind: string, members: (index: number) => object) =>
    times(castPerBook, (index) => ({ id: `${projectId}-${kind}-${index}`, createdAt: TIME, ...members(index) }))
  const described = (name: string) => (index: number) => ({ name: name + index, description: sampleProse(150, index) })
  return {
    characters: records('character', described('角色')),
    sceneLocations: records('scene', described('码头仓库')),
    propItems: records('prop', described('旧信')),
    worldviewEntries: records('world', (index) => ({ type: '地理', title: `街区${index}`, content: sampleProse(300) })),
    characterRelationships: records('relationship', (index) => ({
      fromCharacterId: `${projectId}-character-${index}`,
      toCharacterId: `${projectId}-character-${(index + 1) % castPerBook}`,
      type: '旧识',
    })),
    aiRuns: times(aiRunsPerBook, (index) => ({
      id: `${projectId}-run-${index}`,
      projectId,
      task: 'chapter-first-draft',
      startedAt: TIME,
      finishedAt: TIME,
      usage: { promptTokens: 5200, completionTokens: 2800, totalTokens: 8000 },
      responsePreview: sampleProse(240, index),
    })),
  }
}

/** A normalized payload with the projects `book-0`, `book-1` … and their chapters `book-0-chapter-0` … */
export function createLargeWorkspace(overrides: Partial<LibrarySize> = {}): WorkspacePayload {
  const size = { ...DEFAULT_LIBRARY_SIZE, ...overrides }
  const projects = times(size.books, (index) => ({
    id: `book-${index}`,
    title: `雾港来信 ${index + 1}`,
    projectKind: index % 5 === 4 ? 'short-drama' : 'novel',
    wordCount: formatProjectWordCount(size.chaptersPerBook * size.charactersPerChapter),
    lastEdited: TIME,
  }))
  const workspaces = projects.map(({ id, projectKind }) => [
    id,
    { ...manuscript(id, projectKind === 'novel' ? '章' : '集', size), ...storyMaterial(id, size) },
  ])
  return normalizeWorkspacePayload({ projects, workspaces: Object.fromEntries(workspaces) })
}
