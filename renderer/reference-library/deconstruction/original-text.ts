import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { nowIso, trimmedText } from '@shared/values'
import { whileAssetBusy } from '../asset-marks'
import { updateReferenceWorkMetadata } from './library-writes'
import type { RunMessages } from './messages'

interface Wish {
  /** Whether a text that was read is worth anything. */
  isUsable(text: string): boolean
  /** Why there is no text, where the host does not say. */
  missing: string
  /** The text was fetched and still cannot be read. By default the host's reason. */
  unreadable?: string
}

interface Read {
  text: string
  error: string
}

async function readStored(workId: string): Promise<Read> {
  const answer = await platformApi.readReferenceNovelText(workId)
  return answer.success ? { text: answer.content, error: '' } : { text: '', error: answer.error ?? '' }
}

/** What the asset's first document or the work itself says of the copy in the cloud. */
function cloudOriginalOf({ id, primaryDocument }: ReferenceAssetLibrary) {
  const work = useAppStore().referenceWorks.find((each) => each.id === id)
  const sources = [primaryDocument?.document.metadata ?? {}, work?.metadata ?? {}]
  const first = (key: string) => sources.map((metadata) => trimmedText(metadata[key])).find(Boolean) ?? ''
  const exists = sources.some(({ hasOriginalAttachment }) => hasOriginalAttachment === true)
  const cloudBookId = first('remoteBookId')
  return exists && cloudBookId ? { cloudBookId, expectedHash: first('originalAttachmentHash') } : undefined
}

/** The raw text of a work, fetched from the cloud first where this machine has none. Fails with a sentence. */
export async function readOriginalText(
  asset: ReferenceAssetLibrary,
  messages: RunMessages,
  wish: Wish,
): Promise<string> {
  const stored = await readStored(asset.id)
  if (wish.isUsable(stored.text)) return stored.text
  const cloudOriginal = cloudOriginalOf(asset)
  if (!cloudOriginal) throw new Error(stored.error || wish.missing)

  const notice = messages.loading(`正在获取《${asset.title}》的云端原文附件…`, { duration: 0 })
  try {
    return await whileAssetBusy('original', asset.id, async () => {
      const answer = await platformApi.downloadDeconstructionOriginal({ ...cloudOriginal, referenceWorkId: asset.id })
      if (!answer.success) throw new Error(answer.error || '获取云端原文附件失败')
      updateReferenceWorkMetadata(asset.id, { originalDownloadedAt: nowIso() })
      const fetched = await readStored(asset.id)
      if (wish.isUsable(fetched.text)) return fetched.text
      throw new Error(wish.unreadable ?? (fetched.error || wish.missing))
    })
  } finally {
    notice.destroy()
  }
}
