import type { Backend } from '../backend'
import type { Exchange } from '../http/exchange'

export interface Route {
  methods: readonly ('GET' | 'HEAD' | 'POST' | 'PUT')[]
  /** The whole path, or the beginning of it when it ends in a slash. */
  path: string
  /** Writes the whole answer. What it throws is answered with its message. */
  handle(backend: Backend, exchange: Exchange): Promise<unknown> | undefined
}
