import { createManagedAssetIndexes } from '@main/canvas/assets/managed-index'
import { aChapter, aWorkspace } from '@shared/testing/builders'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 9
const PICTURES_EACH = 5

let characters = 0

/** Names are new in every round, as those of a project are that is opened for the first time. */
function aCast(pictures: number): ProjectWorkspace {
  const cast = Array.from({ length: pictures / PICTURES_EACH }, () => {
    const id = `character-${characters++}`
    const image = (index: number) => `assets/projects/p1/characters/${id}/${index}.png`
    return {
      id,
      name: `林舟${characters}号`,
      characterImages: Array.from({ length: PICTURES_EACH }, (_, at) => image(at)),
    }
  })
  return aWorkspace({ characters: cast, chapters: [aChapter()] })
}

export async function measureCanvasAssets(): Promise<Figure[]> {
  function build(projects: number, pictures: number): Promise<number> {
    const casts = Array.from({ length: projects }, () => aCast(pictures))
    return timed(() => casts.map((workspace) => createManagedAssetIndexes()('p1', workspace)))
  }
  await build(1, 5000)
  // Ten small lists take long enough to suffer from a busy machine as the large one does.
  const sizes = await sideBySide(ROUNDS, { measured: () => build(1, 5000), reference: () => build(10, 500) })

  const workspace = aCast(5000)
  const read = createManagedAssetIndexes()
  const first = read('p1', workspace)
  const saved = read('p1', { ...workspace, chapters: [aChapter({ summary: '改过的梗概' })] })
  return [
    { name: 'Canvas lists 5000 pictures of a project', ...sizes, against: 'for ten times 500', atMost: 1.2 },
    { name: '  lists built anew after a saved chapter', value: Number(saved !== first), unit: 'lists', atMost: 0 },
  ]
}
