/*
 * Saves payloads one after another through `createAbridgedSaves` and counts the characters that
 * travel each time. The fake backend keeps what `restore` puts together as the base for the next
 * save, and after each save it must hold the whole payload. One run has a backend that says
 * `takesAbridged`, the other a backend that does not.
 */
import { aCharacter, aPayload } from '@shared/testing/builders'
import { type AbridgedPayload, OUT_OF_STEP, restore } from '@shared/workspace/abridged'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { createAbridgedSaves } from './abridged-saves'
import { createWebContext } from './core/context'
import { failedResult, VqWebHttpError } from './transport/http-error'

/** It puts together what it is sent as the host does, and says so or not. */
function startBackend(takesAbridged?: true) {
  const backend = { held: undefined as AbridgedPayload | undefined, sentCharacters: 0 }
  const save = createAbridgedSaves(createWebContext(), async (payload) => {
    backend.sentCharacters = payload.workspaces.p1?.characters?.length ?? 0
    try {
      backend.held = restore(payload, backend.held)
    } catch {
      // What `restore` throws becomes a failed answer with `OUT_OF_STEP`, on which `save` forgets
      // its base and sends everything again.
      return failedResult(new VqWebHttpError(''), { success: false, code: OUT_OF_STEP })
    }
    return { ok: true, status: 200, data: { success: true, takesAbridged } }
  })
  async function charactersSentWith(payload: WorkspacePayload): Promise<number> {
    expect(await save(payload)).toMatchObject({ ok: true })
    expect(backend.held).toMatchObject(payload)
    return backend.sentCharacters
  }
  return { backend, charactersSentWith }
}

const first = aPayload({ characters: [aCharacter({ id: 'a' }), aCharacter({ id: 'b' })] })

function withCharacter(payload: WorkspacePayload, id: string): WorkspacePayload {
  const p1 = payload.workspaces.p1!
  return { ...payload, workspaces: { p1: { ...p1, characters: [aCharacter({ id }), ...p1.characters] } } }
}

it('sends what has changed, and all of it to a backend that holds something else', async () => {
  const { backend, charactersSentWith } = startBackend(true)
  expect(await charactersSentWith(first)).toBe(2)
  const second = withCharacter(first, 'c')
  expect(await charactersSentWith(second)).toBe(1)
  // The page has loaded its works anew.
  backend.held = first
  // The first try is refused, as the backend's base is no longer that of the page. `save` then
  // sends d, c, a and b, and the count is that of this last try.
  expect(await charactersSentWith(withCharacter(second, 'd'))).toBe(4)
  // c, a and b were all in the save before, so leaving out d sends no character.
  expect(await charactersSentWith(second)).toBe(0)
})

it('sends all to a backend that does not put the rest back', async () => {
  const { charactersSentWith } = startBackend()
  await charactersSentWith(first)
  expect(await charactersSentWith(withCharacter(first, 'c'))).toBe(3)
})
