import { useMessage } from 'naive-ui'

/** Puts a text on the clipboard and says so, by the name given to it. */
export function useCopy(): (text: string, name: string) => Promise<void> {
  const message = useMessage()
  return async (text, name) => {
    try {
      await navigator.clipboard.writeText(text)
      message.success(`${name}已复制。`)
    } catch {
      message.warning('复制失败，请手动复制。')
    }
  }
}
