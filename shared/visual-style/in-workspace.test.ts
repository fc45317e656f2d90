import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import { expect, it } from 'vitest'

it("a project's style and its families' art directions survive loading and saving", () => {
  const workspace = {
    visualStyleProfile: { presetId: 'nichuan', renderMode: 'stylized-3d', sharedPrompt: ' 我改过的 ' },
    sceneFamilies: [{ id: 'f1', name: '侯府', spatialBlueprint: { artDirection: { presetId: 'gentry' } } }],
  }
  const loaded = normalizeWorkspacePayload({ projects: [{ id: 'p1' }], workspaces: { p1: workspace } })
  expect(loaded.workspaces.p1).toMatchObject({
    visualStyleProfile: { presetId: 'nichuan', renderMode: 'live-action', sharedPrompt: '我改过的' },
    sceneFamilies: [{ spatialBlueprint: { artDirection: { presetId: 'gentry', richness: 'refined' } } }],
  })
  expect(normalizeWorkspacePayload(JSON.parse(JSON.stringify(loaded))).workspaces).toEqual(loaded.workspaces)
})
