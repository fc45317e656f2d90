import { shallowRef } from 'vue'

/** What can be under way on one work of the library. */
const ASSET_WORKS = ['full-job', 'original', 'plot', 'fingerprint', 'outline'] as const
type AssetWork = (typeof ASSET_WORKS)[number]

// Held once for the interface, so that nobody starts and pays for the same work twice by leaving the page.
const marks = shallowRef<ReadonlySet<string>>(new Set())
const markOf = (work: AssetWork, referenceWorkId: string) => `${work}:${referenceWorkId}`

/** Reactive. Without an id: whether it is under way on any work. */
export function isAssetBusy(work: AssetWork, referenceWorkId?: string): boolean {
  if (referenceWorkId !== undefined) return marks.value.has(markOf(work, referenceWorkId))
  return [...marks.value].some((mark) => mark.startsWith(markOf(work, '')))
}

/** Reactive. Whether anything at all is under way on it. */
export function isWorkBusy(referenceWorkId: string): boolean {
  return ASSET_WORKS.some((work) => isAssetBusy(work, referenceWorkId))
}

/** Marks the work while `run` goes on, and takes the mark away however it ends. Ask `isAssetBusy` first. */
export async function whileAssetBusy<T>(work: AssetWork, referenceWorkId: string, run: () => Promise<T>): Promise<T> {
  const mark = markOf(work, referenceWorkId)
  marks.value = new Set(marks.value).add(mark)
  try {
    return await run()
  } finally {
    marks.value = new Set([...marks.value].filter((each) => each !== mark))
  }
}
