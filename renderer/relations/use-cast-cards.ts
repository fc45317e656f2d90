import { useAppStore } from '@renderer/store'
import { useDeletion } from '@renderer/workbench/cards/use-record-editor'
import { computed } from 'vue'

const namesOf = (records: readonly { id: string; name: string }[]) => new Map(records.map(({ id, name }) => [id, name]))

/** The three kinds of card, each with the names that it shows and the question before its deletion. */
export function useCastCards() {
  const store = useAppStore()
  const askToDelete = useDeletion()
  const characterNames = computed(() => namesOf(store.characters))
  const organizationNames = computed(() => namesOf(store.organizations))
  const nameOf = (characterId: string) => characterNames.value.get(characterId) ?? '未绑定角色'

  const organizations = computed(() =>
    store.organizations.map((record) => ({
      record,
      remove: () =>
        askToDelete({
          title: '确认删除组织',
          content: `确定要删除“${record.name}”吗？该组织下的成员归属也会一起清理。`,
          remove: () => store.deleteOrganization(record.id),
          done: '组织已删除',
        }),
    })),
  )

  const relationships = computed(() =>
    store.characterRelationships.map((record) => {
      const [from, to] = [nameOf(record.fromCharacterId), nameOf(record.toCharacterId)]
      const remove = () =>
        askToDelete({
          title: '确认删除关系',
          content: `确定要删除“${from} - ${to}”这条关系吗？`,
          remove: () => store.deleteCharacterRelationship(record.id),
          done: '角色关系已删除',
        })
      return { record, from, to, remove }
    }),
  )

  const memberships = computed(() =>
    store.organizationMemberships.map((record) => {
      const character = nameOf(record.characterId)
      const organization = organizationNames.value.get(record.organizationId) ?? '未绑定组织'
      const remove = () =>
        askToDelete({
          title: '确认删除归属',
          content: `确定要移除“${character} - ${organization}”这条归属吗？`,
          remove: () => store.deleteOrganizationMembership(record.id),
          done: '成员归属已删除',
        })
      return { record, character, organization, remove }
    }),
  )

  return { organizations, relationships, memberships }
}
