/** The ids in the order that came from elsewhere. One that it does not name stays behind its predecessor. */
export function inListOrder(current: readonly string[], order: readonly string[]): string[] {
  const present = new Set(current)
  const result = [...new Set(order)].filter((id) => present.has(id))
  const named = new Set(result)
  current.forEach((id, position) => {
    if (named.has(id)) return
    const predecessor = current[position - 1]
    result.splice(predecessor === undefined ? 0 : result.indexOf(predecessor) + 1, 0, id)
  })
  return result
}
