import { LAYOUT_AND_PUNCTUATION } from '@shared/text/plain-text'

const MIN_SEGMENT_LENGTH = 30
const PARAGRAPH_BREAK = '\n\n'
const AFTER_SENTENCE = /(?<=[。！？!?；;])/

/** Whole sentences, packed up to the length. A sentence that is longer stays whole. */
function splitLongUnit(unit: string, maxLength: number): string[] {
  if (unit.length <= maxLength) return [unit]
  const pieces: string[] = []
  let piece = ''
  for (const sentence of unit.split(AFTER_SENTENCE).map((text) => text.trim())) {
    if (piece && piece.length + sentence.length > maxLength) {
      pieces.push(piece)
      piece = ''
    }
    piece += sentence
  }
  return piece ? [...pieces, piece] : pieces
}

/** The end of a segment, from the start of a sentence where there is one. */
function buildOverlapSeed(segment: string, length: number): string {
  const [cut = '', ...sentences] = segment.slice(-length).split(AFTER_SENTENCE)
  return sentences.join('').trim() || cut.trim()
}

/** Overlapping segments of about `maxLength`, each distinct text once. */
export function splitForEmbedding(text: string, maxLength: number): string[] {
  const overlap = Math.max(40, Math.floor(maxLength * 0.18))
  const paragraphs = text.split(/\n{2,}/).map((paragraph) => paragraph.trim())
  const segments: string[] = []
  let segment = ''
  for (const unit of paragraphs.filter(Boolean).flatMap((paragraph) => splitLongUnit(paragraph, maxLength))) {
    if (segment && segment.length + PARAGRAPH_BREAK.length + unit.length > maxLength) {
      segments.push(segment)
      segment = buildOverlapSeed(segment, overlap)
    }
    segment = segment ? segment + PARAGRAPH_BREAK + unit : unit
  }
  return [...new Set([...segments, segment])].filter(({ length }) => length >= MIN_SEGMENT_LENGTH)
}

const wordsOf = (text: string) => text.replace(LAYOUT_AND_PUNCTUATION, '')

/** Of a segment, the sentences that still stand in the text, whatever their punctuation. Empty when there are none. */
export function standingSentences(segment: string, text: string): string {
  const present = wordsOf(text)
  const sentences = segment.split(AFTER_SENTENCE).filter(wordsOf)
  const standing = sentences.map((sentence) => (present.includes(wordsOf(sentence)) ? sentence : '…'))
  return wordsOf(standing.join('')) && standing.join('').replace(/…{2,}/g, '…')
}
