import { NavigationContext } from '@react-navigation/native';
import { useContext } from 'react';

/**
 * Goes one screen back in the navigator around the caller. Does nothing where there is none, nor once the person has left the screen: what
 * was waited for may end later, and would close whatever they have opened since.
 */
export function useGoBack() {
  const navigation = useContext(NavigationContext);
  return () => {
    if (navigation?.isFocused() && navigation.canGoBack()) navigation.goBack();
  };
}
