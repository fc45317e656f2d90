// What the runner tests before it reads a split's reply at all.
import type { AgentRunResult } from '@shared/ai/tools'
import { withoutQuotations } from '@shared/text/plain-text'

// In one clause: 没有收到回信，凭技能潜入档案室偷走文件 is a story.
const REFUSAL =
  /(?:未|没有)(?:接收到|接收|收到|附带|挂载|注入)[^，。；！？]{0,75}(?:skill|技能)[^，。；：！？]{0,40}(?:协议|工作流|文件|正文)/i
const SEARCHED_LENGTH = 1600

/** A model that has overlooked its skill says so at the start, and would otherwise pass for a document. */
export function assertSkillProtocolDelivery(content: string): void {
  if (!REFUSAL.test(withoutQuotations(content.slice(0, SEARCHED_LENGTH)).replace(/[\s`*_>]/g, ''))) return
  throw new Error('模型未按已加载 Skill 的协议执行，返回了缺少技能说明；本次内容未认可为分镜成稿，请重试或切换线路。')
}

/** A text that was cut off must not replace a finished document. */
export function assertSplitStreamCompleted(
  {
    finishReason,
    rawFinishReason,
    streamCompleted,
  }: Pick<AgentRunResult, 'finishReason' | 'rawFinishReason' | 'streamCompleted'>,
  duration: unknown,
): void {
  if (finishReason !== 'length' && streamCompleted) return
  const document = duration === '45' ? '45秒自动分镜' : '剧本拆分'
  throw Object.assign(new Error(`${document}流式输出未完整结束，请重试。`), {
    agentFinishReason: finishReason,
    agentRawFinishReason: rawFinishReason,
    agentStreamCompleted: streamCompleted,
  })
}
