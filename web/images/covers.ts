/*
 * Moves single pictures between the author's machine and the backend. A cover goes up from the
 * file chooser as a form upload; saved covers and character templates come down through a download
 * that the browser carries out. A success there means that the download was started, not that the
 * file has been written.
 */
import { asRecord, trimmedText } from '@shared/values'
import type { WebContext } from '../core/context'
import { pickScopedBrowserFiles } from '../files/choose-files'
import { downloadBrowserDataUrl, downloadBrowserPath } from '../files/downloads'
import type { WebMembers } from '../members'
import { ASSETS } from './generation'
import { isUsableImageRef } from './references'

const NOT_DOWNLOADED = 'Browser download is unavailable for this image'

/** Pictures that the author's machine gives, or is given. */
export function createCoverMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, captureFence, dataOf, failed, failure } = context

  return {
    async pickCoverImage() {
      const fence = captureFence()
      // Sets canceled to false, so that the page does not take an error for a chooser the author
      // closed.
      const refuse = (error: unknown) => ({ canceled: false, ...failed(error) })
      try {
        const [file] = await pickScopedBrowserFiles(context, fence, { accept: 'image/*' })
        // No file here means a closed chooser, since pickScopedBrowserFiles throws when the
        // chooser could not open.
        if (!file) return { success: true, canceled: true, filePath: '', dataUrl: '' }
        const body = new FormData()
        body.append('file', file)
        const answer = await readRawJson(await rawRequest(`${ASSETS}/upload`, { method: 'POST', body }, fence), fence)
        const { url, dataUrl, filePath, mediaId } = asRecord(dataOf(answer))
        const image = [url, dataUrl, filePath].find(isUsableImageRef)?.trim()
        if (!image) return refuse('Cover upload returned no image URL')
        // Prefers an address to the picture's data, and falls back on image, which is known to be
        // there, so the path is not left empty.
        const place = trimmedText(url) || trimmedText(filePath) || image
        return { success: true, canceled: false, filePath: place, dataUrl: image, ...(Boolean(mediaId) && { mediaId }) }
      } catch (error) {
        return refuse(error)
      }
    },

    async saveCoverImage(payload) {
      const { projectId } = asRecord(payload)
      const billed = typeof projectId === 'string' ? projectId : undefined
      // The action comes after the payload, so that no field of the payload can replace it.
      const answer = await request(ASSETS, 'POST', { ...payload, action: 'saveCoverImage' }, billed)
      if (!answer.ok) return failure(answer)
      const { fileName, filePath, downloadUrl, dataUrl } = asRecord(dataOf(answer.data))
      const name = trimmedText(fileName) || trimmedText(payload.defaultFileName) || 'cover.png'
      const path = trimmedText(downloadUrl)
      // Once the backend names a path, only that path is tried: if it is refused, the save fails
      // and does not turn to the data link.
      const hasStarted = path
        ? downloadBrowserPath(name, path)
        : downloadBrowserDataUrl(name, trimmedText(dataUrl) || payload.dataUrl)
      if (!hasStarted) return failed(NOT_DOWNLOADED)
      return { success: true, canceled: false, filePath: trimmedText(filePath) || path || name }
    },

    async downloadCharacterTemplateImage({ templateId, imageIndex }) {
      const action = 'downloadCharacterTemplateImage'
      const answer = await request(ASSETS, 'POST', { action, templateId, imageIndex })
      if (!answer.ok) return failure(answer)
      const { downloadUrl } = asRecord(dataOf(answer.data))
      if (!downloadBrowserPath('character-template.png', trimmedText(downloadUrl))) return failed(NOT_DOWNLOADED)
      return { success: true, cancelled: false }
    },
    copyCharacterTemplateImage: async () =>
      failed('网页版暂不支持直接复制角色模板图片到系统剪贴板，请使用下载图片功能。'),
  } satisfies WebMembers
}
