/** Everybody takes this road to the service, so that what it needs is loaded with the first backup and not with the app. */
export const loadBackupService = async () => (await import('./backup-service')).backupService;
