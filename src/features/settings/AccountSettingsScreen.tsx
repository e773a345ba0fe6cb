import { useGlobalState } from '@/api/session/global-state';
import { fullName } from '@/data/people/full-name';
import { SettingsFrame, SettingsSection } from './SettingsFrame';
import { SettingsRows } from './SettingsRows';

export function AccountSettingsScreen() {
  const { userData } = useGlobalState();
  const rows = [
    { title: 'Username', subtitle: `@${userData.alias || 'User'}` },
    { title: 'Name', subtitle: fullName(userData) },
    { title: 'Phone', subtitle: userData.phone },
  ];
  return (
    <SettingsFrame title="Account">
      <SettingsSection heading="Account Information">
        <SettingsRows rows={rows.filter(({ subtitle }) => subtitle)} />
      </SettingsSection>
    </SettingsFrame>
  );
}
