// How much of a book a prompt may hold on the line that the author has chosen.
import { useAppStore } from '@renderer/store'
import { roomIn, textRoomIn } from '@shared/ai/context-budget'
import type { CloudModelEntry } from '@shared/cloud/types'
import { findWritingEntry } from '@shared/cloud/writing-runtime'
import { shallowRef } from 'vue'

const knownLines = shallowRef<readonly CloudModelEntry[]>([])

/** Told by whoever reads the account's list. Until then the line counts as an ordinary one. */
export function noteWritingLines(lines: readonly CloudModelEntry[]): void {
  knownLines.value = lines
}

function windowOfLine(): number | undefined {
  if (knownLines.value.length === 0) return undefined
  const { model, modelSelectionMode } = useAppStore().appSettings
  return findWritingEntry(knownLines.value, { model, modelSelectionMode })?.writing?.contextWindow
}

/** Asked by every prompt that holds more of a long book than of a short one: the characters are those of a 128k window. */
export const roomOnLine = (characters: number): number => roomIn(windowOfLine(), characters)

/** Asked for the one text that a request is about, where the rest of it is short. */
export const textRoomOnLine = (characters: number): number => textRoomIn(windowOfLine(), characters)
