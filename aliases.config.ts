import { fileURLToPath } from 'node:url'

const FOLDERS = ['shared', 'desktop', 'main', 'bridge', 'renderer', 'web', 'local-cloud', 'tests']

/** `@shared/…` and its like, for the bundler and the test runner; tsconfig.json has the same for the compiler. */
export const alias = Object.fromEntries(
  FOLDERS.map((folder) => [`@${folder}`, fileURLToPath(new URL(folder, import.meta.url))]),
)
