// Long work that talks to models runs in a child process, so that ending it is certain and costs the host nothing.
import { fork, type Serializable } from 'node:child_process'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import { deferred } from '@shared/async/waits'

/** One end of the channel between the host and a utility process. */
export interface UtilityPort<Sent, Received> {
  /** A message to an end that is gone is dropped. */
  send(message: Sent): void
  onMessage(listener: (message: Received) => void): void
}

export interface UtilityProcess<Sent, Received> extends UtilityPort<Sent, Received> {
  /** The exit code, or the name of the signal or the failure that ended the process. Never rejects. */
  exited: Promise<number | string>
  kill(): void
}

const ignoreFailure = () => {}

/**
 * Starts the script `main/<script>.ts`, whose name ends in "-utility". The build puts every such script beside the
 * host's own file; unit tests run its source. `env` is added to the host's own environment.
 */
export function startUtilityProcess<Sent extends Serializable, Received>(
  script: `${string}-utility`,
  serviceName: string,
  env: NodeJS.ProcessEnv = {},
): UtilityProcess<Sent, Received> {
  const here = import.meta.url
  const isSource = here.endsWith('.ts')
  const child = fork(fileURLToPath(new URL(isSource ? `../${script}.ts` : `${basename(script)}.js`, here)), {
    serialization: 'advanced',
    execArgv: isSource ? ['--import', 'tsx'] : [],
    env: { ...process.env, ...env, PLOTVANE_SERVICE_NAME: serviceName },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const exit = deferred<number | string>()
  child.once('exit', (code, signal) => exit.resolve(code ?? signal ?? 0))
  child.on('error', (error) => exit.resolve(error.message))
  return {
    send: (message) => void (child.connected && child.send(message, ignoreFailure)),
    onMessage: (listener) => void child.on('message', (message) => listener(message as Received)),
    exited: exit.promise,
    kill: () => void child.kill('SIGKILL'),
  }
}

/** The child's side; nothing when the script was not started by a host. The process ends with its channel. */
export function connectToHost<Sent, Received>(): UtilityPort<Sent, Received> | undefined {
  if (!process.send) return undefined
  process.title = process.env.PLOTVANE_SERVICE_NAME ?? process.title
  if (!process.connected) process.exit(0)
  process.once('disconnect', () => process.exit(0))
  return {
    send: (message) => void process.send?.(message, undefined, undefined, ignoreFailure),
    onMessage: (listener) => void process.on('message', (message) => listener(message as Received)),
  }
}
