import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { asText } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'
import type { OfferedDownload, WebRoute } from './backend'

interface Offer {
  accountId: string
  path: string
}

/** What the host has saved where it would have asked for a place: the browser fetches it once, and then it goes. */
export function createDownloads() {
  const offers = new Map<string, Offer>()

  const route: WebRoute = {
    method: 'GET',
    path: '/exports',
    async handle({ account, request, answer }) {
      const exportId = asText(request.query.get('exportId'))
      const offer = offers.get(exportId)
      if (offer?.accountId !== account.id) throw new Refusal(404, '下载已过期，请重新导出')
      offers.delete(exportId)
      const name = encodeURIComponent(basename(offer.path)).replaceAll("'", '%27')
      const headers = { 'content-disposition': `attachment; filename*=UTF-8''${name}`, 'cache-control': 'no-store' }
      try {
        await answer.stream(200, 'application/octet-stream', createReadStream(offer.path), headers)
      } finally {
        await rm(dirname(offer.path), { recursive: true, force: true })
      }
    },
  }

  return {
    route,
    /** `path` is one of a call's `savedFiles`. */
    offer(account: Account, path: string): OfferedDownload {
      const exportId = randomUUID()
      offers.set(exportId, { accountId: account.id, path })
      return { exportId, downloadUrl: `/api/vq-web/exports?exportId=${exportId}` }
    },
  }
}
