/** Names a chapter across projects. */
export function chapterKey(projectId: string, chapterId: string): string {
  return `${projectId}\0${chapterId}`
}

export function splitChapterKey(key: string): { projectId: string; chapterId: string } {
  const cut = key.indexOf('\0')
  return cut < 0 ? { projectId: key, chapterId: '' } : { projectId: key.slice(0, cut), chapterId: key.slice(cut + 1) }
}
