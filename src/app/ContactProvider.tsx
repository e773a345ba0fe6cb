import type { ReactNode } from 'react';
import { readSession } from '@/api/session/session';
import { ContactConfigProvider } from '@/features/contacts/contact-config';
import { log } from '@/platform/basics/log';

async function getAuthToken(): Promise<string> {
  try {
    return (await readSession())?.token ?? '';
  } catch (failure) {
    log.error('[ContactProvider] Error retrieving auth token:', failure);
    return '';
  }
}

export function ContactProvider({ children }: { children: ReactNode }) {
  return (
    <ContactConfigProvider graphqlEndpoint="" getAuthToken={getAuthToken}>
      {children}
    </ContactConfigProvider>
  );
}
