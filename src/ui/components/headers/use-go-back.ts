import { NavigationContext } from '@react-navigation/native';
import { useContext } from 'react';

/** Goes one screen back in the navigator around the caller. Does nothing where there is none. */
export function useGoBack() {
  const navigation = useContext(NavigationContext);
  return () => {
    if (navigation?.canGoBack()) navigation.goBack();
  };
}
