import { isInText } from './unasked'
import { whileShown } from './while-shown'

type Step = 'undo' | 'redo'

const STEPS: Record<string, Step> = { historyUndo: 'undo', historyRedo: 'redo' }

let takeInPage: ((step: Step) => void) | undefined

/** For the main text of a page: it takes the steps that no field has the keyboard for. */
export function takeUndoOfPage(take: (step: Step) => void): void {
  whileShown((signal) => {
    takeInPage = take
    signal.addEventListener('abort', () => {
      if (takeInPage === take) takeInPage = undefined
    })
  })
}

const isDialogOpen = () => document.querySelector('[role="dialog"]') !== null

function stepOfKey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): Step | undefined {
  if (altKey || !(ctrlKey || metaKey)) return undefined
  if (key.toLowerCase() === 'z') return shiftKey ? 'redo' : 'undo'
  return key.toLowerCase() === 'y' ? 'redo' : undefined
}

/**
 * Undo and redo belong to the field that has the keyboard, else to the page's text. The browser has one history for the
 * whole page: behind the last step of a field it goes on in a text that the author has left, and takes away its words.
 */
export function keepUndoInPlace(): void {
  document.addEventListener('keydown', (event) => {
    const step = stepOfKey(event)
    if (!step || event.defaultPrevented || isInText() || !takeInPage || isDialogOpen()) return
    event.preventDefault()
    takeInPage(step)
  })
  // Also by menu. It is sent to where the browser's next step was made.
  document.addEventListener(
    'beforeinput',
    (event) => {
      const step = STEPS[event.inputType]
      if (!step || (isInText() && event.target === document.activeElement)) return
      event.preventDefault()
      event.stopPropagation()
      if (!isInText() && !isDialogOpen()) takeInPage?.(step)
    },
    true,
  )
}
