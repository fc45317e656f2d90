import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdtemp } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Dialogs, MessageOptions } from '@desktop/types'
import type { HostQuestion } from '@shared/web-edition/host-question'

interface Prepared {
  chosenFiles?: string[]
  /** The text of the question to which the author has said yes already. */
  agreedTo?: string
}

interface Answers extends Prepared {
  savedFiles: string[]
  question?: HostQuestion
}

/**
 * Dialogs that are answered before they come up: by the files that the browser has uploaded with its request, and by a
 * place in `exportFolder` for what the browser will download. A question is canceled, and told to whoever has sent the
 * request: it comes again with the author's consent.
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

  function ask({ title, message, detail, buttons, cancelId = buttons.length - 1 }: MessageOptions): number {
    const answers = current.getStore()
    const text = [message, detail].filter(Boolean).join('\n\n')
    const goOnId = buttons.findIndex((_, id) => id !== cancelId)
    const goOn = buttons[goOnId]
    if (!answers || !goOn) return cancelId
    if (answers.agreedTo === text) return goOnId
    answers.question = { title, text, goOn }
    return cancelId
  }

  const dialogs: Dialogs = {
    openFiles: async ({ multiple }) => current.getStore()?.chosenFiles?.slice(0, multiple ? undefined : 1) ?? [],
    saveFile: ({ defaultPath }) => place(basename(defaultPath)),
    pickFolder: async () => place('files'),
    message: async (options) => ask(options),
  }

  return {
    dialogs,
    /** Runs a request whose dialogs get these answers, and tells where it has saved and what it wanted to ask. */
    async answering<Result>(prepared: Prepared, work: () => Promise<Result>) {
      const answers: Answers = { ...prepared, savedFiles: [] }
      const result = await current.run(answers, work)
      return { result, savedFiles: answers.savedFiles, question: answers.question }
    },
  }
}
