import { createHash } from 'node:crypto'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, test } from 'vitest'
import { validatePinnedComponentManifests } from './component-release'
import {
  hasAvifFileBrand,
  mimeFromProbe,
  probeMediaWithFfprobe,
  resolveBundledFfprobePath,
  validateProbeResult,
} from './media-probe'
import { makeMedia } from './testing'

test('media are known by what is in them, not by their names', async () => {
  const folder = temporaryDirectory()
  async function typeOf(path: string) {
    const probe = await probeMediaWithFfprobe(path, { ffprobePath: 'ffprobe' })
    const isAvif = await hasAvifFileBrand(path, probe)
    validateProbeResult(probe, isAvif)
    return isAvif ? 'image/avif' : mimeFromProbe(probe)
  }
  const types = {
    'a.png': 'image/png',
    'a.jpg': 'image/jpeg',
    'a.avif': 'image/avif',
    'a.mp4': 'video/mp4',
    'a.mp3': 'audio/mpeg',
    'a.ogg': 'audio/ogg',
    'a.flac': 'audio/flac',
    'a.m4a': 'audio/mp4',
    'a.weba': 'audio/webm',
  }
  const paths = makeMedia(folder, ...Object.keys(types))
  expect(await Promise.all(paths.map(typeOf))).toEqual(Object.values(types))

  const text = join(folder, 'a.txt')
  writeFileSync(text, '<html>')
  await expect(probeMediaWithFfprobe(text, { ffprobePath: 'ffprobe' })).rejects.toThrow('Invalid data')
})

const video = { codec_name: 'h264', codec_type: 'video', width: 4, height: 4 }
test.each([
  ['ffprobe did not identify a valid container format', { format: { format_name: ' ' }, streams: [video] }],
  ['ffprobe did not identify media streams', { format: { format_name: 'mp4' }, streams: [] }],
  ['ffprobe returned an invalid media stream', { format: { format_name: 'mp4' }, streams: [{ codec_type: 'video' }] }],
  [
    'ffprobe returned invalid image or video dimensions',
    { format: { format_name: 'mp4', duration: '1' }, streams: [{ ...video, width: 0 }] },
  ],
  ['ffprobe returned an invalid media duration', { format: { format_name: 'mp4' }, streams: [video] }],
])('%s', (message, probe) => {
  expect(() => validateProbeResult(probe, false)).toThrow(message)
})

test('an image sequence is no still picture, and a box that lies about its size is not read', async () => {
  const path = join(temporaryDirectory(), 'file')
  const probe = { format: { format_name: 'mov,mp4' }, streams: [{ codec_name: 'av1', codec_type: 'video' }] }
  function isStill(size: number, brands: string) {
    writeFileSync(path, `\0\0\0${String.fromCharCode(size)}ftyp${brands}`)
    return hasAvifFileBrand(path, probe)
  }
  expect(await isStill(24, 'mif1\0\0\0\0mif1avif')).toBe(true)
  expect(await isStill(24, 'mif1\0\0\0\0avifavis')).toBe(false)
  expect(await isStill(18, 'avif\0\0\0\0avifavif')).toBe(false)
  expect(await isStill(64, 'avif\0\0\0\0avifavif')).toBe(false)
})

const updatePolicy = {
  owner: 'TANSY',
  feed: 'tansy-cloud',
  upstreamAutoUpdate: false,
  upstreamSignatureRequired: false,
}
const RELEASE = JSON.stringify({
  format: 'vq-canvas-authorized-component-manifest',
  product: 'plotvane-canvas',
  owner: 'TANSY',
  version: '2.0.7',
  platform: 'windows-x64',
  releaseClass: 'full',
  updatePolicy,
  components: [{ id: 'ffmpeg-compliance', sha256: 'a'.repeat(64) }],
})
const BUILD = {
  component: 'tidewren-canvas',
  source: {
    kind: 'authorized-portable-release',
    version: '2.0.7',
    releaseManifestSha256: createHash('sha256').update(RELEASE).digest('hex'),
  },
  target: { platform: 'win32', arch: 'x64' },
  productIdentity: { owner: 'TANSY', name: 'plotvane-canvas', updateTrustRoot: 'tansy-cloud' },
  updatePolicy,
}

test('an installed studio trusts the component that it was built for, and no ffprobe before one is pinned', async () => {
  const root = temporaryDirectory()
  const check = (release: string, build: object = BUILD) => {
    writeFileSync(join(root, 'release-manifest.json'), release)
    writeFileSync(join(root, 'tidewren-build-manifest.json'), JSON.stringify(build))
    return validatePinnedComponentManifests(root)
  }
  await expect(check('{')).rejects.toThrow('missing or invalid')
  await expect(check(RELEASE, { ...BUILD, source: { ...BUILD.source, version: '2.0.8' } })).rejects.toThrow(
    'Pinned canvas build manifest failed validation',
  )
  await expect(check(RELEASE.replace('full', 'lite'))).rejects.toThrow('release manifest failed validation')
  await expect(check(`${RELEASE} `)).rejects.toThrow('does not match the build digest')
  await check(RELEASE)

  mkdirSync(join(root, 'bin'))
  for (const name of ['ffprobe', 'ffprobe.exe']) symlinkSync(process.execPath, join(root, 'bin', name))
  const find = (packaged: boolean) =>
    resolveBundledFfprobePath({ TIDEWREN_CANVAS_COMPONENT_DIR: root }, { platform: 'win32', arch: 'x64', packaged })
  await expect(find(true)).rejects.toThrow('Bundled ffprobe is missing from the pinned canvas runtime')
  expect(await find(false)).toBe(join(root, 'bin', 'ffprobe'))
})
