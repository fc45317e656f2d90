import { expect, it } from 'vitest'
import { buildAiRunDiagnostic, buildRunMeta } from './run-meta'
import { normalizeAiRunOutput } from './run-output'

const cyclic: Record<string, unknown> = {}
cyclic.self = cyclic
const picture = 'https://example.test/a.PNG?size=2'

it.each([
  [{ content: '正文', summary: '更长的一段摘要' }, { text: '正文' }],
  [{ memo: { goal: 1 } }, { structuredJson: '{\n  "memo": {\n    "goal": 1\n  }\n}' }],
  [
    { first: picture, second: picture, metadata: { url: 'https://example.test/b.png' }, expires_at: '明天' },
    { media: [{ kind: 'image', url: picture, mimeType: 'image/*' }], expiresAt: '明天' },
  ],
  [
    { url: 'https://example.test/a.ogg', mime_type: 'audio/ogg', title: '旁白' },
    { media: [{ kind: 'audio', url: 'https://example.test/a.ogg', mimeType: 'audio/ogg', title: '旁白' }] },
  ],
  [{ content: 'https://example.test/a.png 是封面' }, { text: 'https://example.test/a.png 是封面' }],
  [cyclic, undefined],
])('shows of a result its text, its media or its JSON (%#)', (result, view) => {
  expect(normalizeAiRunOutput(result)).toEqual(view)
})

it.each([
  [{ status: 429 }, { source: 'provider', statusCode: 429 }],
  [
    new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } }),
    { source: 'network', errorName: 'TypeError', errorCode: 'ECONNRESET' },
  ],
  [{ code: 'not a code' }, { source: 'unknown' }],
])('tells where a failure came from (%#)', (error, expected) => {
  expect(buildAiRunDiagnostic(error, 'model-or-response')).toEqual({ stage: 'model-or-response', ...expected })
})

it('keeps a record small, and its duration sane', () => {
  const facts = {
    task: 't',
    projectId: 'p',
    settings: {},
    status: 'success' as const,
    finishedAt: '2030-01-01T00:00:00Z',
  }
  const meta = buildRunMeta({ ...facts, startedAt: '2030-01-02T00:00:00Z', replyText: `  ${'字'.repeat(300)}` })
  expect(meta).toMatchObject({ durationMs: 0, responsePreview: '字'.repeat(240) })
  expect(buildRunMeta({ ...facts, startedAt: '昨天' })).not.toHaveProperty('durationMs')
})
