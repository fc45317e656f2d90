import { Refusal } from '../http'
import type { Route } from '../route'
import { sampleTrendsFiles } from '../trends/feed'

const ROOT = '/trends/'

/** The rank trend feed, with sample boards. Like the real one it is open to everybody. */
export function trendsRoutes(): Route[] {
  return [
    {
      method: 'GET',
      path: `${ROOT}.*`,
      open: true,
      async handle({ request: { path }, answer }) {
        const file = sampleTrendsFiles().get(path.slice(ROOT.length))
        if (!file) throw new Refusal(404, '示例榜单没有这个文件')
        await answer.json(file)
      },
    },
  ]
}
