/** A setting of the installation; phones have only those of the build. */
export const readSetting = (_name: string): string | undefined => undefined;
