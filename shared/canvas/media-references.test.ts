import { expect, test } from 'vitest'
import {
  normalizeCanvasCharacterVoiceBindings,
  normalizeCanvasMediaRefs,
  readableImageBasename,
  resolveCanvasReferenceMediaDisplayName,
} from './media-references'

const ORIGIN = 'http://127.0.0.1:7777'

test.each([
  ['http://localhost:5173/output/a.png?x=1', `${ORIGIN}/output/a.png?x=1`],
  ['http://localhost:5173/assets/a.png', 'http://localhost:5173/assets/a.png'],
  ['https://localhost:5173/output/a.png', 'https://localhost:5173/output/a.png'],
  ['http://localhost/output/a.png', 'http://localhost/output/a.png'],
  ['http://media.example:5173/output/a.png', 'http://media.example:5173/output/a.png'],
  ['/output/b.png', `${ORIGIN}/output/b.png`],
  ['tidewren-asset:asset-1', 'tidewren-asset:asset-1'],
])('the canvas finds "%s" at %s', (reference, normalized) => {
  expect(normalizeCanvasMediaRefs([reference], ORIGIN)).toEqual([normalized])
  expect(normalizeCanvasMediaRefs([` ${reference} `])).toEqual([reference])
})

test('references stand in records of many shapes', () => {
  const references = { b: { src: 'x' }, a: { url: 'y', localUrl: 'z' }, c: ' ', d: 7 }
  expect(normalizeCanvasMediaRefs(references)).toEqual(['x', 'z'])
  expect(normalizeCanvasMediaRefs('x')).toEqual([])
})

test('a voice is bound to a picture when both belong to the request', () => {
  const bind = (...items: unknown[]) =>
    normalizeCanvasCharacterVoiceBindings(items, ORIGIN, {
      images: [`${ORIGIN}/output/character-task-3.png`, `${ORIGIN}/output/b.png`],
      audios: [`${ORIGIN}/output/v.mp3`],
    })
  const [imageUrl, audioUrl] = ['/output/b.png', '/output/v.mp3']
  expect(
    bind({ imageUrl, audioUrl, characterName: '林舟!!\u0001', characterId: 'abc/def 1' }, { imageUrl, audioUrl }),
  ).toEqual([
    { characterId: 'abcdef1', characterName: '林舟', imageUrl: ORIGIN + imageUrl, audioUrl: ORIGIN + audioUrl },
  ])
  expect(bind({ imageUrls: ['/output/character-task-3.png'] })).toMatchObject([{ characterName: '角色1' }])
  expect(bind({ imageUrl }, { imageUrl, audioUrl }).map(({ characterName }) => characterName)).toEqual(['b', 'b'])
  expect(bind({ imageUrl, audioUrl: '/output/other.mp3' }, { imageUrl: '/output/other.png', audioUrl })).toEqual([])
  expect(bind({ imageUrl, assetRefSource: 'scene' })).toEqual([])
})

test('an author reads a name that a person has given', () => {
  const nameOf = (source: string, kind: 'image' | 'audio' = 'image', kindIndex = 2) =>
    resolveCanvasReferenceMediaDisplayName({
      ...{ kind, source, kindIndex },
      characterVoiceBindings: [{ characterName: '林舟', imageUrl: 'a', audioUrl: 'v' }],
    })
  expect(nameOf('v', 'audio')).toBe('林舟声音')
  expect(nameOf('/output/my:clip.mp3', 'audio')).toBe('my clip')
  expect([nameOf('data:image/png;base64,AA'), nameOf('', 'image', 0)]).toEqual(['图片2', '图片1'])
  expect(readableImageBasename(`/output/${'0a'.repeat(10)}.png`)).toBe('')
  expect(readableImageBasename('/output/6ff1b2c8-6a04-4f6e-9a58-0a1b2c3d4e5f.png')).toBe('')
})
