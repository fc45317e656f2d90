import type { HostChannels } from '@main/channels/types'
import { createWorkspaceStore } from '@main/workspace/store'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import type { WorkspacePayload } from '@shared/workspace/types'

/** 50 books of 200 chapters of 3,000 characters, with their outlines, versions and story material. */
export const createLibrary = () => createLargeWorkspace({ chaptersPerBook: 200 })

/** The host's store without a window. `ask` answers as the page would be answered: in JSON text. */
export function openStore(dataDirectory: string) {
  const handlers = new Map<string, CallableFunction>()
  const channels: HostChannels = {
    handle: (member, handler) => void handlers.set(member, handler),
    broadcast() {},
    send() {},
    answerCanvas: async () => undefined,
    answerWebPage: async () => undefined,
    handleBare: () => () => {},
  }
  const store = createWorkspaceStore({ dataDirectory, channels, setDarkMode() {} })
  async function ask(member: string, request?: unknown): Promise<string> {
    const answer = await handlers.get(member)?.(request, { windowId: 'bench' })
    if (!answer?.success || answer.skipped) throw new Error(`${member} failed: ${answer?.error}`)
    return JSON.stringify(answer)
  }
  return { store, ask }
}

export async function writeLibrary(dataDirectory: string, library: WorkspacePayload): Promise<void> {
  const { store, ask } = openStore(dataDirectory)
  await ask('saveWorkspace', library).finally(store.close)
}
