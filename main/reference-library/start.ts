import { type ImportDeps, registerReferenceImportChannels } from './import-channels'
import { registerOutlineImportChannel } from './outline-channel'
import { createSourceReader } from './source-reader'

/** Brings works to learn from into the library. */
export function startReferenceLibrary(deps: ImportDeps): { stop(): Promise<void> } {
  const reader = createSourceReader()
  registerReferenceImportChannels(deps, reader)
  registerOutlineImportChannel(deps, reader)
  return { stop: reader.stop }
}
