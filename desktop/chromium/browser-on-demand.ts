import type { Browser } from './browser'

interface Use<Running> {
  running: Running
  /** Resolves when the browser has ended too, if nobody else uses it and it does not linger. */
  release(): Promise<void>
}

interface BrowserOnDemand<Running> {
  use(): Promise<Use<Running>>
  /** Runs `work` while no browser does, and keeps the next one waiting. Answers false when one is in use. */
  whileEnded(work: () => Promise<unknown>): Promise<boolean>
  /** Ends the browser, whoever uses it. None starts afterwards. */
  stop(): Promise<void>
}

interface Run<Running> {
  started: Promise<Running>
  users: number
  lingering?: NodeJS.Timeout
}

/** A browser that starts for its first user and ends `lingerMs` after its last. After a crash the next user gets another. */
export function createBrowserOnDemand<Running extends { browser: Pick<Browser, 'exited' | 'stop'> }>(
  start: () => Promise<Running>,
  lingerMs = 0,
): BrowserOnDemand<Running> {
  let run: Run<Running> | undefined
  let lastEnded: Promise<unknown> = Promise.resolve()
  let stopped = false

  function startRun(): Run<Running> {
    const started = lastEnded.then(start)
    const own: Run<Running> = { started, users: 0 }
    const forget = () => {
      if (run === own) run = undefined
    }
    started.then(({ browser }) => browser.exited).then(forget, forget)
    return own
  }

  async function end(own: Run<Running>) {
    if (run === own) {
      run = undefined
      lastEnded = own.started.then(({ browser }) => browser.stop()).catch(() => {})
    }
    await lastEnded
  }

  return {
    async use() {
      if (stopped) throw new Error('应用正在关闭')
      run ??= startRun()
      const own = run
      own.users++
      clearTimeout(own.lingering)
      let released = false
      return {
        running: await own.started,
        async release() {
          if (released) return
          released = true
          if (--own.users) return
          if (!lingerMs) return end(own)
          own.lingering = setTimeout(() => void end(own), lingerMs).unref()
        },
      }
    },
    async whileEnded(work) {
      if (run && !run.users) await end(run)
      if (run) return false
      const done = lastEnded.then(work)
      lastEnded = done.catch(() => {})
      await done
      return true
    },
    async stop() {
      stopped = true
      if (run) await end(run)
      await lastEnded
    },
  }
}
