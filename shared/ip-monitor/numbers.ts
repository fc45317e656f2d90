const format = new Intl.NumberFormat('zh-CN')

/** A number with the separators that reports and messages use. */
export const grouped = (value: number): string => format.format(value)
