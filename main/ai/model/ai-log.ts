import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AiLog, ResponseLogDetails } from '@main/ports/model'
import { logError as logHostError } from '@main/support/log-error'
import { appendToLog } from '@main/support/log-file'
import type { AiSettingsInput } from '@shared/ai/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { nowIso } from '@shared/values'
import { formatErrorDetails, formatKnowledge, formatSkill, preview, redact, toJsonText } from './log-format'

type Line = Pick<AiSettingsInput, 'provider' | 'model'>

interface AiLogFile extends AiLog {
  /** Resolves once all that was logged so far is in the file. */
  settled(): Promise<void>
}

const MAX_PROMPT_LOG_BYTES = 16 * 1024 * 1024

export const promptLogPath = (userDataDir: string): string => join(userDataDir, 'logs', 'ai-prompts.log')

const named = (name?: string) => name?.trim() || 'unknown'
const consoleHead = (label: string, task: string, { provider, model }: Line) =>
  `${label} | task=${task} | provider=${named(provider)} | model=${named(model)}`
const blockHead = (task: string, { provider, model }: Line) => [
  `任务: ${task}`,
  `提供者: ${named(provider)}`,
  `模型: ${named(model)}`,
]
const skillsLine = (ids: string[] = []) => (ids.length > 0 ? `技能: ${ids.join(', ')}` : '')
const section = (name: string, text = '') => text && `--- ${name} ---\n${text}`
const listed = (lines: string[]) => lines.join('\n') || '  （无）'

function finishLine({ finishReason, rawFinishReason, streamCompleted }: ResponseLogDetails): string {
  return [
    finishReason && `结束原因: ${finishReason}`,
    rawFinishReason && `原始结束原因: ${rawFinishReason}`,
    streamCompleted !== undefined && `流完整结束: ${streamCompleted ? '是' : '否'}`,
  ]
    .filter(Boolean)
    .join(' | ')
}

function block(title: string, lines: string[], closingTitle = title): string {
  return [
    `===== ${title} =====`,
    `时间: ${nowIso()}`,
    ...lines.filter(Boolean),
    `===== END ${closingTitle} =====`,
  ].join('\n')
}

/** Appends one text after the other. A failure is reported and never reaches the task that logged. */
function createAppender(file: string) {
  let writing = Promise.resolve()
  return {
    append(text: string): void {
      writing = writing
        .then(() => mkdir(dirname(file), { recursive: true }))
        .then(() => appendToLog(file, text, MAX_PROMPT_LOG_BYTES))
        .catch((error) => logHostError('[ai] prompt log not written:', error))
    },
    settled: () => writing,
  }
}

/** Prompts are logged by their length only. Everything passes the redaction rules on its way out. */
export function createAiLog(userDataDir: string, output: Pick<Console, 'info' | 'error'> = console): AiLogFile {
  const { append, settled } = createAppender(promptLogPath(userDataDir))
  function write(consoleLine: string, text: string, level: 'info' | 'error' = 'info'): void {
    output[level](redact(consoleLine))
    append(`${redact(text)}\n`)
  }

  return {
    settled,
    logPrompt(label, settings, prompt, task, usedSkills) {
      const lines = [
        ...blockHead(task, settings),
        skillsLine(usedSkills),
        section('SYSTEM', `[内部指令已隐藏；字符数=${prompt.system.length}]`),
        section('USER', `[用户及注入上下文已隐藏；字符数=${prompt.user.length}]`),
      ]
      write(`[ai] prompt logged: ${consoleHead(label, task, settings)}`, block(`AI 提示词 ${label}`, lines))
    },
    logSelection(task, skills, knowledge) {
      const lines = [
        `任务: ${task}`,
        section('选中的 SKILL', listed(skills.map(formatSkill))),
        section('检索到的知识', listed(knowledge.map(formatKnowledge))),
      ]
      const summary = `task=${task} | skills=${skills.length} | knowledge=${knowledge.length}`
      write(`[ai] selection: ${summary}`, `\n${block('AI 选择 SELECTION', lines, 'AI 选择')}`)
    },
    logResponse(label, settings, task, text, durationMs, details = {}) {
      const lines = [
        ...blockHead(task, settings),
        `耗时: ${durationMs}ms`,
        `字数: ${text.length}`,
        skillsLine(details.usedSkills),
        finishLine(details),
        section('BODY', text || '（空响应）'),
      ]
      const summary = [
        consoleHead(label, task, settings),
        `${durationMs}ms`,
        `${text.length}字`,
        preview(text, 200, '…'),
      ]
      write(`[ai] response: ${summary.join(' | ')}`, block(`AI 响应 ${label}`, lines))
    },
    logError(label, settings, task, error, durationMs, { usedSkills } = {}) {
      const message = getErrorMessage(error)
      const details = formatErrorDetails(error)
      const lines = [
        ...blockHead(task, settings),
        `耗时: ${durationMs}ms`,
        skillsLine(usedSkills),
        section('ERROR', message),
        section('DETAILS', details),
        section('STACK', error instanceof Error ? error.stack : ''),
      ]
      const summary = [consoleHead(label, task, settings), `${durationMs}ms`, message, details].filter(Boolean)
      write(`[ai] error: ${summary.join(' | ')}`, block(`AI 错误 ${label}`, lines), 'error')
    },
    logAiStreamLifecycle(event, details) {
      const json = toJsonText(details)
      write(
        `[ai-stream] ${event} | ${json}`,
        `\n${block('AI 流生命周期 STREAM_LIFECYCLE', [`事件: ${event}`, `数据: ${json}`])}`,
      )
    },
  }
}
