import type { Piece, Pieces } from './completion'

const OPENING = /^\s*<(think|thinking|thought)>/
const LONGEST_OPENING = '<thinking>'.length

/** Parts a text into the thoughts that it opens with and the answer. A tag further on belongs to the answer. */
class ThoughtSplitter {
  private phase: 'opening' | 'thought' | 'gap' | 'answer' = 'opening'
  private closing = ''
  /** What may still turn out to be a tag. */
  private held = '';

  *push(delta: string): Generator<Piece> {
    this.held += delta
    if (this.phase === 'opening') this.readOpening()
    if (this.phase === 'thought') {
      const end = this.held.indexOf(this.closing)
      yield* this.release('reasoning', end < 0 ? this.lastPossibleTag() : end)
      if (end >= 0) this.enter('gap', this.closing.length)
    }
    if (this.phase === 'gap' && this.held.trim()) this.enter('answer', this.held.search(/\S/))
    if (this.phase === 'answer') yield* this.release('text')
  }

  *finish(): Generator<Piece> {
    if (this.phase !== 'gap') yield* this.release(this.phase === 'thought' ? 'reasoning' : 'text')
  }

  private readOpening(): void {
    const tag = OPENING.exec(this.held)
    const start = this.held.trimStart()
    if (tag) {
      this.closing = `</${tag[1]}>`
      this.enter('thought', tag[0].length)
    } else if (start && (!start.startsWith('<') || start.length >= LONGEST_OPENING)) {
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
    if (delta) yield { kind, delta }
  }
}

/** Many servers leave a model's thinking in its text, between tags. There it would become part of the chapter. */
export async function* liftThinkTags(pieces: Pieces): AsyncGenerator<Piece> {
  const splitter = new ThoughtSplitter()
  for await (const piece of pieces) {
    if (piece.kind === 'text') {
      yield* splitter.push(piece.delta)
      continue
    }
    if (piece.kind !== 'reasoning') yield* splitter.finish()
    yield piece
  }
}
