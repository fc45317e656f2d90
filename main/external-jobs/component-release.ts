import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buildManifestFault, isOwnFullRelease } from '@main/canvas/component/check'
import { asRecord, asText, recordList, type UnknownRecord } from '@shared/values'
import { streamingSha256 } from './file-workers'

const PINNED_TIDEWREN_VERSION = '2.0.7'
const SHA256 = /^[\da-f]{64}$/i

async function readManifest(path: string): Promise<UnknownRecord> {
  try {
    return asRecord(JSON.parse(await readFile(path, 'utf8')))
  } catch {
    throw new Error('Pinned canvas runtime manifests are missing or invalid')
  }
}

/** Fails unless the canvas component is the very release that this studio was built for. */
export async function validatePinnedComponentManifests(root: string): Promise<void> {
  const releasePath = join(root, 'release-manifest.json')
  const build = await readManifest(join(root, 'tidewren-build-manifest.json'))
  const release = await readManifest(releasePath)
  const source = asRecord(build.source)

  const isPinnedBuild =
    source.kind === 'authorized-portable-release' &&
    source.version === PINNED_TIDEWREN_VERSION &&
    SHA256.test(asText(source.releaseManifestSha256))
  if (!isPinnedBuild || buildManifestFault(build)) throw new Error('Pinned canvas build manifest failed validation')
  if (release.version !== PINNED_TIDEWREN_VERSION || !isOwnFullRelease(release)) {
    throw new Error('Pinned canvas release manifest failed validation')
  }
  const hasMediaTools = recordList(release.components).some(({ id, sha256 }) => {
    return id === 'ffmpeg-compliance' && SHA256.test(asText(sha256))
  })
  if (!hasMediaTools || source.releaseManifestSha256 !== (await streamingSha256(releasePath))) {
    throw new Error('Pinned canvas release manifest does not match the build digest')
  }
}
