import { deferred } from '@shared/async/waits'
import type { FromSidecar, JimengTaskEvent, SidecarReply, ToSidecar } from './protocol'
import type { SidecarProcess } from './sidecar-client'

type Answer = Record<string, unknown> & { success?: boolean }

/** Stands for the sidecar: it notes what it is told, and answers as the test says. */
export function createFakeSidecar() {
  const received: ToSidecar[] = []
  const environments: NodeJS.ProcessEnv[] = []
  const answers = new Map<ToSidecar['type'], Answer | 'none'>()
  let exit = deferred<number | string>()
  let say: (message: FromSidecar) => void = () => {}

  function startProcess(env: NodeJS.ProcessEnv): SidecarProcess {
    environments.push(env)
    exit = deferred()
    const { promise, resolve } = exit
    return {
      send(message) {
        received.push(message)
        if (message.type === 'shutdown' && answers.get('shutdown') !== 'none') return resolve(0)
        const answer = answers.get(message.type) ?? {}
        const reply = { success: true, ...(answer === 'none' ? {} : answer), requestId: message.requestId }
        if (answer !== 'none') queueMicrotask(() => say(reply as SidecarReply))
      },
      onMessage: (listener) => {
        say = listener
      },
      exited: promise,
      kill: () => resolve('SIGKILL'),
    }
  }

  return {
    startProcess,
    environments,
    received,
    typesReceived: () => received.map(({ type }) => type),
    /** What it answers to a request from now on. */
    answer: (type: ToSidecar['type'], answer: Answer | 'none') => void answers.set(type, answer),
    tell: (submitId: string, event: Omit<JimengTaskEvent, 'type' | 'submitId'>) =>
      say({ type: 'task-event', submitId, ...event }),
    crash: () => exit.resolve(1),
  }
}
