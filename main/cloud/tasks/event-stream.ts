const MAX_FRAME_LENGTH = 262_144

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
  for await (const chunk of body) {
    onChunk()
    // Joined first: a CR LF may be split over two chunks.
    const text = (unfinished + decoder.decode(chunk, { stream: true })).replaceAll('\r\n', '\n')
    if (text.length > maxFrameLength) throw new Error('Task notification frame too large')
    const frames = text.split('\n\n')
    unfinished = frames.pop() ?? ''
    yield* frames.map(parseFrame)
  }
}
