/*
 * Finds a term in the document, highlights its matches and steps through or replaces them. The
 * plugin state holds the term, the matches, the current index and the decorations together.
 * Commands do not write that state: they attach a message to their transaction, and the plugin's
 * apply function works out the next state from the message and the changed document. Replacing
 * edits the same transaction that carries the message, so text and highlights change at once. The
 * search for a passage stands apart and uses none of this state.
 */
import { escapeRegExp, foldCase, normalizeQuery, searchForm } from '@shared/text/search'
import { clamp } from '@shared/values'
import { type Command, Extension } from '@tiptap/core'
import { closeHistory, isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { mapRanges, type TextRange } from './ranges'
import { placeOfPassage, textsOf, withPlainSpaces } from './review-anchors'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    editorSearch: {
      /**
       * Leaving out the second argument searches without regard to case, whatever the previous
       * search did.
       */
      setSearchTerm(term: string, caseSensitive?: boolean): ReturnType
      /** To the first match from this position on. */
      resumeSearch(position: number): ReturnType
      nextSearchMatch(): ReturnType
      prevSearchMatch(): ReturnType
      replaceCurrentMatch(replacement: string): ReturnType
      replaceAllMatches(replacement: string): ReturnType
    }
  }
}

/**
 * The index lies within the matches, or is 0 when there are none.
 */
interface SearchState {
  term: string
  caseSensitive: boolean
  matches: TextRange[]
  currentIndex: number
  decorations: DecorationSet
}

/**
 * Fields left out keep their held values, so an empty message simply searches again.
 */
type SearchMessage = Partial<Pick<SearchState, 'term' | 'caseSensitive' | 'currentIndex'>> & {
  /** The current match becomes the first one from this position on. */
  resumeAt?: number
}

const SEARCH_KEY = new PluginKey<SearchState>('editorSearch')

const NO_SEARCH: SearchState = {
  term: '',
  caseSensitive: false,
  matches: [],
  currentIndex: 0,
  decorations: DecorationSet.empty,
}

/**
 * Falls back to the empty search for a state in which the plugin is not registered.
 */
export const searchStateOf = (state: EditorState): SearchState => SEARCH_KEY.getState(state) ?? NO_SEARCH

/** Within a paragraph, also across changes of the formatting. */
export function findMatches(doc: Node, term: string, caseSensitive: boolean): TextRange[] {
  const comparable = (text: string) => (caseSensitive ? text : foldCase(text))
  // Offsets in the compared text are used as offsets in the document, so folding must keep the
  // length of the text.
  const sought = comparable(withPlainSpaces(term))
  // Who types can't means can’t as well.
  const spelt = escapeRegExp(sought).replace(/(?<=[a-z])['’]/gi, "['’]")
  // An empty term becomes a pattern that can never match, where an empty pattern would match at
  // every position. The class for apostrophes stands for one character, so a match is as long as
  // the term. In a block starting at 10, a term of 4 characters found at index 3 gives 13 to 17.
  const pattern = new RegExp(spelt || '(?!)', 'g')
  return textsOf(doc).blocks.flatMap(({ start, text }) =>
    Array.from(comparable(text).matchAll(pattern), ({ index }) => ({
      from: start + index,
      to: start + index + sought.length,
    })),
  )
}

/** Where a text stands first, as a search box finds it. It may run over several paragraphs. */
export function findPassage(doc: Node, text: string): TextRange | undefined {
  // Blanks in the query match any run of white space, line breaks included, which lets a passage
  // go on into the next paragraph.
  const pieces = normalizeQuery(text).split(' ').map(escapeRegExp)
  const match = new RegExp(pieces.join('\\s+')).exec(searchForm(textsOf(doc).whole))
  return match ? placeOfPassage(doc, { from: match.index, to: match.index + match[0].length }) : undefined
}

function highlight(doc: Node, matches: TextRange[], currentIndex: number): DecorationSet {
  const marks = matches.map(({ from, to }, index) =>
    Decoration.inline(from, to, { class: index === currentIndex ? 'search-match current' : 'search-match' }),
  )
  return DecorationSet.create(doc, marks)
}

/**
 * Returns the held object itself when there is no message and no edit that could affect a search.
 */
function nextSearchState(transaction: Transaction, held: SearchState): SearchState {
  const message: SearchMessage | undefined = transaction.getMeta(SEARCH_KEY)
  const { doc, mapping } = transaction
  if (!message && !(transaction.docChanged && held.term)) return held
  // New highlights would rebuild the text node that the input method is writing into.
  if (!message && transaction.getMeta('composition') !== undefined) {
    return { ...held, matches: mapRanges(held.matches, mapping), decorations: held.decorations.map(mapping, doc) }
  }
  const { term, caseSensitive } = { ...held, ...message }
  // Clearing the term drops the matches and highlights along with it.
  if (!term) return NO_SEARCH
  const matches = findMatches(doc, term, caseSensitive)
  // Others may have come or gone before the current one. An undo brings back the one that was replaced.
  const { from: heldAt = 0 } = held.matches[held.currentIndex] ?? {}
  // Unless told otherwise, the search goes on from where the current match has moved to.
  const { resumeAt = mapping.map(heldAt) } = message ?? {}
  // An index in the message wins over a position. Undo and redo keep the held index.
  const wanted = message?.currentIndex ?? (isHistoryTransaction(transaction) ? held.currentIndex : undefined)
  // With matches at 5, 20 and 40, resuming at 21 gives index 2. Resuming at 41 finds none and
  // gives -1, which the clamp turns into 0, so the search begins again at the top.
  const index = wanted ?? matches.findIndex(({ from }) => from >= resumeAt)
  // A held index of 4 with three matches left becomes 2. With no matches the upper bound would be
  // -1, so it is raised to 0.
  const currentIndex = clamp(index, 0, Math.max(0, matches.length - 1))
  return { term, caseSensitive, matches, currentIndex, decorations: highlight(doc, matches, currentIndex) }
}

/**
 * A transaction holds one message under this key, so a second call on it replaces the first.
 * Returning true reports the command as done.
 */
function tell(transaction: Transaction, message: SearchMessage): true {
  transaction.setMeta(SEARCH_KEY, message)
  return true
}

/** Looks for the term again, after a composition during which the matches were only moved along. */
export const refreshSearch: Command = ({ tr }) => tell(tr, {})

function stepBy(step: number): Command {
  return ({ editor, tr }) => {
    const { matches, currentIndex } = searchStateOf(editor.state)
    // Adding the length keeps the sum from going negative. From the first of 3 matches, a step
    // back gives (0 - 1 + 3) % 3 = 2, the last.
    return matches.length > 0 && tell(tr, { currentIndex: (currentIndex + step + matches.length) % matches.length })
  }
}

function replaceMatches(replacement: string, pick: (matches: TextRange[], current: number) => TextRange[]): Command {
  return ({ editor, tr }) => {
    const { term, caseSensitive, currentIndex } = searchStateOf(editor.state)
    // Searches the transaction's own document, which earlier commands in a chain may have changed
    // since the held matches were found.
    const picked = pick(findMatches(tr.doc, term, caseSensitive), currentIndex)
    // Its end is mapped through the edits below to find where to go on. If "ab" at 5 to 7 becomes
    // "abab", the end moves to 9, behind both new occurrences.
    const last = picked.at(-1)
    if (!editor.isEditable || !last) return false
    // Goes from the last match to the first, so that the positions still to come are not shifted.
    for (const { from, to } of picked.toReversed()) {
      // The new text takes the formatting at the start of the match, even if the match runs across
      // several formats. An empty replacement is a deletion, as a text node cannot be empty.
      if (replacement) tr.replaceWith(from, to, editor.schema.text(replacement, tr.doc.nodeAt(from)?.marks))
      else tr.delete(from, to)
    }
    // Going on behind the replacement keeps one that holds the term from being replaced again and again.
    return tell(closeHistory(tr), { resumeAt: tr.mapping.map(last.to) })
  }
}

export const EditorSearchExtension = Extension.create({
  name: 'editorSearch',
  addCommands: () => ({
    setSearchTerm:
      (term, caseSensitive = false) =>
      ({ tr }) =>
        tell(tr, { term, caseSensitive, currentIndex: 0 }),
    resumeSearch:
      (position) =>
      ({ tr }) =>
        tell(tr, { resumeAt: position }),
    nextSearchMatch: () => stepBy(1),
    prevSearchMatch: () => stepBy(-1),
    // An index beyond the fresh matches gives an empty slice, and the command then returns false.
    replaceCurrentMatch: (text) => replaceMatches(text, (matches, current) => matches.slice(current, current + 1)),
    replaceAllMatches: (text) => replaceMatches(text, (matches) => matches),
  }),
  addProseMirrorPlugins: () => [
    new Plugin<SearchState>({
      key: SEARCH_KEY,
      state: { init: () => NO_SEARCH, apply: nextSearchState },
      props: { decorations: (state) => searchStateOf(state).decorations },
    }),
  ],
})
