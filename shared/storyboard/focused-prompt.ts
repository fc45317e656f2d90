/** Opens the scope constraints with which the system text of a focused batch ends. */
export const FOCUSED_BATCH_RULES_MARKER = '## 本批输出范围（最终约束）'

/** Puts the host's and the skill's rules before the batch's scope, so that the scope stays the last word. */
export function composeFocusedStoryboardSystemPrompt(
  system: string,
  hostRules: string,
  skillRules: string,
  transportRules: string,
): string {
  const at = system.lastIndexOf(FOCUSED_BATCH_RULES_MARKER)
  if (at < 0) throw new Error('聚焦批次缺少尾部范围约束，未发送生成请求。')
  return [system.slice(0, at), hostRules, skillRules, system.slice(at), transportRules].filter(Boolean).join('\n')
}
