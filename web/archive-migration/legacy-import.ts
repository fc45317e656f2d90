/*
 * Sends a small archive to the backend as one POST and keeps a note about it in the browser's
 * storage, so that a lost answer does not lead to a second project. An import takes the lock of
 * its space, lists the space afresh, hashes the file, checks the note, writes a pending one if
 * there is none, and only then sends. A confirmed project id turns the note into a receipt. A
 * pending note lets only a repeat of the same request through, and a receipt lets nothing through,
 * until the author has it forgotten under the same lock.
 */
import { asRecord, trimmedText } from '@shared/values'
import { fitsLegacyWebArchive, type LegacyImportState } from '@shared/web-edition/archive-migration'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import type { WebMembers } from '../members'
import { hashArchiveFile } from './hash-archive'
import { legacyImportKey, readLegacyImport, writeLegacyImport } from './legacy-marker'
import { type ArchiveSpaces, spaceChanged } from './spaces'

const ARCHIVES = '/api/vq-web/archives'

const UNFINISHED_BY_OTHERS =
  '该团队存在由其他账号发起的旧归档待核对操作。请由原账号核实并完成处理后再导入；当前账号不会重试或创建项目。'
const UNCERTAIN = '该空间有一次旧归档导入结果待核对。请使用同一归档和请求编号安全重试，或先核实云端结果。'
const cannotRetry = (missing: string) =>
  `旧待核对记录没有${missing}，无法安全重试。请刷新项目列表核实；确认未创建后再解除保护。`

/** The id under which the request may go out now. Throws while an earlier import stands in its way. */
function requestIdFor(state: LegacyImportState, actor: string, sha256: string, retryUncertain: boolean): string {
  if (state.status === 'none') return crypto.randomUUID()
  // A note that could not be understood carries no actor, so it ends here too, whichever account
  // is signed in.
  if (state.actorScope !== actor) throw new Error(UNFINISHED_BY_OTHERS)
  if (state.status === 'succeeded')
    throw new Error(`上次旧归档已确认成功（项目 ${state.projectId}）。请先确认已查看此结果，再解除保护后开始新的导入。`)
  if (!retryUncertain) throw new Error(UNCERTAIN)
  if (!state.clientRequestId) throw new Error(cannotRetry('请求编号'))
  if (!state.fileSha256) throw new Error(cannotRetry('归档内容校验值'))
  // The old id belongs to the bytes first sent with it, so the digest decides: a renamed copy
  // passes, a file with one changed byte does not.
  if (state.fileSha256 !== sha256) throw new Error('安全重试必须选择与最初提交内容完全相同的归档文件。')
  return state.clientRequestId
}

/** A small archive goes whole, in one request that may be repeated but never makes a second project. */
export function createLegacyImportMembers(context: WebContext, spaces: ArchiveSpaces) {
  const { rawRequest, readRawJson, dataOf, getSessionScopeKey, hasAuthenticatedSession, onSessionReset } = context

  function currentActor(): string {
    const actor = getSessionScopeKey()
    if (!hasAuthenticatedSession() || !actor || actor.startsWith('anon:')) throw new Error('请先登录，再导入旧归档。')
    return actor
  }

  /** One tab at a time. */
  async function inTurn<Result>(tenantId: string, work: () => Promise<Result>): Promise<Result> {
    const locks = context.lockManager ?? globalThis.navigator?.locks
    if (!locks) throw new Error('当前浏览器不支持同源多标签导入锁，已阻止旧归档操作。服务端幂等保护也未获确认。')
    // Tells a lock that was never granted from work that failed. Only the first may be reported as
    // not sent; once the work has begun, its own error goes on unchanged.
    let hasStarted = false
    try {
      // The lock is held until the promise of the work settles. Its name contains the tenant, so
      // imports into different spaces do not wait for each other.
      return await locks.request(legacyImportKey(tenantId), () => {
        hasStarted = true
        return work()
      })
    } catch (error) {
      throw hasStarted ? error : new Error('无法取得同源多标签导入锁，请保持页面打开并稍后重试。此操作尚未发送。')
    }
  }

  async function hashUnlessReset(file: File): Promise<string> {
    const reset = new AbortController()
    const stopListening = onSessionReset(() => reset.abort(spaceChanged()))
    return hashArchiveFile(file, reset.signal).finally(stopListening)
  }

  async function send(file: File, payload: object, fence: Fence): Promise<string> {
    const body = new FormData()
    body.append('file', file)
    body.append('action', 'importProjectArchive')
    body.append('payload', JSON.stringify({ mode: 'new-project', ...payload }))
    const response = await rawRequest(ARCHIVES, { method: 'POST', body, projectId: '' }, fence)
    return trimmedText(asRecord(dataOf(await readRawJson(response, fence))).selectedProjectId)
  }

  /** Forgets the import if it is the one that the author means. */
  function forget(tenantId: string, isMeant: (state: LegacyImportState) => boolean): Promise<boolean> {
    const actor = currentActor()
    return inTurn(tenantId, async () => {
      const state = readLegacyImport(tenantId)
      if (state.status === 'none' || !isMeant(state)) return false
      // The account may have changed while this waited for the lock, so it is compared again. A
      // note without an actor may be dropped by any signed-in account, which is the way out for
      // one that could not be understood.
      if ((state.actorScope && state.actorScope !== actor) || getSessionScopeKey() !== actor) return false
      return writeLegacyImport(tenantId, { status: 'none' })
    })
  }

  return {
    async importLegacyWebArchive(held, file, { retryUncertain = false } = {}) {
      if (!fitsLegacyWebArchive(file)) throw new Error('请选择不超过 24 MiB 的 Web v2 归档。')
      const actor = currentActor()
      return inTurn(held.tenantId, async () => {
        const { space, fence } = await spaces.refresh(held)
        const { tenantId } = space
        const assertSame = () => {
          spaces.assertCurrent(fence)
          if (getSessionScopeKey() !== actor) throw spaceChanged()
        }
        assertSame()
        const fileSha256 = await hashUnlessReset(file)
        assertSame()

        // Read under the lock, so no other tab that takes the lock can change the note between
        // here and the write below. Storage that cannot be read throws here, before the import is
        // sent.
        const state = readLegacyImport(tenantId)
        const clientRequestId = requestIdFor(state, actor, fileSha256, retryUncertain)
        const { name: fileName, size: fileSize, lastModified: fileLastModified } = file
        const facts = { clientRequestId, fileName, fileSize, fileLastModified, fileSha256 }
        // The note has to exist before the request leaves, or a page closed midway would lose the
        // id. On a retry the pending note already holds the same id and digest, and stays as it
        // is.
        const isNoted =
          state.status !== 'none' || writeLegacyImport(tenantId, { status: 'pending', actorScope: actor, ...facts })
        if (!isNoted) throw new Error('无法保存导入待核对状态，未发送请求。请检查浏览器存储后重试。')

        const projectId = await send(file, { tenantId, clientRequestId }, fence).catch((error: unknown) => {
          // A changed session is reported ahead of whatever error came with it.
          assertSame()
          // The connection has broken, and the browser's sentence on that is in English.
          if (error instanceof TypeError) return ''
          throw error
        })
        assertSame()
        if (!projectId)
          throw new Error('无法确认导入结果。请刷新项目列表核实；确认未创建项目后，才能解除本地保护并重试。')
        const receipt = { status: 'succeeded', actorScope: actor, projectId } as const
        // When the receipt cannot be stored, the pending note stays, and the next attempt meets it
        // as an uncertain import.
        return { projectId, receiptPersisted: writeLegacyImport(tenantId, receipt) }
      })
    },

    getLegacyWebArchiveImportState({ tenantId }) {
      try {
        // An import reads the note itself and fails if it cannot, so answering "none" after a
        // failed read lets no import through.
        return readLegacyImport(tenantId)
      } catch {
        return { status: 'none' }
      }
    },

    // Pending also covers notes that could not be understood. Without the author's word that no
    // project exists, the note is not even read.
    resolveLegacyWebArchiveImportUncertain: async ({ tenantId }, hasNoProject) =>
      hasNoProject && forget(tenantId, ({ status }) => status === 'pending'),
    // The id must match the receipt, so a page that still shows an older result cannot clear a
    // newer one.
    acknowledgeLegacyWebArchiveImportSucceeded: async ({ tenantId }, projectId) =>
      forget(tenantId, (state) => state.status === 'succeeded' && state.projectId === projectId),
  } satisfies WebMembers
}
