export interface MenuEntry {
  label: string
  run(): unknown
}

/** As in 03/15 14:05. */
export function formatEntryMetaTime(value: string, fallback = '刚刚更新'): string {
  const time = new Date(value)
  return Number.isNaN(time.getTime()) ? fallback : META_TIME.format(time)
}

const META_TIME = new Intl.DateTimeFormat('zh-CN', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
})

export const optionsOf = (values: readonly string[]) => values.map((value) => ({ value, label: value }))
