import type { AssetKit } from '@renderer/assets/kit'
import { buildLegacyBaseAppearance } from '@shared/characters/appearance'
import type { CharacterAppearanceVariant } from '@shared/characters/types'
import type { ImageOwner } from '@shared/images/types'
import { nowIso, uniqueId } from '@shared/values'
import { type CharacterEditor, characterOf } from '../editor/character-editor'
import { type VariantForm, variantFormOf } from '../editor/character-form'

/** A variant's images are the store's, not the form's. */
export function changeVariantImages(
  kit: AssetKit,
  owner: ImageOwner,
  variantId: string,
  change: (images: string[]) => string[],
  origin: Pick<CharacterAppearanceVariant, 'drawnFrom'> = {},
): void {
  const changed = (variant: CharacterAppearanceVariant) =>
    variant.id === variantId ? { ...variant, images: change(variant.images), ...origin, updatedAt: nowIso() } : variant
  const appearanceVariants = characterOf(kit, owner)?.appearanceVariants.map(changed)
  kit.store.updateCharacterInProject(owner.projectId, owner.entityId, { appearanceVariants })
}

export function useVariantEditing(kit: AssetKit, editor: CharacterEditor) {
  const { store, message } = kit

  const findBase = () => editor.form.appearanceVariants.find(({ id }) => id === editor.form.baseAppearanceId)

  function setBase(base: VariantForm): VariantForm {
    editor.form.baseAppearanceId = base.id
    for (const variant of editor.form.appearanceVariants) variant.isBase = variant.id === base.id
    return base
  }

  function addBase(): VariantForm {
    const { appearanceVariants, appearanceDescription } = editor.form
    const characterId = editor.id || uniqueId('appearance')
    const base = variantFormOf(buildLegacyBaseAppearance({ characterId, appearanceDescription }))
    if (appearanceVariants.some(({ id }) => id === base.id)) base.id = uniqueId('appearance')
    appearanceVariants.unshift(base)
    return setBase(base)
  }

  /** The cover shows the everyday look. Another look that serves as the base for now stays what it is. */
  const findEveryday = () => [findBase(), ...editor.form.appearanceVariants].find((look) => look?.kind === 'base')

  /** Its texts are copies of the description until somebody writes into one of them. */
  async function mayReplaceTexts(): Promise<boolean> {
    const { stableTraits = '', generationPrompt = '' } = findEveryday() ?? {}
    const description = editor.form.appearanceDescription.trim()
    const lost = [stableTraits, generationPrompt].filter((text) => text.trim() && text !== description)
    if (!description || stableTraits === generationPrompt || lost.length === 0) return true
    return kit.confirm({
      title: '确认基础形象',
      content: `基础形象里写的这些会换成外型描述，不能恢复：\n\n${lost.join('\n\n')}`,
      positiveText: '换成外型描述',
    })
  }

  function confirmBase(): void {
    const everyday = findEveryday()
    const base = everyday ? setBase(everyday) : addBase()
    const description = editor.form.appearanceDescription.trim()
    base.name = base.name.trim() || '基础形象'
    if (description) {
      // Looks begin with these traits. Where the author has left them alone, they go along with the new face.
      const { stableTraits: traits } = base
      for (const look of editor.form.appearanceVariants)
        if (traits && look.stableTraits === traits) look.stableTraits = description
      base.stableTraits = base.generationPrompt = description
    }
  }

  async function setCurrentAppearanceAsBase(): Promise<void> {
    const cover = editor.record?.characterImages[0]
    if (!cover) return void message.warning('请先生成或上传候选图，并将要采用的图片设为封面')
    if (!(await mayReplaceTexts())) return
    const owner = await editor.save(confirmBase)
    if (!owner) return
    changeVariantImages(kit, owner, editor.form.baseAppearanceId, () => [cover])
    store.flushWorkspaceSync()
    message.success('当前封面已确认为基础形象；其他状态将以它为角色一致性参考')
  }

  function addAppearanceVariant(): void {
    if (!findBase()) addBase()
    const { appearanceVariants, appearanceDescription } = editor.form
    const now = nowIso()
    appearanceVariants.push({
      id: uniqueId('appearance'),
      name: `形象 ${appearanceVariants.length + 1}`,
      kind: 'costume',
      isBase: false,
      stableTraits: appearanceDescription.trim(),
      deltaDescription: '',
      generationPrompt: '',
      sourceChapterIds: [],
      sourceSceneRefs: [],
      evidence: [],
      confidence: 1,
      reviewStatus: 'confirmed',
      createdAt: now,
      updatedAt: now,
    })
  }

  async function deleteAppearanceVariant({ id, name }: VariantForm): Promise<void> {
    const { form } = editor
    if (id === form.baseAppearanceId) return void message.warning('基础形象不能直接删除；请先把另一个形象设为基础')
    const accepted = await kit.confirm({
      title: '删除状态版本',
      content: `确定删除“${name.trim() || '未命名'}”吗？保存角色后，其中的描述不能恢复。`,
      positiveText: '删除',
    })
    if (accepted) form.appearanceVariants = form.appearanceVariants.filter((variant) => variant.id !== id)
  }

  async function setBaseAppearance(variantId: string): Promise<void> {
    function choose(): void {
      const variant = editor.form.appearanceVariants.find(({ id }) => id === variantId)
      if (variant) setBase(variant)
    }
    if (editor.record) await editor.save(choose)
    else choose()
  }

  return { setCurrentAppearanceAsBase, addAppearanceVariant, deleteAppearanceVariant, setBaseAppearance }
}
