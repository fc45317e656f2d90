// What the host and the page side of the layer say to each other. Both import this file.

/** The function through which a page speaks, and the one through which it is spoken to. */
export const SEND_BINDING = '__desktopSend'
export const RECEIVE_FUNCTION = '__desktopReceive'

export interface PageSettings {
  origin: string
  /** The only page of the origin that the window shows; any when absent. */
  path?: string
  chords: string[]
  title?: string
  icon?: string
  /** The pages of the origin that may open in further windows. The engine refuses all others when it is absent. */
  popupPaths?: string[]
}

/** Whether a page may open a further window on the address. A blank one waits for its address. */
export function mayPopUp(
  { href, origin, pathname, username }: URL,
  settings: Pick<PageSettings, 'origin' | 'popupPaths'>,
) {
  if (href === 'about:blank') return true
  return origin === settings.origin && !username && settings.popupPaths?.includes(pathname) === true
}

export type PageMessage =
  | { kind: 'request'; id: number; channel: string; payload?: unknown }
  | { kind: 'key'; chord: string }
  | { kind: 'navigation'; address: string }
  | { kind: 'resized' }
  | { kind: 'state'; state: 'focused' | 'blurred' | 'minimized' | 'restored' }

export type HostMessage =
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; payload?: unknown }

/** A box that the layer draws over a page. */
export interface Box {
  type?: 'info' | 'warning' | 'error'
  title: string
  message: string
  detail?: string
  buttons: string[]
  defaultId: number
  cancelId: number
  /** When set, the box has a text field that starts with this value. */
  input?: string
}

export interface BoxAnswer {
  button: number
  input: string
}

/** The page's end of the request channels. */
export interface PageHost {
  invoke(channel: string, payload?: unknown): Promise<unknown>
  on(channel: string, listener: (payload: unknown) => void): () => void
  listenerCount(channel: string): number
}

// One protocol message above 100 MiB kills the pipe, so long texts travel in pieces.
// Small ones, since page, browser and host then work on a long text side by side.
const PIECE_UNITS = 256 * 1024
const MORE = '+'
export const LAST = '.'

/** Never inside a surrogate pair, half of which would not survive the way. */
export function* cut(text: string, units = PIECE_UNITS): Generator<string, void> {
  for (let start = 0; start < text.length; ) {
    let end = start + units
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end++
    yield text.slice(start, end)
    start = end
  }
}

/** Takes a message in JSON text. */
export function toPieces(text: string, pieceUnits?: number): string[] {
  return [...cut(text, pieceUnits)].map((part, index, parts) => (index < parts.length - 1 ? MORE : LAST) + part)
}

/** Takes pieces in order and answers the message with the last one. */
export function createPieceJoiner<Message extends PageMessage | HostMessage>(): (piece: string) => Message | undefined {
  let text = ''
  return (piece) => {
    text += piece.slice(1)
    if (piece.startsWith(MORE)) return undefined
    const whole = text
    text = ''
    return JSON.parse(whole)
  }
}
