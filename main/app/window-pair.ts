import type { AppWindow, Desktop, Unsubscribe } from '@desktop/types'

const TOGGLE_CHORD = 'C-Tab'

type WindowProvider = () => AppWindow | undefined

/** The main window, and the one that may stand beside it. */
export interface WindowPair {
  /** To open a window with: the keys that its page must not get. */
  readonly toggleChords: string[]
  /** `close` saves and closes the second window. It answers false when that has to stay open. */
  setSecondaryWindowProvider(provider: WindowProvider, close?: () => Promise<boolean>): void
  /** On Windows, Ctrl+Tab goes to and fro between the two. */
  bindWindowToggleShortcut(window: AppWindow): Unsubscribe
  /** Before the main window closes. When it answers false, both stay. */
  closeSecondaryWindow(): Promise<boolean>
}

export function createWindowPair(desktop: Pick<Desktop, 'windows'>, platform: NodeJS.Platform): WindowPair {
  let getSecondaryWindow: WindowProvider = () => undefined
  let closeSecondaryWindow = async () => true

  function leave(window: AppWindow) {
    const [main] = desktop.windows()
    const secondary = getSecondaryWindow()
    if (!main || !secondary || secondary.isClosed()) return
    const target = window === secondary ? main : secondary
    target.focus().catch(() => {})
  }

  return {
    toggleChords: platform === 'win32' ? [TOGGLE_CHORD] : [],
    setSecondaryWindowProvider(provider, close = closeSecondaryWindow) {
      getSecondaryWindow = provider
      closeSecondaryWindow = close
    },
    bindWindowToggleShortcut: (window) => window.on('key', (chord) => chord === TOGGLE_CHORD && leave(window)),
    closeSecondaryWindow: () => closeSecondaryWindow(),
  }
}
