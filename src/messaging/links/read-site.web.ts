import { apiClient, RequestError } from '@/api/requests/api-client';
import { leadsOutside } from '@/platform/basics/outside-address';
import { settings } from '@/platform/basics/settings';
import { fromBase64 } from '@/platform/crypto/base64';
import type { ReadSite } from './read-site.types';
import { SiteRefused } from './site-refused';

const FORBIDDEN = 403;
/** The server gives a site 5 seconds. */
const TIME_MS = 8000;

/** A page can't read other sites: the server does it, if the installation has one that will. */
export const readSite: ReadSite = async (address, userAgent) => {
  if (!leadsOutside(address)) throw new SiteRefused();
  if (!settings.siteReaderUrl) throw new Error('Nobody reads other sites for this page.');
  try {
    const { data } = await apiClient.post(settings.siteReaderUrl, { address, user_agent: userAgent }, { timeout: TIME_MS });
    const { url, status, status_text: statusText, content_type: contentType, is_whole: isWhole, body } = data;
    return { url, status, statusText, contentType, isWhole, bytes: fromBase64(body) };
  } catch (failure) {
    if (failure instanceof RequestError && failure.response?.status === FORBIDDEN) throw new SiteRefused();
    throw failure;
  }
};
