// What the real host cannot be made to do on cue: refuse, and answer late. The rest is shown by the scenarios.
import { pass, useFakeClock } from '@renderer/store/testing'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import type { WorkspaceImagePublicationStatus } from '@shared/cloud-sync/image-publication'
import { aWorkspace } from '@shared/testing/builders'
import { expect, it, vi } from 'vitest'
import { useAssetEditor } from '../editor'
import { useAssetKit } from '../kit'
import { useAssetBatch } from '../tasks/batch'
import { generateImage } from '../tasks/image-requests'
import { runImageTask } from '../tasks/image-task'
import { useAssetImageList } from './image-list'

useFakeClock()

const [A = '', B = '', C = '', D = ''] = [...'abcd'].map((name) => `assets/projects/p1/characters/c/${name}.png`)
const PENDING = {
  state: 'pending',
  issueCode: 'pending',
  message: '',
  retryable: true,
  attemptCount: 1,
  updatedAt: '',
  requiresAttention: false,
} as const
const REMOVED = { success: true as const, images: [], operationId: 'o', resolutionPending: false }

function useCharacterImages() {
  const kit = useAssetKit(ASSET_KINDS.character)
  const editor = useAssetEditor(kit, {
    find: (id) => kit.store.characters.find((character) => character.id === id),
    formOf: (character) => ({ name: character?.name ?? '' }),
    create: (form) => kit.store.createCharacter(form),
    update: kit.store.updateCharacter,
  })
  return { kit, editor, list: useAssetImageList(kit, editor, { retouchPrompt: (wish) => wish }) }
}

/** The editor on a character with the images A, B and C, whose variant 冬装 holds B. */
async function openEditor(members: Partial<PlatformApi>) {
  const library = libraryOf(0, 0)
  const appearanceVariants = [{ id: 'winter', name: '冬装', kind: 'costume', images: [B] }]
  library.workspaces.p1 = aWorkspace({
    characters: [{ id: 'c', name: '林晚', characterImages: [A, B, C], appearanceVariants }],
  })
  const started = await startStore(library, members)
  const { kit, editor, list } = setUpInApp(started.pinia, useCharacterImages)
  editor.open('c')
  const winter = () => started.store.characters[0]?.appearanceVariants.find(({ id }) => id === 'winter')?.images
  return { ...started, kit, editor, list, winter }
}

const pageText = () => document.body.textContent

async function agree(): Promise<void> {
  await pass(0)
  document.querySelector<HTMLElement>('.n-dialog__action button:last-child')?.click()
  await pass(0)
}

it('sends a refused deletion again, and at last puts the image back where it was', async () => {
  const queueWorkspaceImageEntityOperation = vi.fn(async () => ({ success: false as const, error: '磁盘已满' }))
  const { store, list, winter } = await openEditor({ queueWorkspaceImageEntityOperation })
  list.preview.open(B)
  void list.remove(B)
  await pass(0)
  expect(pageText()).toContain('这张图片正被 冬装 使用')
  await agree()
  expect([list.images, winter(), list.preview.image]).toEqual([[A, C], [], ''])

  await pass(5200)
  expect(queueWorkspaceImageEntityOperation).toHaveBeenCalledTimes(4)
  expect([list.images, winter(), store.filterGeneratedImageAdditions('p1', [B])]).toEqual([[A, B, C], [B], [B]])
  expect(pageText()).toContain('磁盘已满')

  await list.selectCover(C)
  expect(list.images).toEqual([A, B, C])
})

it('keeps an image deleted that a late answer still lists, and writes the answer into its own project', async () => {
  const answer = deferred<AnswerOf<'generateCharacterAssetImage'>>()
  const { store, kit, list } = await openEditor({
    generateCharacterAssetImage: () => answer.promise,
    queueWorkspaceImageEntityOperation: async () => REMOVED,
  })
  const entry = { owner: kit.ownerOf('c'), label: '', description: '', failure: '' }
  const generation = runImageTask(kit, entry, (task) => generateImage(kit, task, { prompt: '林晚' }))
  void list.remove(B)
  await agree()
  await store.openProject('p2')
  answer.resolve({ success: true, images: [A, B, C, D], addedImages: [D] })

  expect(await generation).toMatchObject({ addedImages: [D] })
  expect(store.getCharacterImagesInProject('p1', 'c')).toEqual([A, C, D])
  expect(store.hasWorkspaceImageUnread('p1', 'character', 'c')).toBe(true)
})

it('tells after a batch how many pictures wait for the team', async () => {
  const waiting: WorkspaceImagePublicationStatus[] = []
  const { kit } = await openEditor({
    listWorkspaceImagePublicationStatuses: async () => ({ success: true, result: [...waiting] }),
    async generateCharacterAssetImage() {
      waiting.push({ ...kit.ownerOf('c'), ...PENDING })
      return { success: true, images: [A, B, C, D], addedImages: [D], teamPublished: true }
    },
  })
  const plan = { label: '', description: '', nothing: '', success: '完成', entityIds: ['c'] }
  await useAssetBatch(kit).run({ ...plan, failed: () => ({ warning: '' }) }, ({ step }) => {
    const entry = { owner: kit.ownerOf('c'), label: '', description: '', failure: '' }
    return step({ id: 'c', name: '林晚' }, () =>
      runImageTask(kit, entry, (task) => generateImage(kit, task, { prompt: '林晚' })),
    )
  })
  await pass(0)
  expect(pageText()).toContain('角色图片已生成，1 个等待团队同步')
  waiting.length = 0
  await kit.store.refreshWorkspaceImagePublicationStatuses()
  await pass(0)
  expect(pageText()).not.toContain('等待团队同步')
})

it('speaks of the team after a change of cover only where there is one', async () => {
  const answers = [false, true].map((resolutionPending) => ({ ...REMOVED, teamPublished: false, resolutionPending }))
  const { list } = await openEditor({ queueWorkspaceImageEntityOperation: async () => answers.shift()! })
  for (const isTeam of [false, true]) {
    await list.selectCover(C)
    await pass(0)
    expect(pageText()?.includes('团队云端发布未完成')).toBe(isTeam)
  }
})

it('tells of a second click on a retouch only that the first is under way', async () => {
  const { kit, list } = await openEditor({})
  const from = { owner: kit.ownerOf('c'), image: A, name: '林晚' }
  const texts = { label: '修图', description: '', success: '', failure: '图片修图失败', started: '修图已开始' }
  const retouch = () => list.preview.run(from, { work: 'edit', prompt: '换成夜景', ...texts })
  const both = Promise.all([retouch(), retouch()])
  await pass(0)
  expect(pageText()?.match(/修图已开始|同样的内容正在生成/g)).toEqual(['修图已开始', '同样的内容正在生成'])
  await both
})

it('deletes nothing after a switch of project', async () => {
  const { store, list } = await openEditor({})
  void list.remove(A)
  await store.openProject('p2')
  await agree()
  expect(pageText()).toContain('当前项目已切换，请在原项目重新操作')
  expect(store.getCharacterImagesInProject('p1', 'c')).toEqual([A, B, C])
})

it('says which pictures cannot be stored, and why', async () => {
  const saveCharacterAssetImage = vi.fn(async () => ({
    success: false as const,
    error: 'GENERATED_IMAGE_ANIMATION_UNSUPPORTED',
  }))
  const { list } = await openEditor({ saveCharacterAssetImage })
  const uploaded = list.upload(['bmp', 'gif'].map((type) => new File(['x'], `x.${type}`, { type: `image/${type}` })))
  await pass(100)
  await uploaded
  await pass(0)
  expect(pageText()).toContain(
    '2 张上传失败，请重新选择：x.bmp（只能保存 PNG、JPEG、WebP 和静态 GIF 图片）；x.gif（动图不能保存，请换成静态图片）',
  )
  expect(saveCharacterAssetImage).toHaveBeenCalledTimes(1)
})

it('sends no picture for a draft whose row could not be written', async () => {
  const saveCharacterAssetImage = vi.fn()
  const { host, editor, list } = await openEditor({ saveCharacterAssetImage })
  host.api.saveWorkspace.mockResolvedValue({ success: false, error: '磁盘已满' })
  editor.create()
  await list.upload([new File(['x'], '闻度.png', { type: 'image/png' })])
  expect([editor.record?.name, list.uploads, saveCharacterAssetImage.mock.calls]).toEqual(['闻度', [], []])
})

it('says of failed work for whom it was, since all of its kind have one label', async () => {
  const { store, kit } = await openEditor({})
  const entry = { owner: kit.ownerOf('c'), label: '生成角色声音', description: '', failure: '' }
  await runImageTask(kit, entry, () => Promise.reject(new Error('模型繁忙'))).catch(() => {})
  expect(store.recentAiTasks).toMatchObject([{ subject: store.characters[0]?.name, error: '模型繁忙' }])
})
