import type { Piece, Pieces } from './completion'

const OPENING = /^\s*<(think|thinking|thought)>/
const LONGEST_OPENING = '<thinking>'.length
const TAG = /<\/?(?:think|thinking|thought)>/
const BEGINNING_OF_TAG = /<\/?[a-z]{0,8}$/

/** Parts a text into the thoughts that it opens with and the answer. A tag further on belongs to the answer. */
class ThoughtSplitter {
  private phase: 'opening' | 'thought' | 'gap' | 'unproven' | 'answer' = 'opening'
  private closing = ''
  /** What may still turn out to be a tag. */
  private held = ''
  /** What counts as thought only because this model is known to begin with it. */
  private presumed = ''

  /** `unopened` is the closing tag of a model whose template opens the thinking unseen. */
  constructor(public unopened?: string) {}

  *push(delta: string): Generator<Piece> {
    this.held += delta
    if (this.phase === 'opening') this.readOpening()
    if (this.phase === 'thought') {
      const end = this.held.indexOf(this.closing)
      yield* this.release('reasoning', end < 0 ? this.lastPossibleTag() : end)
      if (end >= 0) this.enter('gap', this.closing.length)
    }
    if (this.phase === 'unproven') yield* this.searchForTag()
    if (this.phase === 'gap' && this.held.trim()) this.enter('answer', this.held.search(/\S/))
    if (this.phase === 'answer') yield* this.release('text')
  }

  *finish(isCut: boolean): Generator<Piece> {
    if (this.phase === 'gap') return
    yield* this.release(this.phase === 'thought' ? 'reasoning' : 'text')
    if (this.phase !== 'thought' || this.closing !== this.unopened || isCut || !this.presumed.trim()) return
    // This time the model did not think.
    this.unopened = undefined
    yield { kind: 'text', delta: this.presumed }
  }

  private readOpening(): void {
    const tag = OPENING.exec(this.held)
    const start = this.held.trimStart()
    if (tag) {
      this.closing = `</${tag[1]}>`
      this.unopened = undefined
      this.enter('thought', tag[0].length)
    } else if (start && (!start.startsWith('<') || start.length >= LONGEST_OPENING)) {
      this.closing = this.unopened ?? ''
      this.enter(this.unopened ? 'thought' : 'unproven', 0)
    }
  }

  /** Text that is already out cannot be taken back. A closing tag on a line of its own tells the reader what it was. */
  private *searchForTag(): Generator<Piece> {
    const tag = TAG.exec(this.held)
    const possible = this.held.search(BEGINNING_OF_TAG)
    yield* this.release('text', tag?.index ?? (possible < 0 ? this.held.length : possible))
    if (tag?.[0].startsWith('</')) {
      this.unopened = tag[0]
      this.enter('gap', tag[0].length)
      yield { kind: 'text', delta: '\n</think>\n' }
    } else if (tag) {
      this.enter('answer', 0)
    }
  }

  private lastPossibleTag(): number {
    const start = this.held.lastIndexOf('<')
    return start >= 0 && this.closing.startsWith(this.held.slice(start)) ? start : this.held.length
  }

  private enter(phase: typeof this.phase, skipped: number): void {
    this.phase = phase
    this.held = this.held.slice(skipped)
  }

  private *release(kind: 'text' | 'reasoning', length = this.held.length): Generator<Piece> {
    const delta = this.held.slice(0, length)
    this.held = this.held.slice(length)
    if (kind === 'reasoning') this.presumed += delta
    if (delta) yield { kind, delta }
  }
}

/** Many servers leave a model's thinking in its text, between tags. There it would become part of the chapter. */
export function createThoughtLifter() {
  const unopened = new Map<unknown, string | undefined>()
  return async function* liftThoughts(pieces: Pieces, model: unknown): AsyncGenerator<Piece> {
    const splitter = new ThoughtSplitter(unopened.get(model))
    for await (const piece of pieces) {
      if (piece.kind === 'text') {
        yield* splitter.push(piece.delta)
        continue
      }
      if (piece.kind === 'tool-call' || piece.kind === 'end') {
        yield* splitter.finish(piece.kind === 'end' && piece.finishReason === 'length')
        unopened.set(model, splitter.unopened)
      }
      yield piece
    }
  }
}
