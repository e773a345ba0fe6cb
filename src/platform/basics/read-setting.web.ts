/** A setting of the installation: <meta name="…" content="…"> in the page, so that one build serves any server. */
export const readSetting = (name: string): string | undefined =>
  globalThis.document?.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content;
