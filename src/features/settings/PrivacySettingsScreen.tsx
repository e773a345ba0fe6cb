import { useNavigation } from '@react-navigation/native';
import { useEffect, useState } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { ROUTES } from '@/navigation/routes';
import { useTheme } from '@/ui/design';
import { DELETE_MESSAGE_TIMER, PRIVACY_CHOICES } from './privacy-choices';
import { SettingsFrame, SettingsSection } from './SettingsFrame';
import { SettingsRows } from './SettingsRows';

const MOST_COUNTED = 1000;

type Choice = (typeof PRIVACY_CHOICES)[number] | typeof DELETE_MESSAGE_TIMER;

function useBlockedCount(): number | undefined {
  const { contactsRepo } = useDatabase();
  const userId = useUser()?.id;
  const [count, setCount] = useState<number>();
  useEffect(() => {
    if (!userId) return;
    let isOpen = true;
    void contactsRepo.getBlockedContacts(userId, MOST_COUNTED).then((blocked) => isOpen && setCount(blocked.length));
    return () => {
      isOpen = false;
    };
  }, [contactsRepo, userId]);
  return count;
}

export function PrivacySettingsScreen() {
  const { colors } = useTheme();
  const navigation = useNavigation();
  const blocked = useBlockedCount();
  const opens = ({ route, row }: Choice) => ({ title: row, onPress: () => navigation.navigate(route) });
  return (
    <SettingsFrame title="Privacy">
      <SettingsSection>
        <SettingsRows
          rows={[
            {
              title: 'Blocked Users',
              subtitle: blocked === undefined ? '' : String(blocked || 'None'),
              glyph: 'circle-slash-fill',
              glyphColor: colors.red,
            },
            { ...opens(DELETE_MESSAGE_TIMER), subtitle: 'Off', glyph: 'stopwatch-1-fill', glyphColor: colors.colors_orange },
          ]}
        />
      </SettingsSection>
      <SettingsSection
        heading="Privacy"
        footnote="Manage who can add you to groups and contacts to keep your connections just how you want."
      >
        <SettingsRows rows={PRIVACY_CHOICES.map(opens)} />
      </SettingsSection>
      <SettingsSection footnote="Take charge of your data! Decide what gets stored in the cloud and unlock amazing features tailored just for you.">
        <SettingsRows rows={[{ title: 'Data Settings', onPress: () => navigation.navigate(ROUTES.DATA_SETTINGS_SCREEN) }]} />
      </SettingsSection>
    </SettingsFrame>
  );
}
