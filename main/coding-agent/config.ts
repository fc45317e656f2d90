import { DEEPSEEK_V4_REASONING_EFFORT } from '@main/ai/model/line-adapters'
import type { ReasoningEffort } from '@shared/ai/generation'
import { isDeepSeekV4Model, isGptSolModel } from '@shared/ai/model-families'

const REQUEST_MAX_RETRIES = 4
const STREAM_MAX_RETRIES = 5
const STREAM_IDLE_TIMEOUT_MS = 300_000
/** For models that think for minutes without sending anything. */
const LONG_STREAM_IDLE_TIMEOUT_MS = 900_000

interface CodexConfigInput {
  model: string
  proxyBaseUrl: string
  httpHeaders: Record<string, string>
  instructionsPath: string
  reasoningEffort?: ReasoningEffort
  modelCatalogPath?: string
}

/** A basic string escapes what a JSON string does, and DEL. */
const quoted = (text: string) => JSON.stringify(text).replaceAll('\x7f', '\\u007f')

function resolveEffort({ model, reasoningEffort = 'high' }: CodexConfigInput): string {
  if (isDeepSeekV4Model(model)) return DEEPSEEK_V4_REASONING_EFFORT
  return reasoningEffort === 'disabled' ? 'none' : reasoningEffort
}

/** The text of `config.toml`. The session token is not part of it. */
export function buildCodexConfig(input: CodexConfigInput): string {
  const { model, proxyBaseUrl, httpHeaders, instructionsPath, modelCatalogPath } = input
  const thinksSilently = isDeepSeekV4Model(model) || isGptSolModel(model)
  const headers = Object.entries(httpHeaders).map(([name, value]) => `${quoted(name)} = ${quoted(value)}`)
  return [
    'model_provider = "vq-managed"',
    `model = ${quoted(model)}`,
    `model_reasoning_effort = ${quoted(resolveEffort(input))}`,
    ...(modelCatalogPath ? [`model_catalog_json = ${quoted(modelCatalogPath)}`] : []),
    `model_instructions_file = ${quoted(instructionsPath)}`,
    'sandbox_mode = "read-only"',
    'approval_policy = "never"',
    '',
    '[history]',
    'persistence = "none"',
    '',
    '[model_providers.vq-managed]',
    'name = "Managed"',
    'wire_api = "responses"',
    'env_key = "CODEX_API_KEY"',
    `base_url = ${quoted(proxyBaseUrl)}`,
    ...(headers.length > 0 ? [`http_headers = { ${headers.join(', ')} }`] : []),
    `request_max_retries = ${REQUEST_MAX_RETRIES}`,
    `stream_max_retries = ${STREAM_MAX_RETRIES}`,
    `stream_idle_timeout_ms = ${thinksSilently ? LONG_STREAM_IDLE_TIMEOUT_MS : STREAM_IDLE_TIMEOUT_MS}`,
    '',
    // No command should ever run (see text-line.ts); one that did would find no keys in its environment.
    '[shell_environment_policy]',
    'inherit = "core"',
    '',
  ].join('\n')
}
