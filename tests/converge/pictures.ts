// The pictures of characters: added and deleted by the authors, and equal everywhere in the end.
import { readFile } from 'node:fs/promises'
import { trimmedList } from '@shared/values'
import sharp from 'sharp'
import { storedFile } from '../harness/assets'
import { type Desk, inStore } from './edits'
import type { Entry, Ledger } from './ledger'
import type { Machine } from './machines'
import { type Records, readRecords, type Work } from './records'

interface Picture {
  projectId: string
  characterId: string
  path: string
  /** "begun" until the host has answered. */
  deletion?: 'begun' | 'done'
}

export type Pictures = Picture[]

const ownerOf = ({ projectId, characterId }: Pick<Picture, 'projectId' | 'characterId'>) =>
  JSON.stringify({ projectId, entityType: 'character', entityId: characterId })

async function newPicture({ random }: Desk): Promise<string> {
  const background = { r: random.between(0, 255), g: random.between(0, 255), b: random.between(0, 255) }
  const picture = sharp({ create: { width: 64, height: 64 + random.between(0, 64), channels: 3, background } }).png()
  return `data:image/png;base64,${(await picture.toBuffer()).toString('base64')}`
}

async function addPicture(desk: Desk, pictures: Pictures, { projectId, id: characterId }: Entry): Promise<void> {
  const find = `held.characters.find(({ id }) => id === ${JSON.stringify(characterId)})`
  const readImages = () => inStore<string[] | null>(desk, `return ${find}?.characterImages ?? null`)
  // As the pages do, so that the host knows of a new character.
  await inStore(desk, 'await store.persistWorkspace()')
  const existingImages = await readImages()
  if (!existingImages) return
  const dataUrl = await newPicture(desk)
  const order = { projectId, characterId, dataUrl, existingImages }
  const answer = await desk.studio.call('saveCharacterAssetImage', order)
  if (!answer.success) {
    // Somebody else may have deleted the character meanwhile.
    if (await readImages()) throw new Error(answer.error)
    return
  }
  await inStore(
    desk,
    `if (!${find}) return
    const images = ${JSON.stringify(answer.images)}
    store.applyGeneratedWorkspaceImageCandidates(${ownerOf({ projectId, characterId })}, images, { markUnread: false })
    store.schedulePersist('fast', { isWork: false })`,
  )
  pictures.push(...answer.addedImages.map((path) => ({ projectId, characterId, path })))
}

async function deletePicture(desk: Desk, picture: Picture): Promise<void> {
  const [owner, path] = [ownerOf(picture), JSON.stringify(picture.path)]
  const isHere = await inStore<boolean>(desk, `return Boolean(store.getWorkspaceImages(${owner})?.includes(${path}))`)
  if (!isHere) return
  picture.deletion = 'begun'
  await inStore(
    desk,
    `store.updateWorkspaceImageLists(${owner}, (images) => images.filter((image) => image !== ${path}))
    await store.syncWorkspaceImageEntityOperation({ ...${owner}, imagePatchOperation: 'remove', removedImages: [${path}] })
    store.schedulePersist('fast', { isWork: false })`,
  )
  picture.deletion = 'done'
}

/** Answers what was done, or nothing while there is no character. */
export async function changePictures(desk: Desk, pictures: Pictures): Promise<string | undefined> {
  const { ledger, random, work } = desk
  const characters = ledger.entries.filter(
    ({ kind, projectId }) => kind === 'character' && projectId === work.projectId,
  )
  if (characters.length === 0) return undefined
  const known = pictures.filter(({ projectId, deletion }) => projectId === work.projectId && !deletion)
  if (known.length > 0 && random.chance(0.3)) {
    await deletePicture(desk, random.pick(known))
    return 'delete a picture'
  }
  await addPicture(desk, pictures, random.pick(characters))
  return 'add a picture'
}

const imagesOf = (records: Records, characterId: string) => {
  const character = records.get(`character:${characterId}`)
  return character && trimmedList(character.payload.characterImages)
}

/** A studio fetches a picture when it is first shown. */
async function readBytes(studio: Machine, path: string): Promise<string> {
  const answer = await studio.call('readAssetImage', { path })
  if (!answer.success) throw new Error(`${path} cannot be read: ${answer.error}`)
  return (await readFile(storedFile(studio.userDataDir, path))).toString('base64')
}

export async function pictureFaults(
  studios: readonly Machine[],
  work: Work,
  pictures: Pictures,
  { entries }: Ledger,
): Promise<string[]> {
  const records = readRecords(studios[0]!, work)
  // A character that one author deletes while another changes it comes back with the pictures of the other.
  const onceDeleted = new Set(
    entries.filter(({ writes }) => writes.some(({ value }) => value === undefined)).map(({ id }) => id),
  )
  const faults: string[] = []
  for (const { projectId, characterId, path, deletion } of pictures) {
    const images = projectId === work.projectId && imagesOf(records, characterId)
    if (!images) continue
    const isThere = images.includes(path)
    if (deletion === 'done' && isThere) faults.push(`${path} is back after its deletion`)
    if (!deletion && !isThere && !onceDeleted.has(characterId)) faults.push(`${path} is lost, though nobody deleted it`)
    if (!isThere) continue
    const [first, ...others] = await Promise.all(studios.map((studio) => readBytes(studio, path)))
    if (others.some((bytes) => bytes !== first)) faults.push(`${path} is not the same file everywhere`)
  }
  return faults
}
