import { getThemePreset } from '@shared/design/theme-presets'
import type { GlobalThemeOverrides } from 'naive-ui'
import { getDarkModePreset } from './presets'

const FONT_UI = '-apple-system, BlinkMacSystemFont, PingFang SC, Helvetica Neue, Microsoft YaHei, sans-serif'

/** What the user chose: accent, corners, font, and in dark mode the surfaces. Light keeps the kit's own surfaces. */
export function createThemeOverrides(theme = 'ocean', dark = false, darkStyle = 'nord'): GlobalThemeOverrides {
  const accent = getThemePreset(theme)
  const d = getDarkModePreset(darkStyle)
  return {
    common: {
      primaryColor: accent.primary,
      primaryColorHover: accent.primaryHover,
      primaryColorPressed: accent.primaryPressed,
      primaryColorSuppl: accent.primaryHover,
      borderRadius: '6px',
      borderRadiusSmall: '4px',
      fontFamily: FONT_UI,
      ...(dark && {
        bodyColor: d.bgBody,
        cardColor: d.bgSurface,
        modalColor: d.bgSurface,
        popoverColor: d.bgSurface,
        tableColor: d.bgSurface,
        tableHeaderColor: d.bgWeak,
        inputColor: d.bgWeak,
        inputColorDisabled: d.bgWeak,
        actionColor: d.bgSurfaceHover,
        hoverColor: d.bgSurfaceHover,
        pressedColor: d.bgSurfaceHover,
        tagColor: d.bgSurfaceHover,
        borderColor: d.border,
        dividerColor: d.border,
        textColorBase: d.textPrimary,
        textColor1: d.textPrimary,
        textColor2: d.textSecondary,
        iconColor: d.textSecondary,
        closeIconColor: d.textSecondary,
        textColor3: d.textHint,
        placeholderColor: d.textHint,
      }),
    },
    Button: {
      borderRadiusSmall: '6px',
      borderRadiusMedium: '6px',
      borderRadiusLarge: '8px',
      fontWeight: '600',
    },
    Input: { borderRadius: '6px' },
    Select: { peers: { InternalSelection: { borderRadius: '6px' } } },
    Card: { borderRadius: '10px' },
    Modal: { borderRadius: '10px' },
    Dialog: { borderRadius: '10px' },
  }
}
