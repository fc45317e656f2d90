import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

/** After the work, and once more: only a collection that finds the process idle gives the room back to the system. */
const PAUSES_MS = [4000, 6000]

let timer: NodeJS.Timeout | undefined

function collectAfter([pause, ...later]: number[]): void {
  clearTimeout(timer)
  if (pause === undefined) return
  timer = setTimeout(() => {
    // Only contexts that are made from now on have the function.
    setFlagsFromString('--expose-gc')
    const collect: () => void = runInNewContext('gc')
    collect()
    collectAfter(later)
  }, pause).unref()
}

/** For work that leaves much behind: an idle process keeps its garbage until it next needs room. */
export const collectGarbageSoon = () => collectAfter(PAUSES_MS)
