import { useNavigation } from '@react-navigation/native';
import { useEffect, useState } from 'react';
import { MEDIA_AUTO_DOWNLOAD_ENABLED_KEY } from '@/messaging/media/auto-download';
import { ROUTES } from '@/navigation/routes';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { ListCard, useTheme } from '@/ui/design';
import { SettingsFrame, SettingsSection } from './SettingsFrame';
import { SettingsRows } from './SettingsRows';

export function DataSettingsScreen() {
  const { colors } = useTheme();
  const navigation = useNavigation();
  const [isEnabled, setEnabled] = useState(false);
  const [isLoading, setLoading] = useState(true);

  useEffect(() => {
    let isOpen = true;
    keyValue
      .read(MEDIA_AUTO_DOWNLOAD_ENABLED_KEY)
      .then((stored) => isOpen && setEnabled(stored === 'true'))
      .catch((failure) => log.warn('[Settings] Failed to load media auto-download preference:', failure))
      .finally(() => isOpen && setLoading(false));
    return () => {
      isOpen = false;
    };
  }, []);

  const toggleMediaAutoDownload = (enabled: boolean) => {
    // A flip before the stored value has arrived would be overwritten by it.
    if (isLoading) return;
    setEnabled(enabled);
    keyValue
      .write(MEDIA_AUTO_DOWNLOAD_ENABLED_KEY, String(enabled))
      .catch((failure) => log.warn('[Settings] Failed to persist media auto-download preference:', failure));
  };

  return (
    <SettingsFrame title="Data Settings">
      <SettingsSection heading="Storage" footnote="Manage cloud backups, local storage, and sync settings.">
        <SettingsRows rows={[{ title: 'Cloud Backup & Storage', onPress: () => navigation.navigate(ROUTES.STORAGE_DATA_SCREEN) }]} />
      </SettingsSection>
      <SettingsSection heading="Media" footnote="When enabled, encrypted images and videos download and decrypt automatically in chats.">
        <ListCard
          title="Auto-download encrypted media"
          showToggle
          switchSize="small"
          toggleValue={isEnabled}
          onToggleChange={toggleMediaAutoDownload}
          trackColorTrue={colors.colors_green}
        />
      </SettingsSection>
    </SettingsFrame>
  );
}
