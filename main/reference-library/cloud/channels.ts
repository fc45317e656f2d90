/*
 * Exposes the cloud's library to the app as channels. The handlers check whatever untyped argument
 * they get, hand it to one cloud object and answer with a `success` record, while bad input and
 * failed requests are thrown. Registering also hooks `bringOriginal` in before file reads, so a
 * text that was not fetched along with its book can still arrive when it is needed.
 */
import type { HostChannels } from '@main/channels/types'
import { requiredText } from '@main/support/required-text'
import { asRecord, isRecord, trimmedText } from '@shared/values'
import { createDeconstructionCloud, type DeconstructionCloud, type DeconstructionCloudDeps } from './client'

export function registerDeconstructionCloudChannels(
  channels: HostChannels,
  deps: DeconstructionCloudDeps,
): DeconstructionCloud {
  const cloud = createDeconstructionCloud(deps)
  deps.workspace.steps.add('shared-library', { beforeFileRead: cloud.bringOriginal })

  channels.handle('fetchDeconstructionCloudCatalog', async () => ({
    success: true,
    catalog: await cloud.fetchCatalog(),
  }))
  channels.handle('submitDeconstructionCloudPackage', async (work) => {
    const { referenceWork, knowledgeDocuments } = asRecord(work)
    if (!isRecord(referenceWork) || !Array.isArray(knowledgeDocuments)) throw new Error('缺少待上传的拆书包数据')
    return { success: true, result: await cloud.submit(work) }
  })
  channels.handle('downloadDeconstructionCloudPackage', async (cloudBookId) => {
    const id = requiredText(cloudBookId, '缺少云端拆书包 ID')
    return { success: true, result: await cloud.download(id) }
  })
  channels.handle('downloadDeconstructionOriginal', async (request) => {
    const { cloudBookId, referenceWorkId, expectedHash } = asRecord(request)
    const refusal = '缺少云端 ID 或本地参考作品 ID'
    // The hash may be left out: with a blank one `keepOriginal` stores the text without comparing.
    // Either id missing ends the call before a request is made.
    const result = await cloud.downloadOriginal({
      cloudBookId: requiredText(cloudBookId, refusal),
      referenceWorkId: requiredText(referenceWorkId, refusal),
      expectedHash: trimmedText(expectedHash),
    })
    return { success: true, result }
  })
  channels.handle('deleteDeconstructionCloudBook', async (cloudBookId) => {
    await cloud.remove(requiredText(cloudBookId, '缺少云端拆书包 ID'))
    return { success: true }
  })
  return cloud
}
