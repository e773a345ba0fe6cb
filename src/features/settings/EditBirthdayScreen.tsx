import { useState } from 'react';
import { useGlobalState } from '@/api/session/global-state';
import { birthdayOf, formatDateFromUnix } from '@/chat/formats';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { CardView, DateSelector, QueltTextInput } from '@/ui/design';
import { NotKeptNote, SettingsFrame } from './SettingsFrame';

const hundredYearsAgo = () => {
  const now = new Date();
  const day = new Date(now.getFullYear() - 100, now.getMonth(), now.getDate());
  // The 29th of February is no day of every year.
  return day.getMonth() === now.getMonth() ? day : new Date(now.getFullYear() - 100, now.getMonth() + 1, 0);
};

/** The field keeps the birthday as it is; the calendar marks the day that was tapped. */
export function EditBirthdayScreen() {
  const { userData } = useGlobalState();
  const goBack = useGoBack();
  const seconds = Number(userData.dateOfBirth) || 0;
  const [day, setDay] = useState(() => birthdayOf(seconds));
  return (
    <SettingsFrame title="Birthday" action={{ label: 'Done', onPress: goBack }}>
      <NotKeptNote />
      <CardView>
        <QueltTextInput
          label="Birthday"
          value={formatDateFromUnix(seconds)}
          editable={false}
          autoFocus={false}
          containerStyle={{ backgroundColor: 'transparent' }}
        />
      </CardView>
      <DateSelector selectedDate={day} onDateChange={setDay} minimumDate={hundredYearsAgo()} maximumDate={new Date()} />
    </SettingsFrame>
  );
}
