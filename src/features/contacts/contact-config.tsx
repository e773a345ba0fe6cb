/*
 * Passes the server endpoint, the token getter and the address book reader down the React tree
 * through a context. The default value and the provider carry the same module-level reader, so a
 * component outside the provider can still read contacts but finds no endpoint or token getter
 * there.
 */
import { createContext, type ReactNode, useContext, useMemo } from 'react';

/** An entry of the phone's address book. */
export type DeviceContact = {
  recordID?: string;
  id?: string;
  displayName?: string;
  givenName?: string;
  familyName?: string;
  phoneNumbers?: { number: string }[];
  emails: { email: string }[];
};

/** Contact discovery is off in this build: the address book reads as empty. */
export const deviceReader = {
  checkPermission: async () => true,
  getAllContacts: async (): Promise<DeviceContact[]> => [],
};

type ContactConfig = { graphqlEndpoint?: string; getAuthToken?: () => Promise<string>; deviceReader: typeof deviceReader };

const ContactConfigContext = createContext<ContactConfig>({ deviceReader });

export function ContactConfigProvider(props: { graphqlEndpoint: string; getAuthToken: () => Promise<string>; children: ReactNode }) {
  const { graphqlEndpoint, getAuthToken, children } = props;
  // Stays the same object while both props do; a new one on each render would make all readers of
  // the context render again.
  const value = useMemo(() => ({ graphqlEndpoint, getAuthToken, deviceReader }), [graphqlEndpoint, getAuthToken]);
  return <ContactConfigContext value={value}>{children}</ContactConfigContext>;
}

export const useContactConfig = () => useContext(ContactConfigContext);
