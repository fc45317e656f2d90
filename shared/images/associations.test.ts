/*
 * Checks how a chapter's asset choices are stored and read back: overrides are normalized, the
 * image for an episode or one of its segments is resolved, and prop links, cloud references, asset
 * paths and cloud rows are read. The tests share a well-formed cloud reference and a segment of
 * document d1, and spread them with a field or two changed to get a deviating case. Normalizing
 * drops bad entries one by one, whereas a cloud row with a single fault is refused whole.
 */
import { expect, test } from 'vitest'
import { normalizeChapterAssetAssociationOverrides, normalizePropCharacterLinks } from './associations'
import { resolveEpisodeImageOverride } from './image-overrides'
import {
  cloudAssetMediaReference,
  isAssetRelativePath,
  isManagedImagePath,
  parseCloudAssetMediaReference,
} from './references'
import { parseWebEpisodeCloudImages } from './web-episode-images'

/**
 * The order of the keys matters, because this is spread into an expected value that is compared as
 * JSON text.
 */
const ref = { cloudProjectId: 'cp', cloudNodeId: 'n', cloudMediaId: 'm', sha256: 'a'.repeat(64), revision: 0 }
const segment = { segmentText: '△雨夜', documentId: 'd1' }

test('stored overrides come out as one JSON text, at every pass', () => {
  // Of the two choices for `character:a:b` the later one wins. A document without a segment, a
  // segment without a document, a space in the key and an unknown asset type each cost the entry.
  // Among the cloud references it is the first of two with the same project and media that stays,
  // and a hash of 63 digits is refused.
  const once = normalizeChapterAssetAssociationOverrides({
    unlisted: true,
    imageOverrides: [
      { imagePath: 'first.png', assetKey: 'character:a:b' },
      { ...segment, assetKey: 'scene:s', imagePath: 's.png' },
      { assetKey: 'character:a:b', imagePath: 'last.png' },
      { assetKey: 'prop:p', imagePath: 'x.png', documentId: 'd1' },
      { assetKey: 'prop:p', imagePath: 'x.png', segmentText: '△' },
      { assetKey: 'prop:a b', imagePath: 'x.png' },
      { assetKey: 'location:l', imagePath: 'x.png' },
    ],
    cloudAssetRefs: [
      { label: ' 图 ', ...ref, sha256: 'A'.repeat(64), revision: 1.5, state: 'pending', graphEntityType: 'prop' },
      { ...ref, cloudNodeId: 'repeat' },
      { ...ref, cloudMediaId: 'short', sha256: 'a'.repeat(63) },
      { ...ref, cloudMediaId: 'm2', revision: '3', state: 'ready', localCachePath: 'a\\b' },
    ],
    temporaryImages: [{ id: 't', path: ' ' }, { path: 'a\\b', id: 't', createdAt: 'soon' }, { id: 't', path: 'c' }, []],
    excludedPropItemIds: 'p',
    includedCharacterIds: [' c1 ', 'c1', '', 4, 'c2'],
  })
  // The revision 1.5 falls to 0 and "3" becomes a number. An unknown state and an entity type
  // without its id leave no key behind. The temporary image without a path is gone before
  // duplicates are looked for, so the second entry with the id `t` survives.
  const expected = JSON.stringify({
    includedCharacterIds: ['c1', 'c2'],
    excludedCharacterIds: [],
    includedSceneLocationIds: [],
    excludedSceneLocationIds: [],
    includedPropItemIds: [],
    excludedPropItemIds: [],
    temporaryImages: [{ id: 't', name: '临时素材', path: 'a/b', createdAt: '1970-01-01T00:00:00.000Z' }],
    cloudAssetRefs: [
      { ...ref, label: '图' },
      { ...ref, cloudMediaId: 'm2', revision: 3, localCachePath: 'a/b', state: 'ready' },
    ],
    imageOverrides: [
      { assetKey: 'character:a:b', imagePath: 'last.png' },
      { assetKey: 'scene:s', imagePath: 's.png', ...segment },
    ],
  })
  expect(JSON.stringify(once)).toBe(expected)
  // A second pass must change nothing, not even the order of the keys.
  expect(JSON.stringify(normalizeChapterAssetAssociationOverrides(once))).toBe(expected)
})

// A missing key and a stored null are different things: the first yields no key, the second an
// empty list.
test('absent image choices stay absent and empty ones empty', () => {
  expect(normalizeChapterAssetAssociationOverrides()).not.toHaveProperty('imageOverrides')
  expect(normalizeChapterAssetAssociationOverrides({ imageOverrides: null }).imageOverrides).toEqual([])
})

test('nothing is kept that a save would refuse', () => {
  const ids = Array.from({ length: 600 }, (_, index) => `id-${index}`)
  // The id of 257 characters is one too long. It is dropped before the list is cut, so it takes
  // none of the 500 places.
  const overrides = normalizeChapterAssetAssociationOverrides({
    includedPropItemIds: ['x'.repeat(257), ...ids],
    temporaryImages: ids.map((id) => ({ id, name: '\0', path: 'a\0.png' })),
  })
  expect(overrides.includedPropItemIds).toEqual(ids.slice(0, 500))
  expect(overrides.temporaryImages).toHaveLength(500)
  // A NUL is taken out of a text. The name has nothing left then and gets the default, while the
  // path keeps the rest.
  expect(overrides.temporaryImages[0]).toMatchObject({ name: '临时素材', path: 'a.png' })
})

// The segment's own picture shows only if its text occurs exactly once in the episode and the
// document matches. Two equal segments, another document or no list of segments lead to the choice
// for the whole episode, and a picture that is not among `images` is not shown at all.
test.each([
  [{ episodeSegments: ['△雨夜', '△清晨'] }, 'segment.png'],
  [{ episodeSegments: ['△雨夜', '△雨夜'] }, 'episode.png'],
  [{ episodeSegments: ['△雨夜'], documentId: 'd2' }, 'episode.png'],
  [{}, 'episode.png'],
  [{ episodeSegments: ['△雨夜'], images: ['other.png'] }, undefined],
])('with %j the episode shows %s', (query, expected) => {
  const assetKey = 'character:c1'
  const imageOverrides = [
    { assetKey, imagePath: 'segment.png', ...segment },
    { assetKey, imagePath: 'episode.png' },
  ]
  const images = ['episode.png', 'segment.png']
  // `query` is spread last, so a row can replace the document or the images.
  expect(resolveEpisodeImageOverride({ imageOverrides }, { assetKey, images, ...segment, ...query })).toBe(expected)
})

test('a segment keeps its picture when the author corrects, numbers, parts or joins it', () => {
  const texts = [
    ['林晚推开舱门', '雨水顺着门框往下淌', '她把灯举高', '货架后有人影'],
    ['周屿站在船头', '海风掀起他的衣角', '远处的灯塔亮了', '他没有回头'],
    ['两人隔着铁链对望', '链子在风里响', '林晚先开了口', '周屿把怀表放下'],
  ]
  const segment = (number: number, lines: readonly string[] = []) => `## 视频编号 0${number}｜${lines.join('，')}`
  const [first, second, third] = texts
  const choice = { assetKey: 'character:c1', documentId: 'd1', imagePath: 'night.png', segmentText: segment(2, second) }
  // Gives the positions, counted from 1, of the segments that show the picture. There is no choice
  // for the whole episode to fall back on, so a position appears only where the segment's own
  // choice was recognized.
  const shownIn = (episodeSegments: string[]) =>
    episodeSegments.flatMap((segmentText, index) => {
      const query = { assetKey: choice.assetKey, images: ['night.png'], documentId: 'd1', segmentText, episodeSegments }
      return resolveEpisodeImageOverride({ imageOverrides: [choice] }, query) ? [index + 1] : []
    })
  const parts = [second!.slice(0, 2), second!.slice(2)]
  // One phrase of four is reworded, and the picture stays with segment 2.
  expect(
    shownIn([first, ['周屿坐在船头', ...second!.slice(1)], third].map((lines, at) => segment(at + 1, lines))),
  ).toEqual([2])
  // Moved to the end, the segment also carries the number 03, and the picture follows the words,
  // not the number.
  expect(shownIn([third, first, second].map((lines, at) => segment(at + 1, lines)))).toEqual([3])
  // Parted in two, both halves show it.
  expect(shownIn([first, ...parts, third].map((lines, at) => segment(at + 1, lines)))).toEqual([2, 3])
  expect(shownIn([segment(1, [...first!, ...second!]), segment(2, third)])).toEqual([1])
  // When the segment is deleted, its neighbours do not inherit the picture.
  expect(shownIn([segment(1, first), segment(2, third)])).toEqual([])
})

// A list wins over the single id even when it is empty. The allowed ids keep the order of the
// links, and an empty list of allowed ids lets none through, unlike `undefined`.
test.each([
  [{ characterId: ' c1 ' }, undefined, ['c1']],
  [{ characterId: 'c1', characterIds: [] }, undefined, []],
  [{ characterIds: ['gone', 'c2', 'c1', 'c2'] }, new Set(['c1', 'c2']), ['c2', 'c1']],
  [{ characterId: 'c1' }, [], []],
])('the character links of %j', (prop, allowed, characterIds) => {
  expect(normalizePropCharacterLinks(prop, allowed)).toEqual({ characterId: characterIds[0] ?? '', characterIds })
})

test('cloud references survive any id, and malformed ones are none', () => {
  // The slash within the media id must not be taken for the one between the two ids, and the
  // scheme may be in capitals.
  const reference = cloudAssetMediaReference(' 项目 1 ', 'a/b').replace('cloud-asset', 'CLOUD-ASSET')
  expect(parseCloudAssetMediaReference(reference)).toEqual({ projectId: '项目 1', mediaId: 'a/b' })
  // One part too many, a broken percent encoding and a project id that is blank once decoded.
  for (const text of ['cloud-asset://p/m/x', 'cloud-asset://p/%E0', 'cloud-asset://%20/m']) {
    expect(parseCloudAssetMediaReference(text)).toBeNull()
  }
  expect(cloudAssetMediaReference(' ', 'm')).toBe('')
})

test('an asset path cannot lead out of the asset folder', () => {
  // Two dots inside a file name are harmless; only as a whole path segment do they lead upwards.
  const inside = ['assets/projects/p1/misc/a..b.png', 'assets/a.png']
  const outside = ['assets/../x', 'assets/a/..', 'assets//a', 'assets/a\\..\\b', 'assets/a\0', '/assets/a', 'assets/']
  expect([...inside, ...outside].filter(isAssetRelativePath)).toEqual(inside)
  // Lying in the asset folder is not enough for a managed image: `assets/a.png` is none.
  expect(inside.filter(isManagedImagePath)).toEqual([inside[0]])
})

test("an episode's cloud row is taken whole or not at all", () => {
  const row = { projectId: 'p', chapterId: 'c', cloudAssetRefs: [ref], associationRevision: 2, webEnabled: false }
  expect(parseWebEpisodeCloudImages(row, 'p', 'c')).toEqual(row)
  // A repeated reference spoils the row here, whereas the normalizer would drop the repeat and
  // keep the rest.
  const faults = [
    { cloudAssetRefs: [ref, ref] },
    { associationRevision: 1.5 },
    { associationRevision: -1 },
    { chapterId: 'd' },
  ]
  for (const fault of faults) expect(parseWebEpisodeCloudImages({ ...row, ...fault }, 'p', 'c')).toBeNull()
})
