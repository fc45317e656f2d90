import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { createCredentialCipher } from '@desktop/system/credentials'
import type { Desktop } from '@desktop/types'
import { createAppCrashEventLogger, type RecordCrashEvent } from '@main/app/crash-log'
import { prepareDataFolder } from '@main/app/data-folder'
import type { Host } from '@main/app/host'
import { createLifecycle } from '@main/app/lifecycle'
import { createPageRoutes } from '@main/app/page-routes'
import { surviveStrayErrors } from '@main/app/process-guards'
import { createWindowPair } from '@main/app/window-pair'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { APP_VERSION } from '@main/support/installation'
import { asRecord, asText } from '@shared/values'
import { createPreparedDialogs } from './dialogs'
import type { PageAnswer, PageCall, PageEvent, ToWebHost } from './messages'
import { createHostPages } from './pages'
import { adoptWebSignIn } from './sign-in'

type Settings = Extract<ToWebHost, { type: 'start' }>

const toJson = (value: unknown) => Buffer.from(JSON.stringify(value))

/** Counts how often pages were told of changed works. One that outlives this process must see the number rise. */
function countChanges() {
  let last: { number: number; maker?: string } = { number: Date.now() }
  let lastOfOthers = last.number
  return {
    /** A page that has made the change itself is not told. */
    note(maker?: string): number {
      if (maker !== last.maker) lastOfOthers = last.number
      last = { number: last.number + 1, maker }
      return last.number
    },
    count: () => last.number,
    for: (pageId: string) => (last.maker === pageId ? lastOfOthers : last.number),
  }
}

export type RunningWebHost = Awaited<ReturnType<typeof startWebHost>>

/** The host of one account, for pages in browsers. It has no window and no browser of its own. */
export async function startWebHost(
  { userDataDir, ...signIn }: Settings,
  wireServices: (host: Host) => void,
  onEvent: (event: PageEvent) => void,
) {
  prepareDataFolder(userDataDir)
  const exportFolder = join(userDataDir, 'exports')
  rmSync(exportFolder, { recursive: true, force: true })
  mkdirSync(exportFolder, { mode: 0o700 })
  const crashLog = createAppCrashEventLogger(join(userDataDir, 'logs', 'crash-events.jsonl'))
  const recordAppCrashEvent: RecordCrashEvent = (event) => crashLog.record(event, { appVersion: APP_VERSION })
  surviveStrayErrors(recordAppCrashEvent)

  const credentials = createCredentialCipher(join(userDataDir, 'credential.key'))
  await adoptWebSignIn({ ...signIn, credentials, directory: join(userDataDir, 'auth') })

  const windowless = createMemoryDesktop()
  const { dialogs, answering } = createPreparedDialogs(exportFolder)
  const desktop: Desktop = { ...windowless, dialogs, credentials, updater: undefined }
  const pages = createHostPages(windowless)
  const changes = countChanges()
  const channels = createMemoryChannels(({ member, payload, windowId, exceptWindowId }) => {
    const pageId = pages.idOf(windowId)
    // The page has gone.
    if (windowId && !pageId) return
    const exceptPageId = pages.idOf(exceptWindowId)
    const tellsOfWorks = member === 'onWorkspaceSync' || member === 'onWorkspacePatch'
    onEvent({
      member,
      json: JSON.stringify(payload ?? null),
      pageId,
      exceptPageId,
      ...(tellsOfWorks && { workspaceChanges: changes.note(exceptPageId) }),
    })
  })
  const lifecycle = createLifecycle()
  const pageRoutes = createPageRoutes()
  const env = { ...process.env, PLOTVANE_CLOUD_URL: signIn.cloudUrl, PLOTVANE_CLOUD_IS_OWN: '1' }
  const dataDir = join(userDataDir, 'data')
  const windows = createWindowPair(desktop, process.platform)
  wireServices({ userDataDir, dataDir, env, desktop, windows, channels, lifecycle, pageRoutes, recordAppCrashEvent })
  await lifecycle.prepare()
  lifecycle.start()

  return {
    async call({ pageId, member, request, loadId, chosenFiles }: PageCall): Promise<PageAnswer> {
      const page = await pages.of(pageId)
      // Noted on arrival: a save that comes while the load is under way is older than what that answers.
      if (member === 'loadWorkspace' && loadId) page.loadId = loadId
      if (member === 'saveWorkspace' && (!loadId || loadId !== page.loadId)) {
        // Without its base nothing tells what it has changed from what others have written meanwhile.
        const skipped = toJson({ success: true, skipped: true, cloudSyncGeneration: 0 })
        return { json: skipped, savedFiles: [], changesBefore: changes.count() }
      }
      const heldChanges = changes.for(pageId)
      const agreedTo = asText(asRecord(request).agreedTo)
      const { result, savedFiles, question } = await answering({ chosenFiles, agreedTo }, () =>
        channels.answer(member, request, page.windowId),
      )
      const changesBefore = changes.count()
      if (member === 'loadWorkspace')
        return { json: toJson({ ...asRecord(result), workspaceChanges: heldChanges }), savedFiles, changesBefore }
      const more = { ...(member === 'saveWorkspace' && { takesAbridged: true }), ...(question && { question }) }
      const answer = Object.keys(more).length > 0 ? { ...asRecord(result), ...more } : result
      return { json: toJson(answer), savedFiles, workspaceChanges: changes.for(pageId), changesBefore }
    },
    closePage: pages.close,
    async stop(): Promise<void> {
      await lifecycle.cleanUp().catch(() => lifecycle.abortAndSave())
      await lifecycle.stop()
      await crashLog.flush()
    },
  }
}
