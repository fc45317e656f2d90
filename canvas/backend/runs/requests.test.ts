/*
 * Checks the path and body that videoRequest builds from a card, a catalogue and the assets of a
 * library. Most tests go through requestFor, which makes a card, lets chooseFor settle model and
 * mode, and returns the request. What varies is the modes that the catalogue offers and the inputs
 * they take, together with the card's references, prompt and frames. toMatchObject compares only
 * the fields that are named, but an array in it has to match in length as well.
 */
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { ProjectedCatalog, ProjectedMode } from '@shared/canvas/catalog/projected'
import { expect, test } from 'vitest'
import type { CanvasCard } from '../../board/card'
import { chooseFor, openFrames, withFrame } from '../../board/choices'
import { newCard } from '../../board/new-card'
import { videoRequest } from './requests'

const modeOf = (value: string, image = 0, audio = 0): ProjectedMode => ({ value, allowedInputs: { image, audio } })
const POST_PROCESSING: ProjectedMode = { value: 'video-upscale', allowedInputs: { video: 1 } }

function catalogWith(...videoModes: ProjectedMode[]): ProjectedCatalog {
  // There is a single video model, so the tests turn on its modes and not on the choice of a
  // model.
  const video = [{ value: 'model', label: '', videoModes }]
  const modelsByType = { agent: [], text: [], image: [], video, audio: [], lipsync: [] }
  return { success: true, updatedAt: null, mediaTools: {}, modelsByType }
}

/**
 * FRAMES has no mode for free references, only for one or two frames. EVERYTHING has no frame
 * modes, but takes nine pictures and one sound.
 */
const FRAMES = catalogWith(modeOf('text-to-video'), modeOf('first-frame', 1), modeOf('i2v-first-last-frame', 2))
const EVERYTHING = catalogWith(modeOf('multimodal', 9, 1), modeOf('text-to-video'))

const picture = (id: string) => ({ kind: 'image' as const, url: `/api/vq/assets/${id}`, label: id })
/**
 * `more` is spread last, so it can replace the defaults, as the voices do with `kind`.
 */
const assetOf = (id: string, more: Partial<CanvasAssetReference>): CanvasAssetReference => ({
  assetId: id,
  kind: 'image',
  category: 'character',
  label: id,
  referenceUrl: `/api/vq/assets/${id}`,
  ...more,
})
/**
 * The picture belongs to a character of the same id unless another is given: lin2 is a second
 * picture of lin.
 */
const pictureOf = (id: string, characterId = id) =>
  assetOf(id, {
    characterAppearances: [{ characterId, characterName: characterId, appearanceName: '', role: 'unassigned' }],
  })
/**
 * Three characters with a picture and a voice each, tied together by the character's id in
 * `graphEntityIds`, and then the second picture of lin, seven assets in all.
 */
const ASSETS = [
  ...['lin', 'xu', 'zhou'].flatMap((id) => [
    pictureOf(id),
    assetOf(`${id}-voice`, { kind: 'audio', graphEntityIds: [id] }),
  ]),
  pictureOf('lin2', 'lin'),
]

function requestFor(catalog: ProjectedCatalog, given: Partial<CanvasCard>) {
  const card = newCard('video', given)
  return videoRequest(card, chooseFor(card, catalog), 'request', ASSETS)
}

test('the references decide on the kind of video where the author did not', () => {
  const clip = { kind: 'video' as const, url: '/output/clip.mp4', label: '' }
  // With FRAMES the number of pictures decides: none gives text, one a first frame, two a first
  // and a last. A mode that the author has set stands. Library pictures are sent as asset
  // addresses, while the clip keeps its path.
  const cases: [catalog: ProjectedCatalog, given: Partial<CanvasCard>, path: string, body: object][] = [
    [FRAMES, {}, 'text2video', { images: [] }],
    [FRAMES, { references: [picture('a')] }, 'image2video', { image: 'tidewren-asset:a' }],
    [
      FRAMES,
      { references: [picture('a'), picture('b')] },
      'frames2video',
      { first: 'tidewren-asset:a', last: 'tidewren-asset:b' },
    ],
    [EVERYTHING, { references: [picture('a')] }, 'multimodal2video', { images: ['tidewren-asset:a'] }],
    [EVERYTHING, { mode: 'text-to-video' }, 'text2video', { mode: 'text-to-video' }],
    [catalogWith(POST_PROCESSING), { references: [clip] }, 'video-tools', { videos: ['/output/clip.mp4'] }],
  ]
  for (const [catalog, given, path, body] of cases) {
    expect(requestFor(catalog, given)).toMatchObject({ path: `/api/v2/dreamina/${path}`, body })
  }
})

test('the frames are the pictures that the author has chosen, and none is taken unasked', () => {
  const references = ['sheet', 'dock', 'first', 'last'].map(picture)
  const mode = 'i2v-first-last-frame'
  const card = newCard('video', { mode, references })
  // Applies withFrame once for each name, in order, as if the author had clicked the pictures one
  // after the other. Without names it gives back the card as it is.
  const frames = (...names: string[]) => names.reduce((made, name) => withFrame(made, mode, picture(name).url), card)
  // openFrames names the places still to be filled. Four references alone fill neither of them.
  expect([card, frames('first'), frames('first', 'last')].map((made) => openFrames(made, mode))).toEqual([
    ['首帧', '尾帧'],
    ['尾帧'],
    [],
  ])
  const sent = { first: 'tidewren-asset:first', last: 'tidewren-asset:last' }
  // However the choices went, the same two frames have to be sent. In the second case dock gives
  // way to last when both places are taken; in the third, sheet was chosen twice and still does
  // not go along.
  for (const chosen of [
    frames('first', 'last'),
    frames('first', 'dock', 'last'),
    frames('sheet', 'first', 'sheet', 'last'),
  ])
    expect(requestFor(FRAMES, chosen).body).toMatchObject(sent)
  // The chosen frames outlast a change of mode: where only one is taken, it is the first.
  expect(requestFor(FRAMES, { ...frames('first', 'last'), mode: 'first-frame' }).body).toMatchObject({
    image: sent.first,
  })

  // A character sheet that came with the storyboard is no first frame either.
  const brought = { title: '', prompt: '', ratio: '', references: [picture('sheet')] }
  // The picture is listed in `brought` as well as on the card, which marks it as coming from the
  // storyboard and not from the author.
  const segment = { documentId: 'd1', video: 1, brought }
  // One picture would fit first-frame, so the path shows that multimodal was preferred to it.
  const catalog = catalogWith(modeOf('first-frame', 1), modeOf('multimodal', 9))
  expect(requestFor(catalog, { references: [picture('sheet')], segment }).path).toMatch(/multimodal2video$/)
})

test('the prompt names the pictures that the author has not named', () => {
  const references = [picture('林晚 · 冬装'), picture('渡口')]
  const prompt = '@图2 起雾，第 @图片10 号船。'
  expect(requestFor(EVERYTHING, { references, prompt }).body.prompt).toBe(`${prompt}\n\n@图片1：林晚 · 冬装`)
  expect(requestFor(FRAMES, { references, prompt }).body.prompt).toBe(prompt)
})

test('marks on a picture direct, and are not to be drawn, whoever names the picture', () => {
  // The prompt names the first picture itself, so its line has no @ but still brings the note on
  // marks. The third label begins with the same characters as the mark 标注, yet is a person's role
  // and gets no note.
  const references = [picture('站位图-渡口-0123456789abcdef.png'), picture('渡口-标注.png'), picture('标注员')]
  const { prompt } = requestFor(EVERYTHING, { references, prompt: '站位按图片1' }).body
  expect(prompt).toMatch(
    /\n图片1：俯视站位图，.*不出现在画面里\n@图片2：渡口-标注\.png。.*不出现在画面里\n@图片3：标注员$/,
  )
})

test('what a mode does not take stays behind, and is called by its name', () => {
  const references = ['角色 · 林舟', '场景 · 渡口仓库'].map((label, at) => ({ ...picture(`p${at}`), label }))
  // `地图2` contains 图2 but is an ordinary word, and has to come through unchanged. The last line is
  // a caption, which loses its mark and keeps the full label.
  const prompt = '@图片1 走进 @图片2，地图2 摊开。\n@图片2：场景 · 渡口仓库'
  const own = catalogWith({ value: 'text-to-video', allowedInputs: { text: 10 } }, modeOf('first-frame', 1))
  expect(requestFor(own, { references, prompt, mode: 'multimodal' })).toMatchObject({
    path: '/api/v2/dreamina/text2video',
    body: { images: [], assetRefs: [], prompt: '林舟 走进 渡口仓库，地图2 摊开。\n场景 · 渡口仓库' },
  })
  // Only the second picture is sent, so it becomes number 1 in the prompt, and the first is
  // replaced by its name, 林舟.
  const frames = [references[1]!.url]
  expect(requestFor(own, { references, prompt, mode: 'first-frame', frames }).body).toMatchObject({
    image: 'tidewren-asset:p1',
    prompt: '林舟 走进 @图片1，地图2 摊开。\n@图片1：场景 · 渡口仓库',
  })
  // Nobody has said that his sheet opens the video.
  expect(requestFor(own, { references: references.slice(0, 1), prompt }).path).toBe('/api/v2/dreamina/text2video')
  // One too many is no reason to leave all of them.
  const narrow = catalogWith(modeOf('text-to-video'), modeOf('first-frame', 1), modeOf('multimodal', 1))
  // Two pictures meet a limit of one: the first is sent and the second stays behind.
  expect(requestFor(narrow, { references, prompt: '' }).body).toMatchObject({ images: ['tidewren-asset:p0'] })
  // A mode that states no allowed inputs sets no limit, so both pictures go.
  expect(requestFor(catalogWith({ value: 'multimodal' }), { references }).body.images).toHaveLength(2)
})

test('a picture is called what its character is called by now, or what the prompt still calls it', () => {
  // The card still has the old label, while the library calls the same picture lin. The old one is
  // kept only where the prompt uses that name, so that text and caption agree.
  const references = [{ ...picture('lin'), label: '角色 · 林舟' }]
  const promptFor = (prompt: string) => requestFor(EVERYTHING, { references, prompt }).body.prompt
  expect(promptFor('她提灯')).toBe('她提灯\n\n@图片1：lin')
  expect(promptFor('林舟提灯')).toBe('林舟提灯\n\n@图片1：角色 · 林舟')
})

test('characters bring their voices, as many as the model takes', () => {
  const references = [picture('lin'), picture('xu')]
  // There is room for one sound, and the character whose picture comes first gets it. As arrays
  // must match in length, this also shows that xu has no voice.
  expect(requestFor(EVERYTHING, { references }).body).toMatchObject({
    audios: ['tidewren-asset:lin-voice'],
    characterVoiceBindings: [
      {
        characterId: 'lin',
        characterName: 'lin',
        imageUrl: 'tidewren-asset:lin',
        audioUrl: 'tidewren-asset:lin-voice',
      },
    ],
  })
  // The modes of FRAMES allow no sound, so no voice is bound either.
  expect(requestFor(FRAMES, { references }).body).toMatchObject({ audios: [], characterVoiceBindings: [] })

  // Two pictures of one person leave room for the other's voice.
  const duo = catalogWith(modeOf('multimodal', 9, 2))
  const pictures = ['lin', 'lin2', 'zhou'].map(picture)
  // lin and lin2 share one character, whose voice counts once. Of the two places the second is
  // left for zhou.
  expect(requestFor(duo, { references: pictures }).body.audios).toEqual(
    ['lin', 'zhou'].map((id) => `tidewren-asset:${id}-voice`),
  )

  // The child that somebody was has another voice.
  const look = (appearanceId: string) => ({
    ...{ characterId: 'lin', characterName: '林晚', appearanceId, appearanceName: appearanceId },
    role: 'appearance' as const,
  })
  const avatar = { characterId: 'lin', characterName: '林晚', appearanceName: '头像', role: 'avatar' as const }
  // The voice belongs to the looks base and bride. The child shares the character's id with it,
  // but not a look.
  const looks = [
    assetOf('child', { characterAppearances: [avatar, look('child')] }),
    assetOf('bride', { characterAppearances: [look('bride')] }),
    assetOf('voice', { kind: 'audio', graphEntityIds: ['lin'], characterAppearances: [look('base'), look('bride')] }),
  ]
  const voicesWith = (...ids: string[]) => {
    const card = newCard('video', { references: ids.map(picture) })
    return videoRequest(card, chooseFor(card, EVERYTHING), 'request', looks).body.characterVoiceBindings
  }
  expect(voicesWith('child')).toEqual([])
  // The voice is bound to the bride's picture, although the child's comes first.
  expect(voicesWith('child', 'bride')).toMatchObject([{ imageUrl: 'tidewren-asset:bride' }])

  // Whoever has another name by now is called as in the prompt, with picture and voice.
  const renamed = ASSETS.map((asset) =>
    asset.referenceUrl?.endsWith('/lin') ? { ...asset, label: '角色 · lin' } : asset,
  )
  // The library says lin by now, but the prompt says 姜禾, so the caption and the voice binding both
  // follow the card's label.
  const card = newCard('video', { prompt: '姜禾回头', references: [{ ...picture('lin'), label: '角色 · 姜禾' }] })
  const { body } = videoRequest(card, chooseFor(card, EVERYTHING), 'request', renamed)
  expect(body).toMatchObject({
    prompt: '姜禾回头\n\n@图片1：角色 · 姜禾',
    characterVoiceBindings: [{ characterName: '姜禾' }],
  })

  // A model that takes no sound beside a video would refuse both.
  const [model] = EVERYTHING.modelsByType.video
  const videoModes = [{ value: 'multimodal', allowedInputs: { image: 9, video: 1, audio: 1 } }]
  // The mode itself would allow one sound. It is `audioVisual: false`, together with the clip
  // among the references, that leaves the voices out.
  const modelsByType = { ...EVERYTHING.modelsByType, video: [{ ...model!, videoModes, audioVisual: false }] }
  const withClip = [...references, { kind: 'video' as const, url: '/output/clip.mp4', label: '' }]
  expect(requestFor({ ...EVERYTHING, modelsByType }, { references: withClip }).body).toMatchObject({ audios: [] })
})
