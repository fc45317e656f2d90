// A book gathers thousands of versions and de-AI texts, and hardly one is ever opened. They stay on the host, and in a page
// a digest stands in the place of each. To a digest nothing can be done but to ask the host for its text: saved, it changes
// nothing, so that a text which was not loaded never passes for an empty one.
import { cutText } from '@shared/values'
import { textFingerprint } from './fingerprint'
import {
  collapseWhitespace,
  getChapterCharacterCount,
  getChapterPreviewText,
  getPlainTextFromEditorContent,
} from './plain-text'

const DIGEST = /^<!--digest ([\da-z]+-[\da-z]+) (\d+)-->/
const PREVIEW_LENGTH = 120
/** A shorter text travels as it is. */
const LONG_TEXT = 400

/** The length, the first words and the fingerprint of a long text, as one text. */
export function digestOf(text: string): string {
  if (text.length < LONG_TEXT || isDigest(text)) return text
  const plain = getPlainTextFromEditorContent(text)
  // A book can have fifty thousand of them.
  const preview = cutText(collapseWhitespace(plain.slice(0, LONG_TEXT)), PREVIEW_LENGTH)
  return `<!--digest ${textFingerprint(text)} ${plain.length}-->${preview}`
}

export const isDigest = (text: unknown): boolean => typeof text === 'string' && DIGEST.test(text)

/** Of a text or its digest. */
export const fingerprintOf = (text: string) => DIGEST.exec(text)?.[1] ?? textFingerprint(text)

/** Either may be a digest. */
export const isSameText = (text: string, other: string): boolean =>
  text === other || (isDigest(text) !== isDigest(other) && fingerprintOf(text) === fingerprintOf(other))

/** Of a stored body or its digest. */
export const characterCountOf = (text: string): number =>
  Number(DIGEST.exec(text)?.[2] ?? getChapterCharacterCount(text))

/** The first words of a stored body or of its digest, on one line. */
export const previewOf = (text: string): string =>
  isDigest(text) ? text.replace(DIGEST, '') : cutText(getChapterPreviewText(text), PREVIEW_LENGTH)
