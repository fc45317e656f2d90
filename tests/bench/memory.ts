import { readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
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

/** What the browser that a Node.js process has started needs with all its processes, in MiB. What they share counts once. */
export function memoryOfBrowser(starter: number): number {
  const parents = parentsOfProcesses()
  const isNode = (pid: number) => readlinkSync(`/proc/${pid}/exe`) === process.execPath
  function sizeBelow(pid: number): number {
    const children = [...parents].filter(([, parent]) => parent === pid).map(([child]) => child)
    try {
      if (pid !== starter && isNode(pid)) return 0
      const own = pid === starter ? 0 : /^Pss:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1]
      return children.reduce((sum, child) => sum + sizeBelow(child), Number(own ?? 0))
    } catch {
      return 0
    }
  }
  return sizeBelow(starter) / 1024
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
