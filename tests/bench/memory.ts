import { readdirSync, readFileSync, readlinkSync, realpathSync, writeFileSync } from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

/** In MB, after everything that can go has gone. */
export function heldMemory(): number {
  setFlagsFromString('--expose-gc')
  const collect: () => void = runInNewContext('gc')
  collect()
  collect()
  const { heapUsed, external } = process.memoryUsage()
  return (heapUsed + external) / 2 ** 20
}

function parentsOfProcesses(): Map<number, number> {
  const pids = readdirSync('/proc').map(Number).filter(Boolean)
  const parents = pids.flatMap((pid) => {
    try {
      // The name in brackets may hold anything.
      const [, parent] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
      return [[pid, Number(parent)] as const]
    } catch {
      // It has ended.
      return []
    }
  })
  return new Map(parents)
}

/** What all processes of this executable below `ancestor` need together, in MiB. What they share counts once. */
export function memoryOfPrograms(executable: string, ancestor: number): number {
  const parents = parentsOfProcesses()
  const isBelow = (pid: number): boolean => pid === ancestor || (pid > 1 && isBelow(parents.get(pid) ?? 0))
  const sizes = [...parents.keys()].filter(isBelow).map((pid) => {
    try {
      if (readlinkSync(`/proc/${pid}/exe`) !== realpathSync(executable)) return 0
      return Number(/^Pss:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1])
    } catch {
      return 0
    }
  })
  return sizes.reduce((sum, size) => sum + size, 0) / 1024
}

/** From here on, in MiB, as Linux counts a process's memory. */
export function watchMemory(pid: number): () => number {
  const read = (field: string) =>
    Number(new RegExp(`${field}:\\s*(\\d+)`).exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024
  // Lets the peak begin anew.
  writeFileSync(`/proc/${pid}/clear_refs`, '5')
  const before = read('VmRSS')
  return () => read('VmHWM') - before
}
