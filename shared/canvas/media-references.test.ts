import { expect, it } from 'vitest'
import {
  normalizeCanvasCharacterVoiceBindings,
  normalizeCanvasMediaRefs,
  resolveCanvasReferenceMediaDisplayName,
} from './media-references'

const ORIGIN = 'http://127.0.0.1:7777'

it('brings saved references to the canvas that runs now, and leaves all others alone', () => {
  const references = {
    old: ' http://localhost:5173/output/a.png?v=2 ',
    path: { src: '/output/b.png' },
    both: { url: 'https://remote.invalid/c.png', localUrl: '/media/c.png' },
    page: 'http://localhost:5173/assets/a.png',
    escape: 'http://localhost:5173/output/..%2f..%2fsecret',
    secure: 'https://localhost:5173/output/a.png',
    empty: { path: ' ' },
  }
  expect(normalizeCanvasMediaRefs(references, ORIGIN)).toEqual([
    `${ORIGIN}/output/a.png?v=2`,
    `${ORIGIN}/output/b.png`,
    `${ORIGIN}/media/c.png`,
    references.page,
    references.escape,
    references.secure,
  ])
  expect(normalizeCanvasMediaRefs([references.old, references.path])).toEqual([references.old.trim(), '/output/b.png'])
})

it('binds a voice only to a picture of the same request, and names the character', () => {
  const images = ['face', 'character-task-3', '2b1f0c52-5d1e-4f5a-9c3e-0a1b2c3d4e5f'].map(
    (name) => `${ORIGIN}/output/${name}.png`,
  )
  const [face, generated, hashed] = images
  const audios = [`${ORIGIN}/output/voice.mp3`]
  const items = [
    {
      imageUrl: '/output/face.png',
      audioUrl: '/output/voice.mp3',
      characterName: '林\u0007舟!!',
      characterId: 'abc/def 1',
    },
    { characterImageUrl: '/output/face.png', url: '/output/voice.mp3', name: '又一次' },
    { imageUrls: ['/output/none.png', '/output/character-task-3.png'] },
    { imageUrl: hashed, assetRefSource: 'seedance-character-reference' },
    { imageUrl: face, assetRefSource: 'elsewhere' },
    { imageUrl: face, audioUrl: '/output/other.mp3' },
    { imageUrls: [...Array(16).fill('/output/none.png'), face], name: '太远' },
  ]
  const bindings = normalizeCanvasCharacterVoiceBindings(items, ORIGIN, { images, audios })
  expect(bindings).toEqual([
    { characterId: 'abcdef1', characterName: '林舟', imageUrl: face, audioUrl: audios[0] },
    { characterName: '角色2', imageUrl: generated },
    { characterName: '角色3', imageUrl: hashed },
  ])

  const nameOf = (kind: 'image' | 'audio', source: string, kindIndex = 0) =>
    resolveCanvasReferenceMediaDisplayName({ kind, source, kindIndex, characterVoiceBindings: bindings })
  expect(nameOf('audio', audios[0]!)).toBe('林舟声音')
  expect(nameOf('audio', '/output/my:clip.mp3')).toBe('my clip')
  expect([nameOf('image', 'data:image/png;base64,AA', 2), nameOf('image', '')]).toEqual(['图片2', '图片1'])
})
