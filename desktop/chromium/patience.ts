/** Whether `work` ends, well or badly, within `ms`. */
export function endsWithin(ms: number, work: Promise<unknown>): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms, false)
    const ended = () => {
      clearTimeout(timer)
      resolve(true)
    }
    work.then(ended, ended)
  })
}

/** For a command to a page that may be gone by now, in which case there is nothing left to do. */
export function ignoreGone(): void {}
