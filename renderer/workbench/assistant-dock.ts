import { ref } from 'vue'

/** Whether the global assistant stands beside the panels. Beside its own page it steps back by itself. */
export const isAssistantDocked = ref(false)
