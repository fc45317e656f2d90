const channels = (hex: string) => [1, 3, 5].map((i) => Number.parseInt(hex.slice(i, i + 2), 16))

/** `share` of `over` laid into `base`, both as #rrggbb. */
export function mix(over: string, base: string, share: number): string {
  const b = channels(base)
  return `#${channels(over)
    .map((v, i) =>
      Math.round(v * share + b[i]! * (1 - share))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`
}

export const alpha = (hex: string, a: number) => `rgba(${channels(hex).join(', ')}, ${a})`
