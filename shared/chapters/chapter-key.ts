/** Names a chapter across projects. */
export function chapterKey(projectId: string, chapterId: string): string {
  return `${projectId}\0${chapterId}`
}

export function splitChapterKey(key: string): { projectId: string; chapterId: string } {
  const [projectId = '', chapterId = ''] = key.split('\0')
  return { projectId, chapterId }
}
