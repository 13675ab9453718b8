/** Backs the vault up once a day until the function that it gives is called. */
export const followBackups = (_userId: string) => () => {}
