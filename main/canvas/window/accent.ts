import { getThemePreset } from '@shared/design/theme-presets'

/** The author's accent in the variables of the page, for light and dark at once. */
export function accentVariables(theme: string): Record<string, string> {
  const { primary, primaryHover, primaryPressed, softBackground, text } = getThemePreset(theme)
  const accentText = `light-dark(${text.light}, ${text.dark})`
  return {
    '--vane-primary': primary,
    '--vane-primary-hover': primaryHover,
    '--vane-primary-pressed': primaryPressed,
    '--vane-primary-soft': `light-dark(${softBackground}, color-mix(in srgb, ${primary} 18%, var(--vane-bg-surface)))`,
    '--vane-accent-text': accentText,
    '--vane-focus': accentText,
  }
}
