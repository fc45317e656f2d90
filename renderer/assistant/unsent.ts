import { useUnsaved } from '@renderer/design/unsaved'

/** A shorter message, or a quick action that nobody has added to, is soon typed again. */
const WORTH_ASKING_LENGTH = 100

/** A pasted outline or a long wish is gone with the window while it stands in its field. */
export const useUnsentMessages = (name: string, messages: () => Iterable<string>): void =>
  useUnsaved(() => [...messages()].some((text) => text.trim().length >= WORTH_ASKING_LENGTH) && name)
