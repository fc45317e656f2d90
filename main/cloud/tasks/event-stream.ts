const MAX_FRAME_LENGTH = 262_144
const EMPTY_LINE = /\r?\n\r?\n/

export interface ServerEvent {
  name: string
  data: string
}

function parseFrame(frame: string): ServerEvent {
  const valuesOf = (field: string) =>
    frame.split('\n').flatMap((line) => (line.startsWith(field) ? [line.slice(field.length).trimStart()] : []))
  return { name: valuesOf('event:')[0]?.trim() ?? '', data: valuesOf('data:').join('\n') }
}

/** The events of a server-sent stream. `onChunk` hears of every sign of life, comments included. */
export async function* readServerEvents(
  body: AsyncIterable<Uint8Array>,
  onChunk = () => {},
  maxFrameLength = MAX_FRAME_LENGTH,
): AsyncGenerator<ServerEvent> {
  const decoder = new TextDecoder()
  let unfinished = ''
  /** Half of an empty line may stand at its end. */
  let tail = ''
  for await (const chunk of body) {
    onChunk()
    const text = decoder.decode(chunk, { stream: true })
    const fresh = tail + text
    tail = fresh.slice(-3)
    unfinished += text
    if (unfinished.length > maxFrameLength) throw new Error('Task notification frame too large')
    // To look through a long frame with every chunk would take quadratic time.
    if (!EMPTY_LINE.test(fresh)) continue
    const frames = unfinished.replaceAll('\r\n', '\n').split('\n\n')
    unfinished = frames.pop() ?? ''
    yield* frames.map(parseFrame)
  }
}
