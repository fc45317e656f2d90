// The commands with which the author forces a skill for one turn.
import type { SkillExecutionPolicyInput } from '@shared/skills/types'

const FERNQUILL_SKILL_ID = 'fernquill'
const FERNQUILL_COMMAND_RE = /^\/FERNQ(?:\s+(.*))?$/is
/** An author's own skill may have a Chinese name. */
const GENERIC_SKILL_COMMAND_RE = /^\/SKILL\s+([\p{L}\d][\p{L}\d_.-]*)(?:\s+(.*))?$/isu

export interface SkillCommandActivation {
  forcedSkillIds: string[]
  executionPolicy?: SkillExecutionPolicyInput
  /** What the agent is asked in place of the typed text. */
  agentPrompt: string
  /** What follows the command's name. */
  body?: string
  screenplayTask?: 'screenplay-create' | 'screenplay-review'
  screenplaySpecialty?: 'script-doctor' | 'dialogue-diagnostic'
}

/** These name tasks, not skills. */
const SCREENPLAY_COMMANDS = new Map<string, Partial<SkillCommandActivation>>([
  ['screenplay-create', { screenplayTask: 'screenplay-create' }],
  ['screenplay-script-doctor', { screenplayTask: 'screenplay-review', screenplaySpecialty: 'script-doctor' }],
  [
    'screenplay-dialogue-diagnostic',
    { screenplayTask: 'screenplay-review', screenplaySpecialty: 'dialogue-diagnostic' },
  ],
])

function requireSkill(id: string, body = '请先加载这个 Skill，然后询问我需要提供的输入。'): SkillCommandActivation {
  return {
    forcedSkillIds: [id],
    executionPolicy: { mode: 'required', requiredSkillIds: [id] },
    agentPrompt: [
      `用户显式要求调用 Skill：${id}。`,
      `你必须首先调用 skill_load({ skill_id: "${id}" })，成功读取后再处理用户请求。`,
      '如果需要 Skill 内的资料，继续使用 skill_glob 和 skill_read_reference。',
      '',
      body,
    ].join('\n'),
    ...SCREENPLAY_COMMANDS.get(id),
  }
}

function forceFernquill(
  body = '请根据我接下来提供或当前上下文中的论文、技术文本，执行当前应执行的一轮降 AIGC 改写。',
): SkillCommandActivation {
  return {
    forcedSkillIds: [FERNQUILL_SKILL_ID],
    agentPrompt: [
      '用户通过 /FERNQ 命令显式激活 fernQuill skill。',
      '请加载并遵守 fernQuill 的 SKILL.md；按其规则选择当前轮次、读取对应 prompt，并保持每次只执行一轮。',
      '',
      body,
    ].join('\n'),
  }
}

export function resolveSkillCommandActivation(prompt: string): SkillCommandActivation | undefined {
  const [, id, body] = GENERIC_SKILL_COMMAND_RE.exec(prompt.trim()) ?? []
  if (id) return { ...requireSkill(id, body), body }
  const command = FERNQUILL_COMMAND_RE.exec(prompt.trim())
  return command ? forceFernquill(command[1]) : undefined
}
