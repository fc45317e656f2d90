// Held once for the interface: an upload or download goes on, and is not begun twice, when the page is left.
import type { Confirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { collectReferenceAssetDocuments, type ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { remoteDocumentIdOf } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { DeconstructionCatalogEntry, DeconstructionUploadResult } from '@shared/reference-library/cloud-types'
import { errorMessage, nowIso } from '@shared/values'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { refreshAdaptationRunSummaries } from '../adaptation-runs'
import { selectReferenceAsset } from '../selection'
import { downloadedDocuments, isBookOf } from './downloaded-documents'
import { fetchTextOfRun, restorePackagedRun } from './restore-run'

export type CloudMessages = Record<'success' | 'warning' | 'error', (text: string) => unknown>

/**
 * Entries without a title are shown by their id.
 */
const titleOf = ({ title, cloudBookId }: DeconstructionCatalogEntry) => title || cloudBookId

/**
 * Goes onto the work and onto each document that was sent. fingerprintSyncedAt is added only when
 * a fingerprint was the reason and the cloud has one; otherwise the spread adds nothing and an
 * earlier value in the metadata stays.
 */
function remoteMetadata(uploaded: DeconstructionUploadResult, reason: 'manual' | 'fingerprint') {
  const now = nowIso()
  return {
    remoteBookId: uploaded.cloudBookId,
    remoteHash: uploaded.contentHash,
    hasOriginalAttachment: uploaded.originalUploaded,
    originalAttachmentHash: uploaded.originalHash,
    originalAttachmentSize: uploaded.originalSize,
    hasFingerprint: uploaded.hasFingerprint,
    fingerprintCount: uploaded.fingerprintCount,
    cloudSyncedAt: now,
    ...(reason === 'fingerprint' && uploaded.hasFingerprint && { fingerprintSyncedAt: now }),
  }
}

/** A work that came with an adaptation goes up as a book of its own, or it would replace the one that has the run. */
function withoutAdaptation(work: ReferenceWork): ReferenceWork {
  // Destructuring takes the flag out of a copy, and the given work is left as it is. A work
  // without the flag comes back itself, with the remoteBookId it has.
  const { adaptationAssetPackage, ...metadata } = work.metadata
  return adaptationAssetPackage ? { ...work, metadata: { ...metadata, remoteBookId: '' } } : work
}

/**
 * Refreshing, downloading, uploading by hand and taking down each have a guard of their own, so an
 * upload may run beside a download. Hence the actions read the app store again after they have
 * waited.
 */
export const useCloudLibrary = defineStore('reference-cloud-library', () => {
  const store = useAppStore()
  const catalog = shallowRef<readonly DeconstructionCatalogEntry[]>([])
  const isLoading = ref(false)
  const error = ref('')
  /** Ids of what is under way, empty when nothing is. */
  const downloadingBookId = ref('')
  const uploadingAssetId = ref('')
  const deletingBookId = ref('')

  /** With `messages` the author has asked for it, and is told. */
  async function refreshCloudCatalog(messages?: CloudMessages): Promise<void> {
    // A call during a refresh returns at once, without waiting for it and without a message.
    if (isLoading.value) return
    isLoading.value = true
    error.value = ''
    try {
      const answer = await platformApi.fetchDeconstructionCloudCatalog()
      if (!answer.success) throw new Error(answer.error)
      catalog.value = answer.catalog
      messages?.success('云端拆书库已刷新')
    } catch (cause) {
      // The failure is kept in error and not told through messages; the old catalog stays.
      error.value = errorMessage(cause, '读取云端拆书库失败')
    } finally {
      isLoading.value = false
    }
  }

  /** Outdated ones would be read beside their successors, but they may also be all that is left. */
  async function offerToRemove(withdrawn: readonly KnowledgeDocument[], title: string, confirm: Confirm) {
    // With nothing withdrawn the question is not asked.
    const isAgreed =
      withdrawn.length > 0 &&
      (await confirm({
        title: '云端已经删去的文档',
        content: `《${title}》的上传者删去了 ${withdrawn.length} 篇你以前获取的文档。本机也删去吗？`,
        positiveText: '删去',
        negativeText: '保留',
        danger: true,
      }))
    if (!isAgreed) return
    const ids = new Set(withdrawn.map(({ id }) => id))
    // What was made here meanwhile in the place of one of them is the author's own.
    const outdated = store.knowledgeDocuments.filter(({ id, metadata }) => ids.has(id) && metadata.downloadedAt)
    store.removeKnowledgeDocuments(outdated.map(({ id }) => id))
  }

  async function downloadCloudAsset(
    entry: DeconstructionCatalogEntry,
    messages: CloudMessages,
    confirm: Confirm,
  ): Promise<void> {
    if (downloadingBookId.value) return
    // Set before the first await, so a second call finds it. It stays set until the question about
    // withdrawn documents is answered, as finally runs last.
    downloadingBookId.value = entry.cloudBookId
    try {
      const answer = await platformApi.downloadDeconstructionCloudPackage(entry.cloudBookId)
      if (!answer.success) throw new Error(answer.error)
      // Comes before the store is written: when the run cannot be kept this throws, and neither
      // work nor documents are taken in.
      const hasRun = await restorePackagedRun(answer.result)
      const { referenceWork } = answer.result
      // From here to the merge nothing is awaited, so what downloadedDocuments compares is still
      // what gets replaced.
      const held = store.referenceWorks.find(({ id }) => id === referenceWork.id)
      const { documents, newerHere, withdrawn } = downloadedDocuments(answer.result, store.knowledgeDocuments, held)
      // What the work says of itself goes with its newest documents.
      const isKept = held && (newerHere > 0 || !isBookOf(held, answer.result))
      // Left out when the library holds newer documents of the work, or when the id belongs to
      // another book here. The documents are merged in either case.
      if (!isKept) store.upsertReferenceWork(referenceWork)
      store.mergeKnowledgeDocuments(documents)
      selectReferenceAsset(referenceWork.id)
      if (hasRun) {
        void refreshAdaptationRunSummaries()
        // Awaited, so a warning about the missing text comes before the success message. The
        // summaries above are not waited for.
        await fetchTextOfRun(answer.result, entry.cloudBookId, messages.warning)
      }
      const kept = newerHere > 0 ? `；本机有 ${newerHere} 篇文档比云端的新，已保留` : ''
      messages.success(`已获取《${titleOf(entry)}》${kept}${hasRun ? '，可继续改编拆书。' : ''}`)
      await offerToRemove(withdrawn, titleOf(entry), confirm)
    } catch (cause) {
      messages.error(errorMessage(cause, '下载云端拆书包失败'))
    } finally {
      downloadingBookId.value = ''
    }
  }

  /** Writes what the cloud answered beside what was edited here during the upload. */
  function markAsUploaded(asset: ReferenceAssetLibrary, sentIds: ReadonlySet<string>, remote: object): void {
    // Looked up anew, since the upload took time; a work that was deleted meanwhile is not brought
    // back.
    const work = store.referenceWorks.find(({ id }) => id === asset.id)
    // For a flagged work, withoutAdaptation clears the flag and the old book id, then remote puts
    // in the new one. Edited fields such as notes come from the current work.
    if (work) store.upsertReferenceWork({ ...work, metadata: { ...withoutAdaptation(work).metadata, ...remote } })
    const marked = (document: KnowledgeDocument) => {
      const remoteDocumentId = remoteDocumentIdOf(document)
      return { ...document, metadata: { ...document.metadata, ...remote, remoteDocumentId } }
    }
    // Those that came meanwhile go along as they are: the merge would take them for older versions of the others.
    const current = collectReferenceAssetDocuments(asset, store.knowledgeDocuments, store.referenceWorks)
    store.mergeKnowledgeDocuments(current.map((each) => (sentIds.has(each.id) ? marked(each) : each)))
  }

  /** Answers whether the work is in the cloud now. */
  async function syncReferenceAssetToCloud(
    asset: ReferenceAssetLibrary,
    messages: CloudMessages,
    reason: 'manual' | 'fingerprint' = 'manual',
  ): Promise<boolean> {
    const referenceWork = store.referenceWorks.find(({ id }) => id === asset.id)
    if (!referenceWork) {
      messages.warning(`未找到《${asset.title}》的参考作品档案，无法同步云端。`)
      return false
    }
    // Kept as sent: their ids decide later which documents are marked, whatever was added to the
    // library by then.
    const knowledgeDocuments = collectReferenceAssetDocuments(asset, store.knowledgeDocuments, store.referenceWorks)
    if (knowledgeDocuments.length === 0) {
      messages.warning(`《${asset.title}》没有可同步的拆书文档。`)
      return false
    }
    try {
      const answer = await platformApi.submitDeconstructionCloudPackage({
        referenceWork: withoutAdaptation(referenceWork),
        knowledgeDocuments,
      })
      if (!answer.success) throw new Error(answer.error)
      const sentIds = new Set(knowledgeDocuments.map(({ id }) => id))
      markAsUploaded(asset, sentIds, remoteMetadata(answer.result, reason))
    } catch (cause) {
      messages.warning(errorMessage(cause, '同步云端拆书包失败'))
      return false
    }
    // Called without messages, so a refresh that works is not announced. One that fails only fills
    // error, and the answer is still true.
    await refreshCloudCatalog()
    return true
  }

  async function handleManualCloudUpload(asset: ReferenceAssetLibrary, messages: CloudMessages): Promise<void> {
    // The guard is here and not in syncReferenceAssetToCloud, so whoever calls that one directly
    // neither sets uploadingAssetId nor is held back by it.
    if (uploadingAssetId.value) return
    uploadingAssetId.value = asset.id
    try {
      const isSynced = await syncReferenceAssetToCloud(asset, messages)
      if (isSynced) messages.success(`已上传《${asset.title}》到云端拆书库。`)
    } finally {
      uploadingAssetId.value = ''
    }
  }

  /** Copies that were fetched before stay with those who have them. */
  async function deleteCloudAsset(
    entry: DeconstructionCatalogEntry,
    messages: CloudMessages,
    confirm: Confirm,
  ): Promise<void> {
    const { cloudBookId } = entry
    const isMeant = await confirm({
      title: '下架云端拆书包',
      content: `确认下架《${titleOf(entry)}》吗？未下载用户将不再看到它，已下载用户本地不受影响。`,
      positiveText: '下架',
      danger: true,
    })
    // Checked after the question, because another take-down may have begun while it was open.
    if (!isMeant || deletingBookId.value) return
    deletingBookId.value = cloudBookId
    try {
      const answer = await platformApi.deleteDeconstructionCloudBook(cloudBookId)
      if (!answer.success) throw new Error(answer.error)
      // Filters the catalog as it is now, which a refresh may have replaced since the question was
      // asked.
      catalog.value = catalog.value.filter((each) => each.cloudBookId !== cloudBookId)
      messages.success(`已下架《${titleOf(entry)}》`)
    } catch (cause) {
      messages.error(errorMessage(cause, '下架失败'))
    } finally {
      deletingBookId.value = ''
    }
  }

  return {
    catalog,
    isLoading,
    error,
    downloadingBookId,
    uploadingAssetId,
    deletingBookId,
    refreshCloudCatalog,
    downloadCloudAsset,
    syncReferenceAssetToCloud,
    handleManualCloudUpload,
    deleteCloudAsset,
  }
})
