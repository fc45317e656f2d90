/*
 * Reads and edits the list of cloud picture references stored with a chapter, and answers the
 * requests itself. A read loads the chapter's associations and adds a revision noted for the list.
 * A change merges one reference into the loaded list, sends the complete associations back as a
 * workspace mutation and answers with the new revision.
 */
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { normalizeCloudAssetRefs } from '@shared/images/associations'
import type { ChapterCloudAssetRef } from '@shared/images/types'
import type { ChapterAssetAssociationMutation } from '@shared/mutations/types'
import { asRecord, nowIso, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import type { WebRequest } from './backend'
import type { ChapterTexts } from './chapter-texts'

/** The pictures of the team's library that an episode refers to. Browsers change them one by one. */
export function createEpisodeImages(texts: Pick<ChapterTexts, 'note'>) {
  const queue = createKeyedSerialQueue()

  async function readOverrides({ call }: WebRequest, episode: ChapterAddress) {
    const { answer } = await call('readChapterAssetAssociations', episode)
    if (!answer.success) throw new Refusal(404, answer.error ?? '章节不存在')
    return answer.result
  }

  /** The revision rises with every change of the list. */
  function stateOf(
    { account }: WebRequest,
    { projectId, chapterId }: ChapterAddress,
    cloudAssetRefs: ChapterCloudAssetRef[],
  ) {
    // The list is noted as its JSON text, so a different order of the same references counts as
    // another list.
    const list = JSON.stringify(cloudAssetRefs)
    return { cloudAssetRefs, associationRevision: texts.note(account, projectId, `${chapterId}/cloud-images`, list) }
  }

  return {
    async read(request: WebRequest, episode: ChapterAddress): Promise<void> {
      const { cloudAssetRefs } = await readOverrides(request, episode)
      const state = stateOf(request, episode, cloudAssetRefs)
      await request.answer.json({ success: true, result: { ...episode, ...state, webEnabled: true } })
    },

    /** `cloudImageChange` names a medium. Its reference takes the place of the one that the episode has, if any. */
    async change(request: WebRequest, mutation: ChapterAssetAssociationMutation): Promise<void> {
      const { projectId, entityId: chapterId } = mutation
      const { mediaId, reference } = asRecord(asRecord(mutation.payload).cloudImageChange)
      const medium = trimmedText(mediaId)
      const added = normalizeCloudAssetRefs([reference])
      // A null reference is let through as a removal: the filter below drops the medium and no
      // replacement is named. Any other must survive normalising and name the same medium, so a
      // change for m1 with a reference to m2 gets 400.
      const isWhole = reference === null || added[0]?.cloudMediaId === medium
      if (!medium || !isWhole) throw new Refusal(400, '云图引用无效')

      // Reading, merging and writing must not interleave for one chapter of an account. Two
      // changes that began from the same list would each write it back without the other's
      // picture.
      await queue.run(`${request.account.id}\0${chapterId}`, async () => {
        const held = await readOverrides(request, { projectId, chapterId })
        const others = held.cloudAssetRefs.filter(({ cloudMediaId }) => cloudMediaId !== medium)
        const overrides = { ...held, cloudAssetRefs: normalizeCloudAssetRefs([...others, ...added]) }
        const payload = { chapterId, overrides, updatedAt: nowIso() }
        // The payload carries everything that was read, with only the list exchanged, and `base`
        // is the state it was made from.
        const { answer } = await request.call('mutateWorkspaceBatch', {
          mutations: [{ ...mutation, payload, base: held }],
        })
        // A failed mutation is handed on as it came, before any revision is noted for a list that
        // was not stored.
        if (!answer.success) return request.answer.json(answer)
        const state = stateOf(request, { projectId, chapterId }, overrides.cloudAssetRefs)
        await request.answer.json({ success: true, receipt: { ...answer.receipt, ...state } })
      })
    },
  }
}
