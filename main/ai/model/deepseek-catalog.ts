import { resolveDeepSeekV4ModelSlug } from '@shared/ai/model-families'
import { DEEPSEEK_V4_REASONING_EFFORT } from './line-adapters'

const DEEPSEEK_V4_CONTEXT_WINDOW = 1_048_576
const DEEPSEEK_V4_EFFECTIVE_CONTEXT_PERCENT = 95

/** The file from which the managed coding agent learns about a DeepSeek V4 model. Other models need none. */
export function buildDeepSeekCodexModelCatalog(model: string): string | undefined {
  const slug = resolveDeepSeekV4ModelSlug(model)
  if (!slug) return undefined
  const isPro = slug === 'deepseek-v4-pro'
  const entry = {
    slug,
    prefer_websockets: false,
    support_verbosity: true,
    default_verbosity: 'low',
    apply_patch_tool_type: 'freeform',
    web_search_tool_type: 'text',
    input_modalities: ['text'],
    supports_image_detail_original: false,
    truncation_policy: { mode: 'tokens', limit: 10_000 },
    supports_parallel_tool_calls: true,
    tool_mode: null,
    multi_agent_version: 'v2',
    use_responses_lite: false,
    include_skills_usage_instructions: false,
    auto_review_model_override: null,
    context_window: DEEPSEEK_V4_CONTEXT_WINDOW,
    max_context_window: DEEPSEEK_V4_CONTEXT_WINDOW,
    effective_context_window_percent: DEEPSEEK_V4_EFFECTIVE_CONTEXT_PERCENT,
    auto_compact_token_limit: null,
    comp_hash: '3000',
    reasoning_summary_format: 'experimental',
    default_reasoning_summary: 'none',
    display_name: isPro ? 'DeepSeek-V4-Pro' : 'DeepSeek-V4-Flash',
    description: `${isPro ? 'Most capable' : 'Fast'} DeepSeek frontier agentic coding model.`,
    default_reasoning_level: DEEPSEEK_V4_REASONING_EFFORT,
    supported_reasoning_levels: [
      { effort: 'low', description: 'Fast responses with lighter reasoning' },
      { effort: 'high', description: 'Greater reasoning depth for complex problems' },
      { effort: 'max', description: 'Maximum reasoning depth for the hardest problems' },
    ],
    shell_type: 'shell_command',
    visibility: 'list',
    minimal_client_version: '0.144.0',
    supported_in_api: true,
    availability_nux: null,
    upgrade: null,
    priority: isPro ? 2 : 1,
    experimental_supported_tools: [],
    supports_search_tool: true,
    default_service_tier: null,
    supports_reasoning_summaries: true,
    base_instructions: '',
  }
  return `${JSON.stringify({ models: [entry] }, null, 2)}\n`
}
