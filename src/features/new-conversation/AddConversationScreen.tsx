import { StyleSheet, View } from 'react-native';
import { useUser } from '@/messaging/chat-store/chat-store';
import { HeaderComponent as Header } from '@/ui/components/HeaderComponent';
import { useTheme } from '@/ui/design';
import { AddConversation } from './AddConversation';

/** Where a chat with somebody new begins. */
export function AddConversationScreen() {
  const { colors } = useTheme();
  return (
    <View style={[styles.screen, { backgroundColor: colors.background_grouped_primary }]}>
      <Header backgroundColor={colors.background_grouped_primary}>
        <Header.Left>
          <Header.BackButton />
        </Header.Left>
        <Header.Center>
          <Header.Title>New Message</Header.Title>
        </Header.Center>
        <Header.Right />
      </Header>
      <AddConversation.Provider conversationType="direct" currentUser={useUser()}>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.ContactsList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
