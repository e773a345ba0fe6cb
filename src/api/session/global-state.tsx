/*
 * Gives screens the signed-in person and a few device values through one React context. The person
 * and the access token are read from the chat store, and their setters write back to it, so the
 * store stays the one source for both. The device id and the other two tokens live in the
 * provider's own state and are gone when it unmounts. Changes from either side lead to a new
 * context value, which reaches the readers through `useGlobalState`.
 */
import { createContext, type Dispatch, type ReactNode, type SetStateAction, useContext, useMemo, useState } from 'react';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import type { ChatUser } from '@/chat/store/chat-state';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import { initialUserData, type UserData } from '@/chat/user-data';

type Setter<Value> = Dispatch<SetStateAction<Value>>;

/** @public */
type GlobalState = {
  userData: UserData;
  setUserData: Setter<UserData>;
  authToken: string | null;
  setAuthToken: Setter<string | null>;
  deviceId: string;
  setDeviceId: Setter<string>;
  fcmToken: string | null;
  setFcmToken: Setter<string | null>;
  firebaseAuthenticationToken: string;
  setFirebaseAuthenticationToken: Setter<string>;
  /** The top safe-area inset. What is drawn asks `useSafeAreaInsets` itself. */
  statusBarvalue: number;
};

const ignore = () => {};

/** The server's record of them, without the id that the chat store adds. */
function dataOf(user: ChatUser | null): UserData {
  // With nobody signed in, readers get the initial record and never null.
  if (!user) return initialUserData;
  const { id: _added, ...data } = user;
  return data as UserData;
}

/**
 * What a reader outside the provider gets: empty values, and setters that do nothing instead of
 * throwing.
 */
const GlobalStateContext = createContext<GlobalState>({
  userData: initialUserData,
  setUserData: ignore,
  authToken: null,
  setAuthToken: ignore,
  deviceId: '',
  setDeviceId: ignore,
  fcmToken: null,
  setFcmToken: ignore,
  firebaseAuthenticationToken: '',
  setFirebaseAuthenticationToken: ignore,
  statusBarvalue: 0,
});

/** The signed-in person for every screen, as the chat store holds them. What must survive a restart lives in the session store. */
export function GlobalStateProvider({ children, store }: { children: ReactNode; store: ChatStoreApi }) {
  const user = useStore(store, (state) => state.user);
  // An empty token in the store means none, and shows as null here. `setAuthToken` turns null back
  // into an empty text.
  const authToken = useStore(store, (state) => state.userToken) || null;
  const [deviceId, setDeviceId] = useState('');
  const [fcmToken, setFcmToken] = useState<string | null>(null);
  const [firebaseAuthenticationToken, setFirebaseAuthenticationToken] = useState('');
  const { top } = useSafeAreaInsets();

  // `dataOf` builds a new object at each call. Without the memo the context value would change at
  // every render, and every reader would render again.
  const userData = useMemo(() => dataOf(user), [user]);
  // The setters read the store when they are called, not when they are made. So they stay the same
  // for as long as the store does, and two updates in a row each start from the latest value.
  const setters = useMemo(() => {
    // Accepts what React's own setters accept: a value, or a function that gets the last value and
    // returns the next.
    const next = <Value,>(value: SetStateAction<Value>, last: Value) =>
      typeof value === 'function' ? (value as (last: Value) => Value)(last) : value;
    const { setUser, setUserToken } = store.getState();
    return {
      setUserData: (value: SetStateAction<UserData>) => {
        const data = next(value, dataOf(store.getState().user));
        // The chat store wants the id under `id` too. Data without an `_id` is nobody, so the
        // store gets null.
        setUser(data._id ? { ...data, id: data._id } : null);
      },
      setAuthToken: (value: SetStateAction<string | null>) => setUserToken(next(value, store.getState().userToken || null) ?? ''),
    };
  }, [store]);

  // Keeps its identity until one of the listed values changes, so a render of the provider alone
  // doesn't reach the readers.
  const value = useMemo(
    () => ({
      userData,
      authToken,
      ...setters,
      deviceId,
      setDeviceId,
      fcmToken,
      setFcmToken,
      firebaseAuthenticationToken,
      setFirebaseAuthenticationToken,
      statusBarvalue: top,
    }),
    [userData, authToken, setters, deviceId, fcmToken, firebaseAuthenticationToken, top],
  );
  return <GlobalStateContext value={value}>{children}</GlobalStateContext>;
}

export const useGlobalState = () => useContext(GlobalStateContext);
