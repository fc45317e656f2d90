// The episodes that are being turned into director scripts in this window. Their text is read-only meanwhile.
import { shallowReactive } from 'vue'

/** By task key, from the end of the checks until the new text is written and verified, or the run has failed. */
const runs = shallowReactive(new Set<string>())

export const directorScriptTaskKey = (projectId: string, chapterId: string) =>
  `short-drama-director-script:${projectId}:${chapterId}`

export const isBecomingDirectorScript = (projectId: string, chapterId: string) =>
  runs.has(directorScriptTaskKey(projectId, chapterId))

export async function asDirectorScriptRun<Result>(taskKey: string, work: () => Promise<Result>): Promise<Result> {
  runs.add(taskKey)
  try {
    return await work()
  } finally {
    runs.delete(taskKey)
  }
}
