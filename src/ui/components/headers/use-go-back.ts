import { NavigationContext } from '@react-navigation/native';
import { useContext } from 'react';

/** One screen back in the stack that the caller stands in; nothing where there is none. */
export function useGoBack() {
  const navigation = useContext(NavigationContext);
  return () => {
    if (navigation?.canGoBack()) navigation.goBack();
  };
}
