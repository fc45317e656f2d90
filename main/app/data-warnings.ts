import type { HostChannels } from '@main/channels/types'
import type { DataWarning } from '@shared/channels/backups'
import { isSameValue } from '@shared/values'

export type WarnOfData = (kind: DataWarning['kind'], ...texts: (string | undefined)[]) => void

/** What the banner says of the data besides a failed save: what is given last of each kind, withdrawn by giving none. */
export function createDataWarnings(channels: HostChannels): WarnOfData {
  const texts = new Map<DataWarning['kind'], readonly string[]>()
  /** One by one: an order that is lost later must not bring back those that the author has read of. */
  const dismissed = new Set<string>()
  const all = () =>
    [...texts].flatMap(([kind, told]) => {
      const text = told.filter((each) => !dismissed.has(each)).join('')
      return text ? [{ kind, text }] : []
    })
  const tell = () => channels.broadcast('onDataWarnings', all())
  channels.handle('getDataWarnings', () => ({ success: true, result: all() }))
  channels.handle('dismissDataWarning', ({ text }) => {
    for (const told of [...texts.values()].flat()) if (text.includes(told)) dismissed.add(told)
    tell()
    return { success: true }
  })
  return (kind, ...given) => {
    const told = given.filter((text) => text !== undefined)
    const before = texts.get(kind) ?? []
    if (isSameValue(before, told)) return
    // What is over and comes back is news.
    for (const text of before) if (!told.includes(text)) dismissed.delete(text)
    texts.set(kind, told)
    tell()
  }
}
