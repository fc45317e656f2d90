import { spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { deferred } from '@shared/async/waits'
import { withoutSecret } from '@shared/logging/redact'
import { asText, isRecord, parseJson } from '@shared/values'
import { viewCodexExecEvent } from './exec-events'
import type { StagedCodexArtifacts } from './job-files'
import { terminateProcessTree } from './process-tree'
import type { CodexRunHandlers, CodexRunResult } from './types'

const MAX_ERROR_OUTPUT = 16_000
const STEPS = 3
const IS_RECOVERING = /reconnect|retry|connection.*lost|stream.*disconnect/i
const IS_WINDOWS = process.platform === 'win32'

interface CodexExecParams extends StagedCodexArtifacts {
  command: string
  cwd: string
  codexHome: string
  /** The agent leaves files in the system's own, and complains of a home in there. */
  temporaryFolder: string
  outputLastMessagePath: string
  prompt: string
  apiToken: string
  env: NodeJS.ProcessEnv
  signal?: AbortSignal
  handlers: CodexRunHandlers
}

type ArgumentSources = Pick<CodexExecParams, 'outputLastMessagePath' | 'outputSchemaPath' | 'imagePaths'>

export function buildArgs({ outputLastMessagePath, outputSchemaPath, imagePaths }: ArgumentSources): string[] {
  return [
    ...['--ask-for-approval', 'never', 'exec'],
    ...['--ephemeral', '--ignore-rules', '--skip-git-repo-check', '--sandbox', 'read-only', '--strict-config'],
    ...['--json', '--color', 'never', '--output-last-message', outputLastMessagePath],
    ...(outputSchemaPath ? ['--output-schema', outputSchemaPath] : []),
    // As two arguments it would take the "-" behind it for one more image.
    ...imagePaths.map((path) => `--image=${path}`),
    '-',
  ]
}

/** The studio's own keys are none of the agent's business, and no proxy leads to its line, which ends on this machine. */
function agentEnvironment({ env, codexHome, temporaryFolder, apiToken }: CodexExecParams): NodeJS.ProcessEnv {
  const foreign = Object.entries(env).filter(([name]) => !/^PLOTVANE_|_PROXY$/i.test(name))
  return {
    ...Object.fromEntries(foreign),
    CODEX_HOME: codexHome,
    CODEX_API_KEY: apiToken,
    OPENAI_API_KEY: '',
    NO_COLOR: '1',
    TMPDIR: temporaryFolder,
    ...(IS_WINDOWS && { TEMP: temporaryFolder, TMP: temporaryFolder }),
  }
}

/** All lines have been read when the child's "close" event comes. Node's own reader would also cut at U+2028. */
function onLines(stream: Readable, read: (line: string) => void): void {
  let rest = ''
  stream.setEncoding('utf8')
  stream.on('data', (chunk: string) => {
    const lines = (rest + chunk).split(/\r?\n/)
    rest = lines.pop() ?? ''
    lines.forEach(read)
  })
  stream.once('end', () => read(rest))
}

/** Follows the events of one turn and passes them on. */
function followTurn({ onAgentStatus, onTextDelta, onReasoningDelta }: CodexRunHandlers) {
  const turn = {
    isCompleted: false,
    failure: '',
    streamedText: '',
    errorOutput: '',
    threadId: undefined as string | undefined,
    usage: undefined as CodexRunResult['usage'],
  }

  function reportRecovery(text: string): void {
    if (IS_RECOVERING.test(text)) onAgentStatus('上游流中断，Codex 正在自动恢复...', 2, STEPS)
  }

  function readEvent(line: string): void {
    const event = parseJson(line)
    if (!isRecord(event)) return
    const { type, itemType, text, error, usage } = viewCodexExecEvent(event)
    if (type === 'thread.started') {
      turn.threadId = asText(event.thread_id) || undefined
      onAgentStatus('Codex 已建立任务，正在生成...', 1, STEPS)
    } else if (type === 'turn.started') {
      onAgentStatus('Codex 正在执行本阶段...', 2, STEPS)
    } else if (type === 'item.completed' && text) {
      if (itemType === 'reasoning') onReasoningDelta?.(text)
      if (itemType !== 'agent_message') return
      turn.streamedText += text
      onTextDelta(text)
    } else if (type === 'turn.completed') {
      // A connection that was lost and found again is also told as an error.
      Object.assign(turn, { isCompleted: true, failure: '', usage: usage ?? turn.usage })
      onAgentStatus('Codex 已完成本阶段，正在校验输出...', 3, STEPS)
    } else if (type === 'turn.failed' || type === 'error') {
      turn.failure = error || text || `Codex ${type}`
      reportRecovery(turn.failure)
    }
  }

  function readErrorLine(line: string): void {
    turn.errorOutput = `${turn.errorOutput}${line}\n`.slice(-MAX_ERROR_OUTPUT)
    reportRecovery(line)
  }

  return { turn, readEvent, readErrorLine }
}

type Turn = ReturnType<typeof followTurn>['turn']

function describeFailure(turn: Turn, exitCode: number | null, exitSignal: string | null): string | undefined {
  const details = turn.errorOutput.trim()
  if (turn.failure) return `Codex 执行失败：${turn.failure}`
  if (exitCode !== 0) {
    return `Codex 进程异常退出（code=${exitCode}, signal=${exitSignal ?? 'none'}）：${details || '无错误详情'}`
  }
  if (!turn.isCompleted) return `Codex 流未收到 turn.completed，拒绝把残缺输出记为成功。 ${details}`.trim()
  return undefined
}

/** Runs the agent to its end. It has no time limit of its own. */
export async function runCodexExecProcess(params: CodexExecParams): Promise<CodexRunResult> {
  const { command, cwd, prompt, apiToken, signal, handlers } = params
  signal?.throwIfAborted()
  const child = spawn(command, buildArgs(params), {
    cwd,
    env: agentEnvironment(params),
    stdio: 'pipe',
    windowsHide: true,
    detached: !IS_WINDOWS,
  })
  let startError: Error | undefined
  const closed = deferred()
  child.once('close', () => closed.resolve())
  child.on('error', (error) => {
    if (child.pid) return
    startError = error
    closed.resolve()
  })

  // A process that slipped out of the group may hold the pipes open, so a cancelled run does not wait for the close.
  const ended = deferred()
  let termination: Promise<void> | undefined
  const cancel = () => {
    termination = terminateProcessTree(child, closed.promise)
    void termination.then(ended.resolve)
  }
  signal?.addEventListener('abort', cancel, { once: true })
  void closed.promise.then(ended.resolve)

  const { turn, readEvent, readErrorLine } = followTurn(handlers)
  onLines(child.stdout, readEvent)
  onLines(child.stderr, readErrorLine)
  child.stdin.on('error', () => {}).end(prompt)

  await ended.promise
  signal?.removeEventListener('abort', cancel)
  await termination
  child.stdout.destroy()
  child.stderr.destroy()
  signal?.throwIfAborted()
  if (startError) throw startError
  const failure = describeFailure(turn, child.exitCode, child.signalCode)
  if (failure) throw new Error(withoutSecret(failure, apiToken))

  const lastMessage = await readFile(params.outputLastMessagePath, 'utf8').catch(() => '')
  const finalText = lastMessage.trim() || turn.streamedText.trim()
  if (!finalText) throw new Error('Codex 已结束，但没有返回可见的最终文本。')
  if (!turn.streamedText) handlers.onTextDelta(finalText)
  return { finalText, usage: turn.usage, threadId: turn.threadId }
}
