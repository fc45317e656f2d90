/** A number with the separators that reports and messages use. */
export const grouped = (value: number): string => value.toLocaleString('zh-CN')
