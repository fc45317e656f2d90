import { uniqueTrimmedList } from '@shared/values'

/** The local pictures that go with an edit. A picture made from nothing takes none. */
export function resolveAssetImageReferenceInputs(input: {
  mode: 'independent-generate' | 'reference-edit'
  references: readonly unknown[]
}): string[] {
  return input.mode === 'independent-generate' ? [] : uniqueTrimmedList(input.references)
}
