import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { canvasUsersOf, mediaTasksOf } from '@main/projects/canvas-users'

/** Brings the unfinished orders of a library that was moved to where the canvas looks for them. Answers their folder's name. */
export async function keepMediaTasks(dataRoot: string, projectId: string, userId: string): Promise<string> {
  const folderOf = (name: string) => join(dataRoot, 'vq-media-tasks', name)
  const name = mediaTasksOf(dataRoot, userId)
  const former = canvasUsersOf(dataRoot, projectId).find((user) => user.userId === userId)?.mediaTasks
  if (former && existsSync(folderOf(former)) && !existsSync(folderOf(name))) {
    await rename(folderOf(former), folderOf(name))
  }
  return name
}
