// `npx tsx scripts/draw-templates.ts` draws the pictures of the character templates anew.
import { mkdir } from 'node:fs/promises'
import { type Beast, drawBeast, drawFigure, FIGURE_BOX, type Figure, THING_BOX } from '@local-cloud/images/figures'
import { resourcePath } from '@main/support/installation'
import { CHARACTER_TEMPLATE_DATA, templateThumbnailName } from '@shared/characters/templates'
import sharp from 'sharp'

const SIZE = { width: 900, height: 1200 }
const THUMBNAIL_WIDTH = 420

const BLACK = '#26222a'
const WHITE = '#f7f2e8'
const robe = { dress: 'robe', hair: BLACK, lining: WHITE } as const
const suit = { dress: 'suit', hair: BLACK, lining: WHITE } as const

/** By template id; `halo` is the disc behind the figure. */
const LOOKS: Record<string, (Figure | Beast) & { halo: string }> = {
  'sword-immortal': { ...robe, hairdo: 'long', cloth: '#eef2f4', trim: '#86a3ba', hasSword: true, halo: '#cfdde6' },
  'reborn-heiress': { ...robe, hairdo: 'bun', cloth: '#a3322f', trim: '#b98a3e', halo: '#efd6c8' },
  'wandering-swordswoman': {
    ...{ ...robe, dress: 'tunic', hairdo: 'ponytail', cloth: '#47705f', trim: '#6b4430', trousers: '#3a3633' },
    ...{ skin: '#e6c3a1', hasSword: true, halo: '#dbe3cf' },
  },
  'cold-president': { ...suit, hairdo: 'short', cloth: '#474b53', trim: '#24365a', halo: '#d8dce2' },
  'eighties-founder': {
    ...suit,
    hairdo: 'braids',
    cloth: '#e2b661',
    trim: WHITE,
    trousers: '#33456b',
    halo: '#f1e2bd',
  },
  'demon-lord': {
    ...robe,
    hairdo: 'long',
    cloth: '#35303a',
    trim: '#7d2429',
    lining: '#9c3a38',
    hair: '#dcdde3',
    halo: '#e3c9c6',
  },
  'empress-dowager': { ...robe, hairdo: 'bun', cloth: '#55406b', trim: '#a9873f', hair: '#8f8c8e', halo: '#e1d8e6' },
  'hermit-physician': {
    ...robe,
    hairdo: 'bun',
    cloth: '#9a8f7d',
    trim: '#6f7f54',
    hair: '#e9e6e0',
    hasBeard: true,
    halo: '#e0e2cf',
  },
  'star-lawyer': {
    ...suit,
    hairdo: 'bob',
    cloth: '#dccdb4',
    trim: '#2f5449',
    lining: '#2f5449',
    hair: '#4a3028',
    halo: '#d5e0da',
  },
  'spirit-fox': { fur: '#fdfbf6', tips: '#c4493a', eyes: '#dfa337', tails: 3, halo: '#d3dfe4' },
  'night-cat': { fur: '#3b3534', tips: '#a8706a', eyes: '#c5c95a', tails: 1, halo: '#f0dfb8' },
}

const folder = resourcePath('character-templates')
await mkdir(folder, { recursive: true })
for (const { id, images } of CHARACTER_TEMPLATE_DATA) {
  const look = LOOKS[id]
  if (!look) throw new Error(`The template ${id} has no look`)
  for (const [index, { fileName }] of images.entries()) {
    const view = index === 0 ? 'front' : 'back'
    const [box, drawing] = 'fur' in look ? [THING_BOX, drawBeast(look, view)] : [FIGURE_BOX, drawFigure(look, view)]
    const picture = sharp(
      Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE.width}" height="${SIZE.height}">
        <rect width="100%" height="100%" fill="#f6f3ec"/><circle cx="50%" cy="43%" r="370" fill="${look.halo}"/>
        <svg y="4%" width="100%" height="92%" viewBox="0 0 ${box.width} ${box.height}">${drawing}</svg></svg>`),
    ).webp({ quality: 86 })
    await picture.clone().toFile(`${folder}/${fileName}`)
    await picture.resize(THUMBNAIL_WIDTH).toFile(`${folder}/${templateThumbnailName(fileName)}`)
  }
}
