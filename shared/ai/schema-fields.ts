/*
 * Supplies the zod text schemas that larger object schemas are built from.
 */
import { z } from 'zod'

export const text = z.string()
export const texts = z.array(text)

/** Members that are all texts. */
export function textFields<const Name extends string>(...names: Name[]): Record<Name, z.ZodString> {
  // Object.fromEntries forgets the literal names, so the cast restores them for type inference.
  return Object.fromEntries(names.map((name) => [name, text])) as Record<Name, z.ZodString>
}
