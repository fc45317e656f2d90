// The coding agent's line to the writing model.
import { randomBytes } from 'node:crypto'
import type { CloudModelLists } from '@shared/cloud/types'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { loopbackUrl } from '../listen'
import { type Route, route } from '../route'
import type { WritingResponder } from './writing'

const PROXY_PATH = '/api/desktop/agents/codex'
const TOKEN_MS = 3600_000

/** `changes` goes over the agent's part of every bootstrap answer. */
export function agentRoutes(models: CloudModelLists, respond: WritingResponder, changes: UnknownRecord): Route[] {
  const expiryOfToken = new Map<string, number>()

  function openLine(modelKey: string, port: number) {
    const entry = models.llm.find(({ value }) => value === modelKey)
    if (entry?.writing?.protocol !== 'responses') return { enabled: false }
    const sessionToken = `agent-${randomBytes(24).toString('base64url')}`
    const expiry = Date.now() + TOKEN_MS
    expiryOfToken.set(sessionToken, expiry)
    return {
      enabled: true,
      proxyBaseUrl: loopbackUrl(port) + PROXY_PATH,
      sessionToken,
      defaultModel: modelKey.replace(/^.*::/, ''),
      expiresAt: new Date(expiry).toISOString(),
      selectedModelKey: modelKey,
    }
  }

  return [
    route('POST', '/api/desktop/agents/bootstrap', async ({ request: { body, port }, answer }) => {
      const { modelKey } = asRecord(asRecord(body.selections).codex)
      await answer.json({ agents: { codex: { ...openLine(trimmedText(modelKey), port), ...changes } } })
    }),
    {
      method: 'POST',
      path: `${PROXY_PATH}/responses`,
      open: true,
      async handle({ request, answer }) {
        const token = trimmedText(request.headers.authorization).replace(/^Bearer /, '')
        if ((expiryOfToken.get(token) ?? 0) < Date.now()) throw new Refusal(401, '编码代理的令牌无效或已过期')
        const { body } = request
        await respond({ ...request, body: { requestBody: body } }, answer, body, { isStreamed: body.stream === true })
      },
    },
  ]
}
