export interface ChapterAddress {
  projectId: string
  chapterId: string
}

/** Names a chapter across projects. */
export function chapterKey(projectId: string, chapterId: string): string {
  return `${projectId}\0${chapterId}`
}

export function splitChapterKey(key: string): ChapterAddress {
  const cut = key.indexOf('\0')
  return cut < 0 ? { projectId: key, chapterId: '' } : { projectId: key.slice(0, cut), chapterId: key.slice(cut + 1) }
}

/** A filter for the keys of some projects' chapters. It asks once for those that stand together: a library has thousands. */
export function ofProjects(takes: (projectId: string) => boolean): (key: string) => boolean {
  let prefix = '\0'
  let isTaken = false
  return (key) => {
    if (key.startsWith(prefix)) return isTaken
    const { projectId } = splitChapterKey(key)
    prefix = chapterKey(projectId, '')
    return (isTaken = takes(projectId))
  }
}
