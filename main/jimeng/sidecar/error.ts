/** Whatever goes wrong with the service. Its message is for the author, its code for the program. */
export class JimengError extends Error {
  override readonly name = 'JimengError'

  constructor(
    readonly code: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}
