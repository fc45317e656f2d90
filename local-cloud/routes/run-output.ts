import { makeThumbnail, thumbnailDataUrl } from '@main/assets/worker/make-thumbnail'
import { imageBase64FromDataUrl } from '@main/cloud/images/image-data'
import { isImageDataUrl } from '@shared/images/references'
import { asText, recordList, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { type Route, route } from '../route'

/**
 * The local cloud has no media store, so a link stays what it is. An inline picture becomes its preview:
 * whole, its megabytes would travel with every save of the run's project.
 */
async function archiveMedia(media: UnknownRecord): Promise<UnknownRecord> {
  if (!isImageDataUrl(media.url)) return media
  const bytes = Buffer.from(imageBase64FromDataUrl(asText(media.url)), 'base64')
  return { ...media, url: await makeThumbnail(bytes).then(thumbnailDataUrl) }
}

export function runOutputRoutes(): Route[] {
  return [
    route('POST', '/api/desktop/ai-run-output', async ({ request, answer }) => {
      const { text, structuredJson, media } = request.body
      if (!Array.isArray(media)) throw new Refusal(400, '缺少 media 列表')
      const archived = await Promise.all(recordList(media).map(archiveMedia))
      await answer.json({ output: { text, structuredJson, media: archived } })
    }),
  ]
}
