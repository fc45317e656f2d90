import { createWebPlatformAdapter } from './adapter'

interface Sent {
  path: string
  method: string
  body: unknown
}

/** An adapter whose backend answers by path. A number is a refusal with that status. */
export function withBackend(answers: Record<string, unknown>) {
  const sent: Sent[] = []
  const api = createWebPlatformAdapter({
    async fetchImpl(path, { method = 'GET', body }) {
      sent.push({ path, method, body: typeof body === 'string' ? JSON.parse(body) : body })
      const answer = await answers[path.split('?')[0] ?? '']
      return typeof answer === 'number' ? new Response('{}', { status: answer }) : Response.json(answer ?? {})
    },
  })
  return { api, sent }
}
