import { Refusal } from '../http'
import type { IpFeedShelf } from '../ip-feed/shelf'
import type { Route } from '../route'

const FEED = '/plotvane/ip-monitor/feed/v1'

/** Plain files for everyone, as an object storage serves them. */
export function ipFeedRoutes(shelf: IpFeedShelf): Route[] {
  return [
    {
      method: 'GET',
      path: `${FEED}/latest.json`,
      open: true,
      handle: ({ request: { headers }, answer }) => answer.json(shelf.catalogue(`http://${headers.host}`)),
    },
    {
      method: 'GET',
      path: `${FEED}/objects/:name`,
      open: true,
      async handle({ request: { path }, answer }) {
        const bytes = shelf.fileAt(path)
        if (!bytes) throw new Refusal(404, '没有这个文件')
        await answer.send(200, 'application/gzip', bytes, { 'content-length': String(bytes.length) })
      },
    },
  ]
}
