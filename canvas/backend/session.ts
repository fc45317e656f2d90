import type { ServerResponse } from 'node:http'
import type { CanvasBootstrapRequest } from '@shared/canvas/requests'
import type { BackendEvent } from '../board/outputs'

/** What the host opened last, and the pages that are to hear of it. */
export class CanvasSession {
  readonly #pages = new Set<ServerResponse>()
  opened?: CanvasBootstrapRequest
  /** Where the author saved last. The clips of an episode go to one folder. */
  savedIn?: string

  get isEditable(): boolean {
    return this.opened?.mode === 'editable'
  }

  /** Keeps the answer open and writes every event to it. */
  listen(response: ServerResponse): void {
    response.writeHead(200, { 'cache-control': 'no-store', 'content-type': 'text/event-stream' })
    // The page asks for the board as soon as it knows that it hears of changes.
    response.write(': listening\n\n')
    this.#pages.add(response)
    response.once('close', () => this.#pages.delete(response))
  }

  publish(event: BackendEvent): void {
    for (const page of this.#pages) page.write(`data: ${JSON.stringify(event)}\n\n`)
  }
}
