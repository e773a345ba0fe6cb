import { useNavigation } from '@react-navigation/native';
import type { NativeStackNavigationProp } from '@react-navigation/native-stack';
import { useCallback, useEffect } from 'react';
import { useCreateConversation } from '@/api/queries/server-conversation';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { useOpenMade } from '@/navigation/open-conversation';
import type { RouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import { alerts } from '@/platform/system/alerts';
import { NewGroupCreationSettings } from './NewGroupCreationSettings';
import { NewGroupFrame } from './NewGroupFrame';
import { useSelection } from './use-selection';

/** The last step to a new group: its name, its settings, its people. */
export function ManageGroupSettingsScreen() {
  const { selected, clear } = useSelection();
  const choosePeople = useWayToChoice();
  const { name, ...settings } = useChatStore((state) => state.newConversationSettings);
  const resetSettings = useChatStore((state) => state.setNewConversationSettings);
  const { ask, open } = useOpenMade();
  const { mutate, isPending } = useCreateConversation({
    retry: false,
    onMutate: ask,
    onSuccess({ id }) {
      open(id);
      clear();
      resetSettings(null);
    },
    onError: () => alerts.show("Couldn't create the group", 'Check your connection and try again.'),
  });
  const create = () => mutate({ type: 'group', name: name?.trim() || undefined, participants: selected.map(({ id }) => id), settings });
  return (
    <NewGroupFrame
      members={selected.length}
      action={{
        label: isPending ? 'Creating...' : 'Create',
        isDisabled: isPending,
        onPress: selected.length ? create : choosePeople,
      }}
    >
      <NewGroupCreationSettings />
    </NewGroupFrame>
  );
}

/** Back to where people are chosen. Whoever comes here without anybody, as after loading the page anew, is led there at once. */
function useWayToChoice() {
  const navigation = useNavigation<NativeStackNavigationProp<RouteParams>>();
  const store = useChatStoreApi();
  const choosePeople = useCallback(() => navigation.popTo(ROUTES.ADD_GROUP_MEMBERS_SCREEN), [navigation]);
  useEffect(() => {
    if (store.getState().participants.length) return;
    // When the app starts on this screen, the navigators set their first state after this effect and would overwrite the change.
    const timer = setTimeout(choosePeople);
    return () => clearTimeout(timer);
  }, [store, choosePeople]);
  return choosePeople;
}
