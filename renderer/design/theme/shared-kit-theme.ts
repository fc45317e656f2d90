import { type ComputedRef, computed, type Ref } from 'vue'

interface Provider {
  mergedThemeRef: Ref<unknown>
  mergedThemeOverridesRef: Ref<unknown>
}

type Props = Record<'theme' | 'themeOverrides' | 'builtinThemeOverrides', unknown>

/** By the kit's name of the component: what its last theme was merged from, and that theme. */
const lastThemes = new Map<string, { sources: unknown[]; theme: unknown }>()

/**
 * The kit merges hundreds of values for every single button and menu. Those of one kind mostly get the same theme, and
 * share it. The build puts this into the kit.
 */
export function shareKitTheme<Theme>(
  name: string,
  defaultTheme: unknown,
  props: Props,
  provider: Provider | null,
  merge: () => Theme,
): ComputedRef<Theme> {
  return computed(() => {
    const { theme, themeOverrides, builtinThemeOverrides } = props
    const { mergedThemeRef, mergedThemeOverridesRef } = provider ?? {}
    const given = [theme, themeOverrides, builtinThemeOverrides]
    const sources = [defaultTheme, ...given, mergedThemeRef?.value, mergedThemeOverridesRef?.value]
    const last = lastThemes.get(name)
    if (last?.sources.every((source, index) => source === sources[index])) return last.theme as Theme
    const merged = merge()
    lastThemes.set(name, { sources, theme: merged })
    return merged
  })
}
