/*
 * Takes an archive through upload, inspection and commit, or cancels it. Each member first lists
 * the space again, so its checks run on what the backend says now and not on what the page holds.
 * The upload orders a plan, puts the slices into the storage one after another, and hands the
 * collected tags to the inspection. The commit is a separate call, because the author has to see
 * the preview in between and names it by its hash.
 */
import { isServedHere } from '@renderer/platform/own-machine'
import { asRecord, asText } from '@shared/values'
import type { WebContext } from '../core/context'
import type { WebMembers } from '../members'
import { sealedFetch } from '../transport/sealed-fetch'
import { type ArchiveSpaces, forms, spaceChanged } from './spaces'

/** The local cloud has no certificate, and nobody can listen in on the way to it. */
const isOwnLoopback = ({ origin }: URL) => origin === location.origin && isServedHere()

/** Whether a part of the author's archive may be sent there. */
function isPartAddress(value: unknown): value is string {
  const address = asText(value)
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (!url || url.username || url.password || address.includes('#')) return false
  return url.protocol === 'https:' || isOwnLoopback(url)
}

/** Puts a part into the storage and answers its tag there; nothing when it did not arrive for certain. */
async function sendPart(address: string, part: Blob, signal: AbortSignal): Promise<string | undefined> {
  // A redirect counts as a failure, so the part goes only to the address that was checked. An
  // abort also ends as undefined here, which is why the caller looks at the session and the signal
  // before it looks at the tag.
  const response = await sealedFetch(address, {
    method: 'PUT',
    body: part,
    credentials: 'omit',
    redirect: 'error',
    referrerPolicy: 'no-referrer',
    signal,
  }).catch(() => undefined)
  // Across origins a script sees this header only if the storage exposes it; otherwise it reads as
  // missing and the part counts as unconfirmed.
  return (response?.ok && response.headers.get('etag')?.trim()) || undefined
}

/** An archive of any size goes up in parts, is looked through, and becomes a project once the author has agreed. */
export function createMigrationMembers(context: WebContext, spaces: ArchiveSpaces) {
  const { send, sendStep, refresh, assertCurrent } = spaces

  return {
    async uploadArchiveMigration(held, file, moduleNames, signal, onProgress) {
      const { space, fence } = await refresh(held)
      const { tenantId } = space
      const modules = [...new Set(moduleNames)]
      if (!file.size || !modules.length || !modules.every((module) => space.modules.includes(module)))
        throw new Error('请选择非空归档和当前空间支持的迁移模块。')
      // Stops a cancelled upload before the backend is asked to open a task for it.
      signal.throwIfAborted()

      const order = { clientRequestId: crypto.randomUUID(), size: file.size, modules, consent: true }
      const answer = await send(fence, { action: 'init', tenantId, ...order, mode: 'new-project' })
      const plan = (await forms()).archiveUploadPlanSchema.safeParse(answer).data
      // A file of 5 bytes in parts of 2 needs 3 addresses. With fewer the end of the file would be
      // left out.
      if (!plan || plan.urls.length !== Math.ceil(file.size / plan.partSize))
        throw new Error('无法核对归档分片计划，请刷新任务。')
      const { uploadId, partSize, urls } = plan
      // All addresses are checked before the first part leaves, so one bad address stops the whole
      // upload.
      if (!urls.every(isPartAddress)) throw new Error('云端返回了无效的分片上传地址。')

      // The caller's signal knows nothing of the session, so a reset gets its own controller and
      // can break off a part in transfer.
      const reset = new AbortController()
      const stopListening = context.onSessionReset(() => reset.abort(spaceChanged()))
      const parts: { partNumber: number; etag: string }[] = []
      try {
        for (const [index, address] of urls.entries()) {
          // The last part may be shorter: 5 bytes in parts of 2 end at 2, 4 and 5.
          const end = Math.min((index + 1) * partSize, file.size)
          assertCurrent(fence)
          signal.throwIfAborted()
          const part = file.slice(index * partSize, end)
          const etag = await sendPart(address, part, AbortSignal.any([signal, reset.signal]))
          assertCurrent(fence)
          signal.throwIfAborted()
          if (!etag) throw new Error(`第 ${index + 1} 片上传未确认，请刷新任务后处理。`)
          parts.push({ partNumber: index + 1, etag })
          onProgress(end, file.size)
        }
      } finally {
        stopListening()
      }
      // Only its throwing matters here: the space must still have the same tenant and owner type
      // before the parts are handed over.
      await refresh(space)
      signal.throwIfAborted()
      return sendStep(fence, 'inspect', { tenantId, uploadId, parts })
    },

    async commitArchiveMigration(held, uploadId, previewHash) {
      const { space, fence } = await refresh(held)
      const task = space.tasks.find((entry) => entry.uploadId === uploadId)
      const isSeen = previewHash && task?.preview?.previewHash === previewHash
      // The task must still be at a finished inspection with the very preview that the author saw;
      // a newer preview needs a new consent.
      if (!isSeen || task.phase !== 'inspect' || task.status !== 'succeeded')
        throw new Error('检查结果已变化，请刷新任务并重新确认。')
      return sendStep(fence, 'commit', { tenantId: space.tenantId, uploadId, previewHash, consent: true })
    },

    async cancelArchiveMigration(held, uploadId) {
      const { space, fence } = await refresh(held)
      if (!space.tasks.some((task) => task.uploadId === uploadId)) throw new Error('当前空间没有此迁移任务。')
      const answer = await send(fence, { action: 'cancel', tenantId: space.tenantId, uploadId })
      // A successful answer is not enough; the backend has to state the cancellation itself.
      if (asRecord(answer).cancelled !== true) throw new Error('无法确认撤销结果，请刷新任务。')
    },
  } satisfies WebMembers
}
