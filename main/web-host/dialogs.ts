import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdtemp } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Dialogs } from '@desktop/types'

interface Answers {
  chosenFiles: string[]
  savedFiles: string[]
}

/**
 * Dialogs that are answered before they come up: by the files that the browser has uploaded with its request, and by a
 * place in `exportFolder` for what the browser will download. Whatever else is asked counts as canceled.
 */
export function createPreparedDialogs(exportFolder: string) {
  const current = new AsyncLocalStorage<Answers>()

  async function place(name: string): Promise<string | undefined> {
    const answers = current.getStore()
    if (!answers) return undefined
    const path = join(await mkdtemp(join(exportFolder, 'export-')), name)
    answers.savedFiles.push(path)
    return path
  }

  const dialogs: Dialogs = {
    openFiles: async ({ multiple }) => current.getStore()?.chosenFiles.slice(0, multiple ? undefined : 1) ?? [],
    saveFile: ({ defaultPath }) => place(basename(defaultPath)),
    pickFolder: async () => place('files'),
    message: async ({ buttons, cancelId = buttons.length - 1 }) => cancelId,
  }

  return {
    dialogs,
    /** Runs a request whose dialogs get these answers, and tells where it has saved. */
    async answering<Result>(chosenFiles: string[], work: () => Promise<Result>) {
      const answers: Answers = { chosenFiles, savedFiles: [] }
      return { result: await current.run(answers, work), savedFiles: answers.savedFiles }
    },
  }
}
