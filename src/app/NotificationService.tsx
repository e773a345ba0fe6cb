import { useEffect } from 'react';
import { refreshNotifications, useUnreadNotifications } from '@/api/notifications/unread-notifications';
import { useChannels } from '@/realtime/channels';

/** Follows the notification service while somebody is signed in. Apart from the screens, which needn't be drawn for it. */
export function NotificationService() {
  const { inbox } = useChannels();
  const { addNotificationListener, removeNotificationListener } = inbox;
  useUnreadNotifications();
  useEffect(() => {
    addNotificationListener(refreshNotifications);
    return () => removeNotificationListener(refreshNotifications);
  }, [addNotificationListener, removeNotificationListener]);
  return null;
}
