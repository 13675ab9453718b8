// Backups of the vault.

export interface Backups {}
