// Deleting images across a whole library.

import { type AssetRecord, allImagesOf, assetImagesOf } from '@shared/assets/kinds'
import { recordNames } from '@shared/assets/record-names'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'
import { consequenceFor, takeImagesOut } from '../images/removal'
import { type AssetKit, looksIn } from '../kit'

interface DeleteTarget {
  owner: ImageOwner
  name: string
  images: string[]
}

/** Whose picture it is, and what would be without one: “林晚 · 封面、基础形象”. */
function labelOf(record: AssetRecord, name: string, image: string): string {
  const looks = looksIn(record, image)
  const uses = assetImagesOf(record)[0] === image ? ['封面', ...looks] : looks
  return uses.length > 0 ? `${name} · ${uses.join('、')}` : name
}

const imagesOf = (targets: readonly DeleteTarget[]) => [...new Set(targets.flatMap(({ images }) => images))]

function collectAssetGraphImageDeleteTargets(kit: AssetKit, isChosen = (_image: string) => true): DeleteTarget[] {
  return kit
    .records()
    .map((record) => ({
      owner: kit.ownerOf(record.id),
      name: record.name,
      images: allImagesOf(record).filter(isChosen),
    }))
    .filter(({ images }) => images.length > 0)
}

/** One target after the other; a failure never stops the run. Answers the failures. */
async function deleteAssetGraphImages({ store }: AssetKit, targets: readonly DeleteTarget[]): Promise<string[]> {
  const failures: string[] = []
  for (const { owner, name, images } of targets) {
    try {
      const answer = await store.syncWorkspaceImageEntityOperation({
        ...owner,
        imagePatchOperation: 'remove',
        removedImages: images,
      })
      if (!answer.success) throw new Error(answer.error)
      takeImagesOut(store, owner, images)
    } catch (error) {
      failures.push(`${name}：${errorMessage(error, '图片删除失败')}`)
    }
  }
  store.schedulePersist('fast', { isWork: false })
  return failures
}

export function useImageSweep(kit: AssetKit) {
  const { label, message } = kit
  const visible = ref(false)
  const busy = ref(false)
  const targets = computed(() => collectAssetGraphImageDeleteTargets(kit))
  const images = computed(() => imagesOf(targets.value))
  const imageLabels = computed(() => {
    const labels = new Map<string, string>()
    const names = recordNames(kit.records(), kit.store)
    for (const record of kit.records())
      for (const image of allImagesOf(record)) {
        const label = labelOf(record, names.get(record.id) ?? record.name, image)
        labels.set(image, labels.has(image) ? `${labels.get(image)}；${label}` : label)
      }
    return labels
  })

  async function run(chosen: readonly DeleteTarget[]): Promise<void> {
    busy.value = true
    const failures = await deleteAssetGraphImages(kit, chosen)
    busy.value = false
    visible.value &&= failures.length > 0
    if (failures.length === 0) return void message.success(`已删除 ${imagesOf(chosen).length} 张${label}图片`)
    const counts = `已处理 ${chosen.length - failures.length} 个资产，${failures.length} 个资产删除失败`
    message.warning(`${counts}：${failures.slice(0, 3).join('；')}。可重新选择失败图片重试。`, { duration: 8000 })
  }

  function confirm(selection: readonly string[], isAll = false): void {
    const selected = new Set(selection)
    const chosen = collectAssetGraphImageDeleteTargets(kit, (image) => selected.has(image))
    const count = imagesOf(chosen).length
    if (busy.value || count === 0) return
    void kit.confirm({
      title: `${isAll ? '全量' : '批量'}删除${label}图片`,
      content: `将删除当前项目${isAll ? '全部' : '选中的'} ${count} 张${label}图片（涉及 ${chosen.length} 个资产）。仅删除图片，保留资产、描述${kit.wording.keptBesideImages}。${consequenceFor(kit.store.selectedProjectId)}`,
      positiveText: `确认删除 ${count} 张图片`,
      switched: '当前项目已切换，请重新操作',
      accept: () => run(chosen),
    })
  }

  function open(isAll = false): void {
    if (busy.value) return
    if (images.value.length === 0) message.info(`当前没有可删除的${label}图片`)
    else if (isAll) confirm(images.value, true)
    else visible.value = true
  }

  return proxyRefs({ visible, busy, images, imageLabels, open, confirm })
}
