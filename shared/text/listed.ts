/** 甲、乙 等 5 集: the first of many names, and how many there are. */
export function listed(names: readonly (string | number)[], counter: string, most = 5): string {
  const shown = names.slice(0, most).join('、')
  if (names.length <= most) return shown
  return `${shown}${/[”》]$/.test(shown) ? '' : ' '}等 ${names.length} ${counter}`
}
