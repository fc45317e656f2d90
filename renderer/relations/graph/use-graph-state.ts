import { useAppStore } from '@renderer/store'
import { computed, ref, watch } from 'vue'
import {
  buildOrganizationNodeId,
  buildRelationsGraphData,
  buildRelationsGraphFocusState,
  type FocusMode,
  filterRelationsGraph,
} from './model'

/** Each new query lays the graph out anew, so it waits for a pause. */
const TYPING_PAUSE_MS = 160

/** The controls of the graph, and what they make of the project's cast. */
export function useGraphState() {
  const store = useAppStore()
  const query = ref('')
  const highIntensityOnly = ref(false)
  const mode = ref<FocusMode>('overview')
  const chosenCampId = ref<string | null>(null)
  const chosenNodeId = ref('')

  const settledQuery = ref('')
  watch(query, (typed, _before, onCleanup) => {
    const timer = setTimeout(() => (settledQuery.value = typed), TYPING_PAUSE_MS)
    onCleanup(() => clearTimeout(timer))
  })

  // Reads the four lists alone, so that no other change of the project lays the graph out again.
  const whole = computed(() => buildRelationsGraphData(store))
  const shown = computed(() =>
    filterRelationsGraph(whole.value, { query: settledQuery.value, highIntensityOnly: highIntensityOnly.value }),
  )
  const selectedNode = computed(() => shown.value.nodes.find(({ id }) => id === chosenNodeId.value))
  const campId = computed(() => store.organizations.find(({ id }) => id === chosenCampId.value)?.id ?? '')
  const focus = computed(() => {
    const selectedId = selectedNode.value?.id ?? ''
    const state = campId.value
      ? buildRelationsGraphFocusState(whole.value, buildOrganizationNodeId(campId.value), 'camp')
      : buildRelationsGraphFocusState(shown.value, selectedId, mode.value)
    return { ...state, selectedId, isCamp: campId.value !== '' }
  })

  return { query, highIntensityOnly, mode, chosenCampId, chosenNodeId, whole, shown, selectedNode, campId, focus }
}
