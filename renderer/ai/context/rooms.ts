// How much of a book a prompt may hold on the line that the author has chosen.
import { useAppStore } from '@renderer/store'
import { roomIn } from '@shared/ai/context-budget'
import type { CloudModelEntry } from '@shared/cloud/types'
import { findWritingEntry } from '@shared/cloud/writing-runtime'
import { shallowRef } from 'vue'

const knownLines = shallowRef<readonly CloudModelEntry[]>([])

/** Told by whoever reads the account's list. Until then the line counts as an ordinary one. */
export function noteWritingLines(lines: readonly CloudModelEntry[]): void {
  knownLines.value = lines
}

/** Asked by every prompt that holds more of a long book than of a short one: the characters are those of a 128k window. */
export function roomOnLine(characters: number): number {
  if (knownLines.value.length === 0) return characters
  const { model, modelSelectionMode } = useAppStore().appSettings
  const line = findWritingEntry(knownLines.value, { model, modelSelectionMode })
  return roomIn(line?.writing?.contextWindow, characters)
}
