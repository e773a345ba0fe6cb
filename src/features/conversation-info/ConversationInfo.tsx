import type { ReactNode } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { COLUMN } from '@/platform/screen/screen-size';
import { SPACING_16, SPACING_24 } from '@/ui/design';
import { ActionButtons } from './ActionButtons';
import { ConversationInfoProvider } from './conversation-info-context';
import { GroupAndMemberActions } from './GroupAndMemberActions';
import { Links } from './Links';
import { Members } from './Members';
import { Pins } from './Pins';
import { SharedFiles, SharedMedia } from './SharedFiles';
import { TabBar } from './TabBar';

/** Scrolls what it holds. It is a list itself: a list inside a list draws only the rows in view, inside a ScrollView it draws all. */
function Body({ children }: { children: ReactNode }) {
  const { bottom } = useSafeAreaInsets();
  return (
    <FlatList
      data={null}
      renderItem={null}
      ListHeaderComponent={<View>{children}</View>}
      showsVerticalScrollIndicator={false}
      contentContainerStyle={{ paddingBottom: bottom }}
    />
  );
}

const ConversationInfoContainer = ({ children }: { children: ReactNode }) => <View style={styles.container}>{children}</View>;

/** The details of a conversation, put together from their parts. */
export const ConversationInfo = Object.assign(({ children }: { children: ReactNode }) => children, {
  Provider: ConversationInfoProvider,
  Body,
  Container: ConversationInfoContainer,
  ActionButtons,
  GroupAndMemberActions,
  TabBar,
  Members,
  Pins,
  Links,
  Media: SharedMedia,
  Files: SharedFiles,
});

const styles = StyleSheet.create({
  container: {
    ...COLUMN,
    gap: SPACING_24,
    paddingHorizontal: SPACING_16,
    paddingBottom: SPACING_24,
  },
});
