import { expect, test } from 'vitest'
import { ref } from 'vue'
import { shareKitTheme } from './shared-kit-theme'

test('components of one kind share a theme, follow a change of look, and keep what is their own', () => {
  const provider = { mergedThemeRef: ref('light'), mergedThemeOverridesRef: ref('jade') }
  const kind = {}
  const themeOf = (own?: string) => {
    const props = { theme: undefined, themeOverrides: own, builtinThemeOverrides: undefined }
    const merge = () => ({ colours: [provider.mergedThemeRef.value, provider.mergedThemeOverridesRef.value, own] })
    return shareKitTheme('Button', kind, props, provider, merge)
  }
  const [first, second, special] = [themeOf(), themeOf(), themeOf('red')]
  expect(second.value).toBe(first.value)
  expect(special.value.colours).toEqual(['light', 'jade', 'red'])

  provider.mergedThemeRef.value = 'dark'
  expect(first.value.colours).toEqual(['dark', 'jade', undefined])
  expect(second.value).toBe(first.value)
  expect(special.value.colours).toEqual(['dark', 'jade', 'red'])
})
