export type SiteAnswer = {
  /** where the redirects have led */
  url: string;
  status: number;
  statusText: string;
  contentType: string;
  /** at most the first 512 KB */
  bytes: Uint8Array;
  /** Nothing was cut off. */
  isWhole: boolean;
};

/**
 * Reads what somebody's link leads to: without cookies, for at most 5 seconds. Fails with a `SiteRefused` where nobody should look, be it
 * after a redirect.
 */
export type ReadSite = (address: string, userAgent: string) => Promise<SiteAnswer>;
