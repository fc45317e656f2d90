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
