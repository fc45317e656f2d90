import { uniqueId } from '@shared/values'
import { computed, nextTick, onScopeDispose, shallowReactive, watch } from 'vue'
import { announce } from './announcements'

const PAUSE_MS = 2000
/** Where another dialog has the keyboard, no Tab leads to the sign of a waiting one. */
export const OPENING_KEY = 'F6'

/**
 * One dialog or question. What the author did not just ask for waits until he pauses, and leaves the keyboard in his
 * text until he clicks or tabs into it.
 */
export interface Turn {
  /** Of the dialog's element. */
  id: string
  title: string
  isShown: boolean
  /** The author writes on, or has put it aside: a sign keeps it in reach. */
  isSigned: boolean
  isUnasked: boolean
  /** It is shown, and the author's text still has the keyboard. */
  isBeside: boolean
}

const turns = shallowReactive(new Set<Turn>())
export const signedTurns = computed(() => [...turns].filter(({ isSigned }) => isSigned))
const besideTurn = () => [...turns].find(({ isBeside }) => isBeside)

const NO_TEXT = ['button', 'checkbox', 'color', 'file', 'radio', 'range', 'reset', 'submit']
const isText = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.matches('textarea') ||
    (target instanceof HTMLInputElement && !NO_TEXT.includes(target.type)))

/** Whether what is typed now gets into a text. */
export const isInText = (): boolean => isText(document.activeElement)

/** Keys that send a form or leave it. All others belong to the writing. */
function isCommand({ target, key, isComposing, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (!isText(target)) return true
  if (isComposing || key === 'Process') return false
  const isWithControl = ctrlKey || metaKey || altKey
  // A message's field says that Enter sends it.
  const isSending = target instanceof HTMLInputElement || (target.enterKeyHint === 'send' && !shiftKey)
  if (key === 'Enter') return isWithControl || isSending
  return key === 'Escape' || /^F\d/.test(key) || (isWithControl && /^[^acvxyz]$/i.test(key))
}

let lastInputAt = Number.NEGATIVE_INFINITY
let answeredUntil = Number.NEGATIVE_INFINITY
/** What comes within `answerMs` is the answer to this input. */
function note(answerMs: number): void {
  lastInputAt = performance.now()
  answeredUntil = lastInputAt + answerMs
}
const isPausing = () => performance.now() - lastInputAt >= PAUSE_MS
const hasJustAsked = () => !isInText() || performance.now() < answeredUntil

function show(turn: Turn, isBeside = false): void {
  // Its keys would go to the one underneath.
  const other = besideTurn()
  if (other && other !== turn) putAside(other)
  Object.assign(turn, { isBeside, isSigned: false, isShown: true })
  if (isBeside) void nextTick(() => letTextKeepKeyboard(turn)).then(() => announce(turn.title))
}

async function arrive(turn: Turn): Promise<void> {
  turns.add(turn)
  if (hasJustAsked()) return show(turn)
  turn.isUnasked = true
  const arrivedAt = performance.now()
  // The author can look at one after the other only.
  while (!isPausing() || besideTurn()) {
    await new Promise((resolve) => setTimeout(resolve, 100))
    if (!turns.has(turn) || turn.isShown) return
    turn.isSigned ||= performance.now() - arrivedAt > PAUSE_MS
  }
  show(turn, isInText())
}

function leave(turn: Turn): void {
  turns.delete(turn)
  Object.assign(turn, { isBeside: false, isSigned: false, isShown: false })
}

/** Undecided as it is, it stays in reach. */
export function putAside(turn: Turn): void {
  Object.assign(turn, { isBeside: false, isSigned: true, isShown: false })
}

export const openSigned = (turn = signedTurns.value.at(-1)): void => turn && show(turn)

/** For a dialog that is shown whenever it `isWanted` and its turn has come. */
export function useTurn(title: () => string, isWanted: () => boolean, isUnasked = false): Turn {
  const turn = shallowReactive({
    id: uniqueId('dialog'),
    title: '',
    isShown: false,
    isSigned: false,
    isUnasked,
    isBeside: false,
  })
  watch(
    isWanted,
    (wanted) => {
      turn.title = title()
      if (wanted) void arrive(turn)
      else leave(turn)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => leave(turn))
  return turn
}

const dialogOf = ({ id }: Turn) => document.getElementById(id)

/** The kit's trap takes every focus that its dialog does not contain, also when the author comes back to the window. */
function letTextKeepKeyboard(turn: Turn): void {
  const dialog = dialogOf(turn)
  if (dialog) dialog.contains = (node) => turn.isBeside || Node.prototype.contains.call(dialog, node)
}

function enter(turn: Turn): void {
  turn.isBeside = false
  // The trap leads on from its edge to the first field.
  const edge = dialogOf(turn)?.previousElementSibling
  if (edge instanceof HTMLElement) edge.focus({ preventScroll: true })
}

function take(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

function onKey(event: KeyboardEvent): void {
  const turn = besideTurn()
  const { key, isComposing } = event
  if (key === OPENING_KEY && signedTurns.value.length > 0) {
    take(event)
    openSigned()
  } else if (turn && !isComposing && (key === 'Tab' || key === 'Escape')) {
    take(event)
    if (key === 'Tab') enter(turn)
    else putAside(turn)
  } else note(isCommand(event) ? PAUSE_MS : 0)
}

function onPress(event: MouseEvent): void {
  const turn = besideTurn()
  const target = event.target as Element
  if (turn && target.closest(`#${turn.id}`)) turn.isBeside = false
  else if (turn && !target.closest('#messages')) {
    take(event)
    putAside(turn)
  }
  // Whoever has pressed a button waits for what comes of it, though his text has kept the keyboard.
  if (target.closest('button, .n-dropdown-menu')) note(Number.POSITIVE_INFINITY)
  else note(isText(target) || target.closest('.n-input') ? 0 : PAUSE_MS)
}

document.addEventListener('keydown', onKey, true)
document.addEventListener('mousedown', onPress, true)
// A step through the history comes from the browser's own buttons and keys.
window.addEventListener('popstate', () => note(PAUSE_MS))
// Words also come by voice, or out of the list of an input method.
document.addEventListener('input', ({ target, isTrusted }) => isTrusted && isText(target) && note(0), true)
