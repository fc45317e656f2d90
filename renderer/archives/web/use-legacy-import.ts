/*
 * Imports a small archive in one call and guards against creating the project twice. The state
 * read from the platform is none, pending or succeeded, and it decides whether `submit` may send;
 * a pending import goes out again only as an explicit retry. After a failure the state is read
 * anew, since the outcome may be uncertain. `releaseUncertainImport` ends a pending state and
 * `acknowledgeSucceededImport` a succeeded one, and storage events bring in what other tabs did.
 */
import { platformApi } from '@renderer/platform/api'
import { errorMessage } from '@shared/values'
import {
  type ArchiveMigrationSpace,
  fitsLegacyWebArchive,
  type LegacyImportState,
} from '@shared/web-edition/archive-migration'
import { computed, onBeforeUnmount, reactive, ref, shallowRef } from 'vue'

const PENDING = '该空间有一次导入待核对。请使用内容完全相同的归档重试；若由其他账号发起，请由原账号核实处理。'
const MADE = '云端项目已确认创建；本地保护尚未清理'

/** The import of a small archive. It is never sent twice without the author's word. */
export function useLegacyImport(
  space: () => ArchiveMigrationSpace,
  tell: { imported(projectId: string): void; busy(isBusy: boolean): void },
) {
  // A platform without this method counts as having no earlier import.
  const readState = (): LegacyImportState => platformApi.getLegacyWebArchiveImportState?.(space()) ?? { status: 'none' }

  const file = shallowRef<File>()
  const consent = ref(false)
  const busy = ref(false)
  const error = ref('')
  const state = shallowRef(readState())
  const verifiedNoProject = ref(false)
  const cleanupWriteFailed = ref(false)

  const isValidFile = computed(() => file.value !== undefined && fitsLegacyWebArchive(file.value))
  /** A record of an older form lacks what a second sending needs. */
  const isRetryable = computed(
    () => state.value.status === 'pending' && Boolean(state.value.clientRequestId && state.value.fileSha256),
  )

  // Messages and confirmations belong to the state that is being left, so they go with it. The
  // chosen file and the consent stay.
  function settle(next: LegacyImportState = { status: 'none' }): void {
    state.value = next
    error.value = ''
    verifiedNoProject.value = false
    cleanupWriteFailed.value = false
  }

  function choose(chosen: File): void {
    file.value = chosen
    consent.value = false
    verifiedNoProject.value = false
    error.value = fitsLegacyWebArchive(chosen) ? '' : '请选择非空且不超过 24 MiB 的 Web v2 归档。'
  }

  /** Why the import may not go out now. */
  function obstacle(retryUncertain: boolean): string {
    if (state.value.status === 'succeeded') return `上次导入已确认成功（项目 ${state.value.projectId}），不能重试。`
    const isPending = state.value.status === 'pending'
    // The kind of sending has to fit the state. With a pending import, a plain sending is refused;
    // with none, a retry is refused. A retry of a pending one passes only if its record holds both
    // the request id and the file hash.
    return isPending !== retryUncertain || (retryUncertain && !isRetryable.value) ? PENDING : ''
  }

  async function submit(retryUncertain: boolean): Promise<void> {
    const chosen = file.value
    const send = platformApi.importLegacyWebArchive
    if (busy.value || !chosen || !isValidFile.value || !consent.value || !send) return
    // Read again right before the decision, because another tab may have started or finished an
    // import since the state was last shown.
    state.value = readState()
    error.value = obstacle(retryUncertain)
    if (error.value) return
    const held = space()
    busy.value = true
    tell.busy(true)
    try {
      const { projectId, receiptPersisted } = await send(held, chosen, { retryUncertain })
      // The state has to be set before `openImported`, which takes the project id from it.
      state.value = { status: 'succeeded', projectId }
      cleanupWriteFailed.value = !receiptPersisted
      // Without a stored receipt the project exists all the same, but it is not opened by itself:
      // the flag stays up and the author can act on it first.
      if (receiptPersisted) openImported()
    } catch (cause) {
      error.value = errorMessage(cause, '旧小包导入失败。')
      // The record tells whether the failed call left an import pending, which then blocks a plain
      // second sending.
      state.value = readState()
      consent.value = false
    } finally {
      busy.value = false
      tell.busy(false)
    }
  }

  async function releaseUncertainImport(): Promise<void> {
    // Nothing is released until the author has confirmed that no project was created.
    if (!verifiedNoProject.value || state.value.status !== 'pending') return
    try {
      const isCleared = await platformApi.resolveLegacyWebArchiveImportUncertain?.(space(), true)
      if (!isCleared) state.value = readState()
      // Another tab may have been quicker.
      if (isCleared || state.value.status === 'none') settle()
      else error.value = '无法清除本地待核对标记；可能仍有其他标签页或存储问题。请勿重试。'
    } catch (cause) {
      error.value = errorMessage(cause, '无法解除本地待核对保护；请勿重试。')
      state.value = readState()
    }
  }

  async function acknowledgeSucceededImport(): Promise<void> {
    if (state.value.status !== 'succeeded') return
    const { projectId } = state.value
    try {
      // A cleared mark ends the succeeded state. If it was not cleared, the state is read again,
      // and finding none is just as good.
      const isCleared = await platformApi.acknowledgeLegacyWebArchiveImportSucceeded?.(space(), projectId)
      if (!isCleared) state.value = readState()
      if (isCleared || state.value.status === 'none') settle()
      else error.value = '云端已确认项目创建成功，但本地保护标记未能清除。请勿重试；可检查浏览器存储后再确认清理。'
    } catch (cause) {
      // Whatever went wrong here, the project exists, so the message says that first and warns
      // against sending again.
      error.value = cause instanceof Error ? `${MADE}：${cause.message} 请勿重试。` : `${MADE}。请勿重试。`
      state.value = readState()
    }
  }

  function openImported(): void {
    // The id belongs to the space it was imported into. If that space is no longer current,
    // nothing opens and the state stays succeeded.
    if (state.value.status !== 'succeeded' || !platformApi.isArchiveMigrationSpaceCurrent?.(space())) return
    tell.imported(state.value.projectId)
  }

  function onStorage({ storageArea }: StorageEvent): void {
    // Browsers send this event to the other documents of the origin, not to the one that wrote, so
    // it tells of other tabs. Changes of `sessionStorage` are ignored.
    if (storageArea !== localStorage) return
    const next = readState()
    if (next.status === 'none') settle()
    else state.value = next
  }
  window.addEventListener('storage', onStorage)
  onBeforeUnmount(() => window.removeEventListener('storage', onStorage))

  return reactive({
    file,
    consent,
    busy,
    error,
    state,
    verifiedNoProject,
    cleanupWriteFailed,
    isValidFile,
    isRetryable,
    choose,
    submit,
    releaseUncertainImport,
    acknowledgeSucceededImport,
    openImported,
  })
}
