import { errorCode } from '../values'

interface FileStatus {
  dev: bigint
  ino: bigint
}

/** A disk that was pulled out and plugged in again has another number, and what was open on it stays dead. */
export const isSameFile = (one?: FileStatus, other?: FileStatus) => one?.dev === other?.dev && one?.ino === other?.ino

/** `whenDiskAllows` waits for what fails with this. */
export function missingDataError(folder: string): Error {
  const advice = `数据目录所在的磁盘已断开，或目录已被移动或删除，修改没有保存。请先不要关闭窗口，把它放回原处：${folder}`
  return Object.assign(new Error(advice), { code: 'EIO' })
}

interface KeepOpenOptions<Held> {
  folder: string
  /** Of the database file, if it is there. */
  readStatus(): FileStatus | undefined
  open(isAgain: boolean): Held
}

/**
 * Holds what `open` makes over a database, and has it made anew after the disk was away. Until then every use fails: an
 * empty database in the place of the missing one would take what is written.
 */
export function keepOpen<Held extends { close(): unknown }>({ folder, readStatus, open }: KeepOpenOptions<Held>) {
  let held: Held | undefined
  let opened: FileStatus | undefined
  let isOver = false

  function letGo(): void {
    held?.close()
    held = undefined
  }

  function reach(): Held {
    if (isOver) throw new Error('数据库已关闭')
    const found = readStatus()
    if (opened && !found) throw missingDataError(folder)
    if (!isSameFile(found, opened)) letGo()
    if (!held) {
      held = open(opened !== undefined)
      opened = readStatus()
    }
    return held
  }

  return {
    use<Result>(work: (held: Held) => Result): Result {
      const current = reach()
      try {
        return work(current)
      } catch (error) {
        // On a dead disk the same connection would next call its file damaged.
        if (/^SQLITE_(IOERR|CANTOPEN)/.test(errorCode(error))) letGo()
        throw error
      }
    },
    close(): void {
      isOver = true
      letGo()
    },
  }
}

type Methods<Api> = { [Name in keyof Api]: (...args: never[]) => unknown }

/** The methods of an object that is made anew now and then, each called on the one that `use` hands out by then. */
export function methodsThrough<Api extends Methods<Api>>(use: <Result>(work: (api: Api) => Result) => Result): Api {
  return new Proxy({} as Api, {
    get:
      (_, name) =>
      (...args: never[]) =>
        use((api) => api[name as keyof Api](...args)),
  })
}
