/*
 * Draws a conversation's picture for its row, with space to the right, and passes the initials of
 * its name along with it.
 */
import { View } from 'react-native';
import type { ConversationWithNotifications } from '@/api/conversations-with-notifications';
import { getInitials } from '@/messaging/people-names';
import { Avatar } from '@/ui/components/Avatar';
import { SPACING_12, useTheme } from '@/ui/design';

/**
 * Picture and initials are both handed on without a check, so Avatar decides which of them
 * appears.
 */
export function ConversationAvatar({ conversation: { avatar, name } }: { conversation: ConversationWithNotifications }) {
  const { colors } = useTheme();
  return (
    <View style={{ marginRight: SPACING_12 }} accessibilityLabel="User avatar">
      <Avatar
        profilePicture={avatar}
        initial={getInitials(name)}
        size={56}
        isBorderless
        backgroundColor={colors.fill_tertiary}
        textColor={colors.labels_secondary}
      />
    </View>
  );
}
