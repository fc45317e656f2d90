import { Extension } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'

/** Whoever types without a pause gets back no more than this with one Ctrl+Z. */
const LONGEST_STEP_MS = 4000
const SENTENCE_END = /[。！？!?…][”’」』）]?$/

interface UndoStep {
  startedAt: number
  composition: unknown
}

const KEY = new PluginKey<UndoStep>('undoSteps')

function endsSentence({ selection: { $from } }: EditorState): boolean {
  return $from.parentOffset === 0 || SENTENCE_END.test($from.parent.textBetween(0, $from.parentOffset).slice(-2))
}

/** Keyed in behind 。 or ？, the mark belongs to the sentence that it closes. */
function closesSpeech({ selection: { $from } }: Transaction): boolean {
  return /[。！？!?…][”’」』）]$/.test($from.parent.textBetween(0, $from.parentOffset).slice(-2))
}

function beginsStep(transaction: Transaction, before: EditorState): boolean {
  const step = KEY.getState(before)
  const composition = transaction.getMeta('composition')
  // One composition arrives in many pieces.
  if (!step || (composition !== undefined && composition === step.composition)) return false
  return transaction.time - step.startedAt > LONGEST_STEP_MS || (endsSentence(before) && !closesSpeech(transaction))
}

/** Typed text becomes one step of the history for as long as nobody pauses; here a step also ends with its sentence. */
export const UndoStepsExtension = Extension.create({
  name: 'undoSteps',
  addProseMirrorPlugins: () => [
    new Plugin<UndoStep>({
      key: KEY,
      // The one place that sees a transaction before the history does.
      filterTransaction(transaction, state) {
        if (transaction.docChanged && beginsStep(transaction, state)) closeHistory(transaction)
        return true
      },
      state: {
        init: () => ({ startedAt: 0, composition: undefined }),
        apply(transaction, step, before) {
          if (!transaction.docChanged) return step
          const composition = transaction.getMeta('composition')
          return { startedAt: beginsStep(transaction, before) ? transaction.time : step.startedAt, composition }
        },
      },
    }),
  ],
})
