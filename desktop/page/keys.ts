const isMac = navigator.userAgent.includes('Macintosh')

// New windows, history, print, find, reload, zoom, developer tools: the browser's commands are not the application's.
const BROWSER_COMMAND =
  /^(C-[ntwospuhjdrlgfke0=+-]|C-S-[ntwioscjbmrgp+]|C-S-Delete|C-(S-)?Tab|(C-|S-)?F(1|3|5|6|7|12))$/i
// On a Mac these move the caret.
const HISTORY_COMMAND = /^A-(ArrowLeft|ArrowRight|Home)$/

/** `C-` is Command on a Mac and Control elsewhere. */
function chordOf(event: KeyboardEvent): string {
  const command = isMac ? event.metaKey : event.ctrlKey
  return `${command ? 'C-' : ''}${event.shiftKey ? 'S-' : ''}${event.altKey ? 'A-' : ''}${event.key}`
}

function stopBrowserCommand(event: KeyboardEvent) {
  const chord = chordOf(event)
  if (BROWSER_COMMAND.test(chord) || (!isMac && HISTORY_COMMAND.test(chord))) event.preventDefault()
}

/** Takes the host's chords before the page sees them, and keeps the browser's own commands from running. */
export function guardKeys(chords: string[], report: (chord: string) => void): void {
  const onKeyDown = (event: KeyboardEvent) => {
    const chord = chordOf(event)
    if (chords.includes(chord) && !event.repeat) {
      event.preventDefault()
      event.stopImmediatePropagation()
      return report(chord)
    }
    // Editors ignore a key that is already prevented, so this has to be the very last listener.
    removeEventListener('keydown', stopBrowserCommand)
    addEventListener('keydown', stopBrowserCommand)
  }
  addEventListener('keydown', onKeyDown, true)
}
