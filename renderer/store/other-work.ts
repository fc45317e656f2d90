import type { AppStore } from '@renderer/store'
import type { MessageApi } from 'naive-ui'

type Messages = Pick<MessageApi, 'error' | 'info' | 'success' | 'warning'>

/** What is told of a work, with its title when another one is open by then. */
export function inItsWork({ projects, selectedProjectId }: AppStore, projectId: string, text: string): string {
  const other = projectId !== selectedProjectId && projects.find(({ id }) => id === projectId)
  return other ? `《${other.title}》${text}` : text
}

/** The messages of long work, which may end while its author is in another one. */
export function messagesOf(store: AppStore, projectId: string, message: Partial<Messages>): Messages {
  const told = (text: unknown) => inItsWork(store, projectId, String(text))
  const namedBy =
    (type: keyof Messages): MessageApi['info'] =>
    (text, ...options) =>
      // What stays on show names its work once another one is open.
      message[type]!(typeof text === 'function' ? () => told(text()) : told(text), ...options)
  return { error: namedBy('error'), info: namedBy('info'), success: namedBy('success'), warning: namedBy('warning') }
}

/** Its own signs tell there how work on the chapters goes and has ended. */
export const isInStudio = ({ selectedProjectId, currentView }: AppStore, projectId: string): boolean =>
  selectedProjectId === projectId && currentView === 'chapter-studio'
