/*
 * Serves a JSON catalogue, made for the host that the request names, and the gzip files of the
 * feed.
 */
import { IP_FEED_PATH } from '@shared/ip-monitor/feed'
import { Refusal } from '../http'
import type { IpFeedShelf } from '../ip-feed/shelf'
import type { Route } from '../route'

/** Plain files for everyone, as an object storage serves them. */
export function ipFeedRoutes(shelf: IpFeedShelf): Route[] {
  return [
    {
      method: 'GET',
      path: `${IP_FEED_PATH}/latest.json`,
      open: true,
      handle: ({ request: { headers }, answer }) => answer.json(shelf.catalogue(`http://${headers.host}`)),
    },
    {
      method: 'GET',
      path: `${IP_FEED_PATH}/objects/:name`,
      open: true,
      async handle({ request: { path }, answer }) {
        // The lookup takes the whole request path, not the `:name` parameter.
        const bytes = shelf.fileAt(path)
        if (!bytes) throw new Refusal(404, '没有这个文件')
        // Gzip is given as the content type, not as a content encoding, so an HTTP client keeps
        // the bytes packed.
        await answer.send(200, 'application/gzip', bytes, { 'content-length': String(bytes.length) })
      },
    },
  ]
}
