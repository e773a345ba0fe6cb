import { useNavigation } from '@react-navigation/native';
import { useEffect } from 'react';
import { useChatStore } from '@/chat/store/chat-store';
import type { SelectableUser } from './selectable-user';

/** Who is picked at the moment. It lives in the store, since the next screen shows it too. */
export function useSelection() {
  const selected = useChatStore((state) => state.participants) as SelectableUser[];
  const setParticipants = useChatStore((state) => state.setParticipants);
  return {
    selected,
    deselect: (id: string) => setParticipants(selected.filter((user) => user.id !== id)),
    clear: () => setParticipants([]),
  };
}

/** Clears the selection when the screen leaves the stack, by a button, a gesture or a reset. */
export function useSelectionOfScreen() {
  const navigation = useNavigation();
  const setParticipants = useChatStore((state) => state.setParticipants);
  useEffect(() => navigation.addListener('beforeRemove', () => setParticipants([])), [navigation, setParticipants]);
  return { navigation, ...useSelection() };
}
