import { expect, it } from 'vitest'
import { episodeCloudLibraryRows } from './cloud-library'

const sha256 = 'AB'.repeat(32)
const media = (members = {}) => ({ id: 'm', mediaType: 'image', sha256, url: '/m/a_b-1', ...members })
const link = (members = {}) => ({
  id: 'l',
  assetMediaId: 'm',
  assetNodeId: 'n',
  graphEntityId: 'e',
  graphEntityType: 'scene',
  ...members,
})
const rows = (picture = media(), refs = [link()]) =>
  episodeCloudLibraryRows({ nodes: [{ id: 'n', name: '客栈' }], media: [picture], refs })

it('offers a linked picture once for each node', () => {
  expect(rows(media(), [link(), link({ id: 'again' }), link({ assetNodeId: 'gone' })])).toEqual([
    {
      ...{ id: 'm', linkId: 'l', nodeId: 'n', entityId: 'e', kind: 'scene', kindLabel: '场景' },
      ...{ sha256: sha256.toLowerCase(), revision: 0, name: '客栈', preview: '/m/a_b-1' },
    },
    expect.objectContaining({ nodeId: 'gone', name: 'm' }),
  ])
  expect(rows(media({ url: '/m/a?ticket=1.f' }))[0]?.preview).toBe('/m/a?ticket=1.f')
  expect(rows(media({ url: 'https://example.com/m/a' }))[0]?.preview).toBe('')
})

it.each([{ mediaType: 'video' }, { deleted: true }, { revision: -1 }, { revision: 1.5 }, { sha256: 'ab' }])(
  'offers no media with %j',
  (members) => expect(rows(media(members))).toEqual([]),
)

it('offers nothing of an organization', () => {
  expect(rows(media(), [link({ graphEntityType: 'organization' })])).toEqual([])
})
