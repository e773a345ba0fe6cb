import { useNavigation } from '@react-navigation/native';
import { useEffect, useMemo, useState } from 'react';
import { StyleSheet, type TextStyle } from 'react-native';
import type { InAppNotification } from '@/api/notifications/notifications-store';
import { type OwedHistory, owedHistory } from '@/backup/history/owed-history';
import type { ChatConversation } from '@/chat/chat-message';
import { onlyReads } from '@/chat/may-write';
import { getConversationAvatar, getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { olderMessages } from '@/data/messages/older-messages';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { useOwnDevice } from '@/device/device-provider';
import { ROUTES } from '@/navigation/routes';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import Animated, { FadeIn } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { QueltText, SPACING_4, SPACING_8, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { useHasLeft } from '../use-has-left';
import { SystemNotice } from './SystemNotice';

const BACKUP = { text: 'Older messages are in your backup.', screen: ROUTES.STORAGE_DATA_SCREEN, place: 'in your backup' };
const DEVICE = { text: 'Older messages are on your other device.', screen: ROUTES.DEVICE_SYNC_SCREEN, place: 'on your other device' };
/** Neither a backup nor another device has them. */
const LOST = 'lost';
type Source = typeof BACKUP | typeof DEVICE;

/** Where older messages can be had from: a backup or another device. A new device learns of those only with its first sync. */
function usePlaceOfOlder({ id }: ChatConversation): Source | typeof LOST | undefined {
  const device = useOwnDevice();
  const [owed, setOwed] = useState<OwedHistory | null>(null);
  useEffect(() => {
    if (!device) return;
    const fail = (failure: unknown) => log.warn('Whether there is a backup is unknown:', failure);
    const read = () => void owedHistory(device.userId).then(setOwed, fail);
    read();
    // What a backup held is back, in whichever window: the rest isn't there.
    return events.on('historySettled', read);
  }, [device]);
  const query = useMemo(
    () => device && olderMessages(device.instance.powerSync, { userId: device.userId, deviceId: device.deviceId, since: owed?.since }, id),
    [device, owed, id],
  );
  const [older] = useThrottledWatchedQuery(['older-messages', id, owed?.since], query ?? null).data ?? [];
  if (!older) return undefined;
  if (owed?.state === 'found') return BACKUP;
  if (older.has_other_device) return DEVICE;
  return owed?.state === 'left' ? BACKUP : LOST;
}

function Way({ text, screen }: Pick<Source, 'text' | 'screen'>) {
  const { colors } = useTheme();
  const { navigate } = useNavigation();
  return (
    <Touchable role="link" onPress={() => navigate(screen)} style={styles.way}>
      <QueltText SubheadRegular color={colors.primary_accent_blue} style={styles.text}>
        {text}
      </QueltText>
    </Touchable>
  );
}

/** Above notices that stand alone, as on a new device: leads to where the older messages are. */
export function WayToOlder({ conversation }: { conversation: ChatConversation }) {
  const place = usePlaceOfOlder(conversation);
  return place && place !== LOST ? <Way {...place} /> : null;
}

function NotHere({ style }: { style?: TextStyle }) {
  const { colors } = useTheme();
  return (
    <QueltText SubheadRegular color={colors.figure_secondary} style={[styles.text, style]}>
      What was written here before isn’t on this device.
    </QueltText>
  );
}

/** Between messages, at the place of those that were written before the person came to this device. */
export function EarlierElsewhere({ conversation }: { conversation: ChatConversation }) {
  const source = usePlaceOfOlder(conversation);
  if (!source || source === LOST) return <NotHere style={styles.lost} />;
  return <Way {...source} text={`What was written here before is ${source.place}.`} />;
}

/** Below a message whose correction nobody gives this device any more. */
export function CorrectedElsewhere({ conversation, notification }: { conversation: ChatConversation; notification: InAppNotification }) {
  const source = usePlaceOfOlder(conversation);
  if (source !== DEVICE) return <SystemNotice conversation={conversation} notification={notification} />;
  return <Way {...source} text="The message above was corrected. The new text is on your other device." />;
}

/** Below this height, as in landscape with the keyboard open, there is room for the words only. */
const LOW = 200;

/**
 * In an empty conversation: invites to write, or leads to where the older messages are. It appears with a delay, since the first page is
 * often still being read.
 */
export function FirstWords({ conversation }: { conversation: ChatConversation }) {
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const place = usePlaceOfOlder(conversation);
  const [isLow, setLow] = useState(false);
  if (useHasLeft(conversation.id)) return null;
  const name = getConversationName(conversation, userId) ?? '';
  return (
    <Animated.View
      entering={FadeIn.delay(300).duration(200)}
      onLayout={({ nativeEvent }) => setLow(nativeEvent.layout.height < LOW)}
      style={styles.middle}
    >
      {!isLow && <NameAvatar name={name} picture={getConversationAvatar(conversation, userId)} size={88} />}
      <QueltText Title3_Emphasized style={styles.invitation}>
        {place || onlyReads(conversation, userId)
          ? name
          : conversation.type === 'direct'
            ? `Say hello to ${name}`
            : 'Say hello to everyone'}
      </QueltText>
      {place === LOST ? (
        <NotHere />
      ) : place ? (
        <Way {...place} />
      ) : (
        <QueltText SubheadRegular color={colors.figure_secondary} style={styles.text}>
          There are no messages here yet.
        </QueltText>
      )}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  middle: {
    position: 'absolute',
    inset: 0,
    alignItems: 'center',
    justifyContent: 'center',
    padding: SPACING_24,
    pointerEvents: 'box-none',
  },
  invitation: { marginTop: SPACING_16, marginBottom: SPACING_4, textAlign: 'center' },
  text: CENTRED,
  lost: { paddingVertical: SPACING_8 },
  way: { minHeight: 44, justifyContent: 'center' },
});
