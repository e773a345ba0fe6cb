import { type Route, route } from '../rest/http';
import { requiredText } from '../rest/input';
import { SiteReader, type Sites } from './site-reader';

export function siteRoutes(sites: Sites | undefined): Route[] {
  const reader = new SiteReader(sites);
  return [
    route('POST', '/api/sites/read', ({ body, caller }) =>
      reader.read(caller.userId, requiredText(body, 'address'), requiredText(body, 'user_agent').replace(/[^\x20-\x7e]/g, '')),
    ),
  ];
}
