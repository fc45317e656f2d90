import type { HostChannels } from '@main/channels/types'
import type { DataWarning } from '@shared/channels/backups'

export type WarnOfData = (kind: DataWarning['kind'], text: string | undefined) => void

/** What the banner says of the data besides a failed save: one text per kind, withdrawn by giving none. */
export function createDataWarnings(channels: HostChannels): WarnOfData {
  const texts = new Map<DataWarning['kind'], string>()
  const dismissed = new Set<string>()
  const all = () => [...texts].map(([kind, text]) => ({ kind, text })).filter(({ text }) => !dismissed.has(text))
  const tell = () => channels.broadcast('onDataWarnings', all())
  channels.handle('getDataWarnings', () => ({ success: true, result: all() }))
  channels.handle('dismissDataWarning', ({ text }) => {
    if (all().some((warning) => warning.text === text)) dismissed.add(text)
    tell()
    return { success: true }
  })
  return (kind, text) => {
    if (texts.get(kind) === text) return
    if (text) texts.set(kind, text)
    else texts.delete(kind)
    tell()
  }
}
