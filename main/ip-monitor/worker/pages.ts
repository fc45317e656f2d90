import { type Deferred, deferred } from '@shared/async/waits'
import { parseJson } from '@shared/values'
import type { IpFetchResult, IpWorkerMessage } from '../messages'

/** The site's pages come through the parent, which holds the login. */
export function createPageRequests(post: (message: IpWorkerMessage) => void) {
  const pending = new Map<number, Deferred<string>>()
  let lastId = 0

  return {
    async read(url: string): Promise<unknown> {
      const id = ++lastId
      const page = deferred<string>()
      pending.set(id, page)
      post({ type: 'fetch', id, url })
      const body = parseJson(await page.promise)
      if (body === undefined) throw new Error('红果返回了非 JSON 数据，请检查登录状态')
      return body
    },
    settle({ id, text, error }: IpFetchResult): void {
      const page = pending.get(id)
      pending.delete(id)
      if (error === undefined) page?.resolve(text)
      else page?.reject(new Error(error))
    },
    failAll(message: string): void {
      for (const page of pending.values()) page.reject(new Error(message))
      pending.clear()
    },
  }
}
