import { expect, it } from 'vitest'
import { createPieceJoiner, type HostMessage, toPieces } from './wire'

it.each([1, 2, 3, 1000])('carries a message in pieces of %i units, each of which is sound text', (units) => {
  const message: HostMessage = { kind: 'event', channel: '+.', payload: '𠮷砚𠮷𠮷' }
  const join = createPieceJoiner()
  const joined = toPieces(JSON.stringify(message), units).map((piece) => join(Buffer.from(piece).toString()))
  expect(joined.filter(Boolean)).toEqual([message])
})
