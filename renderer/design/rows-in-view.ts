/** A stretch of a list in pixels, counted from its top. */
export interface Stretch {
  top: number
  bottom: number
}

/** Rows beside the view are built too, so that scrolling finds them there. */
const SPARE = 400

/** Where each row begins, and where the last one ends. */
export function rowTops(heights: readonly number[]): number[] {
  const tops = [0]
  for (const height of heights) tops.push(tops.at(-1)! + height)
  return tops
}

/** The last row that begins at `y` or above. */
function rowAt(tops: readonly number[], y: number): number {
  let low = 0
  for (let high = tops.length - 2; low < high; ) {
    const middle = Math.ceil((low + high) / 2)
    if (tops[middle]! <= y) low = middle
    else high = middle - 1
  }
  return low
}

/**
 * The places of the rows to build: those in view, the first and the last, and the `held` ones with their neighbours. So
 * the keys always find the next row.
 */
export function rowsToBuild(tops: readonly number[], view: Stretch, held: readonly number[]): number[] {
  const count = tops.length - 1
  const built = new Set([0, count - 1, ...held.flatMap((place) => [place - 1, place, place + 1])])
  for (let place = rowAt(tops, view.top - SPARE); place <= rowAt(tops, view.bottom + SPARE); place++) built.add(place)
  return [...built].filter((place) => place >= 0 && place < count).sort((a, b) => a - b)
}
