// The plot of a reference work as nodes: one for every chapter or episode, and one for every ten of them.

export const PLOT_GRANULARITIES = ['single', 'ten'] as const
export type PlotGranularity = (typeof PLOT_GRANULARITIES)[number]

/** A node that covers more text than this is made from its beginning. A small line takes less. */
export const PLOT_NODE_SOURCE_TEXT_CHAR_CAP = 60_000

/** The note tells the model what is missing. */
export function capPlotSource(text: string, note: string, cap = PLOT_NODE_SOURCE_TEXT_CHAR_CAP): string {
  return text.length <= cap ? text : `${text.slice(0, cap)}\n\n【系统截断说明】${note}`
}

export const PLOT_GROUP_SIZES: Record<PlotGranularity, number> = { single: 1, ten: 10 }

/** In characters, as asked of the model. */
export const PLOT_NODE_LENGTHS: Record<PlotGranularity, string> = { single: '280 到 340', ten: '600 到 720' }

/** 逐章情节, 十集情节 … */
export function formatPlotGranularityTitle(granularity: PlotGranularity, unitLabel: string): string {
  return `${granularity === 'ten' ? '十' : '逐'}${unitLabel}情节`
}

const unitNumber = (number: number) => String(number).padStart(3, '0')

/** 第007章 or 第001-010章. */
export function formatUnitRange(start: number, end: number, unitLabel: string): string {
  return `第${unitNumber(start)}${end > start ? `-${unitNumber(end)}` : ''}${unitLabel}`
}
