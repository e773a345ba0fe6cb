import { createContext, type Dispatch, type ReactNode, type SetStateAction, useContext, useMemo, useState } from 'react';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { initialUserData, type UserData } from '@/chat/user-data';

type Setter<Value> = Dispatch<SetStateAction<Value>>;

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
  /** the top safe-area inset */
  statusBarvalue: number;
};

const ignore = () => {};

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

/** The signed-in person for every screen. Memory only: what must survive a restart lives in the session store. */
export function GlobalStateProvider({ children }: { children: ReactNode }) {
  const [userData, setUserData] = useState(initialUserData);
  const [authToken, setAuthToken] = useState<string | null>(null);
  const [deviceId, setDeviceId] = useState('');
  const [fcmToken, setFcmToken] = useState<string | null>(null);
  const [firebaseAuthenticationToken, setFirebaseAuthenticationToken] = useState('');
  const { top } = useSafeAreaInsets();

  const value = useMemo(
    () => ({
      userData,
      setUserData,
      authToken,
      setAuthToken,
      deviceId,
      setDeviceId,
      fcmToken,
      setFcmToken,
      firebaseAuthenticationToken,
      setFirebaseAuthenticationToken,
      statusBarvalue: top,
    }),
    [userData, authToken, deviceId, fcmToken, firebaseAuthenticationToken, top],
  );
  return <GlobalStateContext value={value}>{children}</GlobalStateContext>;
}

export const useGlobalState = () => useContext(GlobalStateContext);
