import { Refusal } from '../http'
import type { Route } from '../route'

/** The local cloud has no media store, so an output's links stay what they are. */
export function runOutputRoutes(): Route[] {
  return [
    {
      method: 'POST',
      path: '/api/desktop/ai-run-output',
      async handle({ request, answer }) {
        const { text, structuredJson, media } = request.body
        if (!Array.isArray(media)) throw new Refusal(400, '缺少 media 列表')
        await answer.json({ output: { text, structuredJson, media } })
      },
    },
  ]
}
