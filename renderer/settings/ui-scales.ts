export const UI_SCALES = [0.75, 0.9, 1, 1.1, 1.25, 1.5, 1.75] as const

/** The next size up or down from one that may lie between them. */
export function nextScale(scale: number, direction: 1 | -1): number {
  return (direction > 0 ? UI_SCALES.find((size) => size > scale) : UI_SCALES.findLast((size) => size < scale)) ?? scale
}
