import { NDialogProvider, NMessageProvider } from 'naive-ui'
import type { Pinia } from 'pinia'
import { onTestFinished } from 'vitest'
import { createApp, h } from 'vue'

/** Calls `setup` as that of a component which may show messages and dialogs, until the test has ended. */
export function setUpInApp<T>(pinia: Pinia, setup: () => T): T {
  const made: T[] = []
  const Panel = {
    setup() {
      made.push(setup())
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Panel))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  return made[0]!
}
