import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { delay, withTimeLimit } from '@shared/async/waits'
import { ROOT } from '../../scripts/project.mjs'
import { PATIENCE_MS } from '../patience'

export interface HostProcess {
  child: ChildProcess
  /** Resolves when the main window is open; rejects when the process ends first. */
  started(): Promise<void>
  /** The exit code, or null after a signal. */
  exited(): Promise<number | null>
}

/** The host quits when the channel to its parent closes, so none outlives a test run that was cut short. */
export function spawnHost(script: string, env: NodeJS.ProcessEnv, onOutput: (text: string) => void): HostProcess {
  const child = spawn(process.execPath, [script], {
    cwd: ROOT,
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  let output = ''
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve))
  const started = new Promise<boolean>((resolve) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        output += text
        onOutput(text)
        if (output.includes('已启动，数据目录')) resolve(true)
      })
    }
    child.once('close', () => resolve(false))
  })
  const failure = (what: string) => new Error(`The host ${what}. Its output:\n${output}`)
  return {
    child,
    async started() {
      if (!(await withTimeLimit(started, PATIENCE_MS, () => failure('did not start')))) throw failure('ended')
    },
    exited: () => withTimeLimit(exited, PATIENCE_MS, () => failure('did not end')),
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    // In a container nobody may collect an orphan that has ended.
    return process.platform !== 'linux' || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

export function killIfRunning(pid: number): void {
  if (isRunning(pid)) process.kill(pid, 'SIGKILL')
}

/** For a process that is not our child, and so sends no event. */
export async function waitUntilGone(pid: number): Promise<void> {
  const patience = AbortSignal.timeout(PATIENCE_MS)
  while (isRunning(pid)) await delay(25, patience)
}
