import type { AppWindow, Unsubscribe } from '@desktop/types'

const TOGGLE_CHORD = 'C-Tab'

type WindowProvider = () => AppWindow | undefined

export interface WindowToggle {
  /** To open a window with: the keys that its page must not get. */
  readonly toggleChords: string[]
  setSecondaryWindowProvider(provider: WindowProvider): void
  bindWindowToggleShortcut(window: AppWindow): Unsubscribe
}

/** On Windows, Ctrl+Tab goes to and fro between the main window and the one beside it. */
export function createWindowToggle(platform: NodeJS.Platform, getMainWindow: WindowProvider): WindowToggle {
  let getSecondaryWindow: WindowProvider = () => undefined

  function toggle(from: AppWindow, chord: string) {
    const [main, secondary] = [getMainWindow(), getSecondaryWindow()]
    if (chord !== TOGGLE_CHORD || !main || !secondary || main.isClosed() || secondary.isClosed()) return
    const target = from === secondary ? main : secondary
    target.focus().catch(() => {})
  }

  return {
    toggleChords: platform === 'win32' ? [TOGGLE_CHORD] : [],
    setSecondaryWindowProvider: (provider) => void (getSecondaryWindow = provider),
    bindWindowToggleShortcut: (window) => window.on('key', (chord) => toggle(window, chord)),
  }
}
