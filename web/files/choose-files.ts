import type { Fence, SessionScope } from '../core/session-scope'

interface ChooserOptions {
  /** Any file when it is empty. */
  accept?: string
  multiple?: boolean
}

interface ChosenFiles {
  canceled: boolean
  files: File[]
  error?: string
}

/** Must follow a click: browsers open no chooser otherwise. */
export function pickBrowserFiles({ accept = '', multiple = false }: ChooserOptions = {}): Promise<ChosenFiles> {
  if (typeof document === 'undefined')
    return Promise.resolve({ canceled: false, files: [], error: '当前浏览器环境不支持文件选择' })
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple, hidden: true })
  const listening = new AbortController()
  const chosen = () => [...(input.files ?? [])]

  return new Promise((resolve) => {
    function settle(isCanceled: boolean, error?: string) {
      listening.abort()
      input.remove()
      const files = chosen()
      resolve({ canceled: isCanceled && !files.length, files, ...(error && { error }) })
    }
    input.addEventListener('change', () => settle(false), listening)
    // The window's focus says nothing: the author can come back to it with the chooser still open.
    input.addEventListener('cancel', () => settle(true), listening)
    document.body.append(input)
    try {
      // Too long after the author's click browsers open nothing, and tell nobody.
      if (navigator.userActivation?.isActive === false) throw new Error('No click')
      input.click()
    } catch {
      settle(false, '当前浏览器环境无法打开文件选择器')
    }
  })
}

/** For a member, under its fence: the account can change while the chooser is open. */
export async function pickScopedBrowserFiles(
  { assertFence }: Pick<SessionScope, 'assertFence'>,
  fence: Fence,
  options: ChooserOptions,
): Promise<File[]> {
  assertFence(fence)
  const { files, error } = await pickBrowserFiles(options)
  if (error) throw new Error(error)
  assertFence(fence)
  return files
}
