/** Whether the address belongs to the canvas backend on this machine, which listens at the base URL. */
export const isTrustedUrl = (address: string, baseUrl: string) =>
  URL.canParse(address) && new URL(address).origin === new URL(baseUrl).origin
