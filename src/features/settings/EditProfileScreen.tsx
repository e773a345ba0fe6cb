import { useNavigation } from '@react-navigation/native';
import { useState } from 'react';
import { StyleSheet } from 'react-native';
import { useGlobalState } from '@/api/session/global-state';
import { formatDateFromUnix } from '@/chat/formats';
import { ROUTES } from '@/navigation/routes';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { IconButton } from '@/ui/components/icons/IconButton';
import { cornersOf } from '@/ui/components/rows/CircleCard';
import { CardView, GLYPHS, ListCard, QueltText, QueltTextInput, useTheme } from '@/ui/design';
import { Banner } from './Banner';
import { NotKeptNote, SettingsFrame, SettingsSection } from './SettingsFrame';

/** Names and birthday as the screen has them while it is open; nothing is kept. */
export function EditProfileScreen() {
  const { colors } = useTheme();
  const { userData } = useGlobalState();
  const goBack = useGoBack();
  const navigation = useNavigation();
  const [firstName, setFirstName] = useState(userData.firstName || '');
  const [lastName, setLastName] = useState(userData.lastName || '');
  const clear = GLYPHS['xmark-circle-fill'].char;
  return (
    <SettingsFrame title="Edit Profile" action={{ label: 'Done', onPress: goBack }}>
      <NotKeptNote />
      <Banner color={colors.primary_accent_blue} height={147}>
        <IconButton
          aria-label="Choose a banner"
          onPress={() => navigation.navigate(ROUTES.PROFILE_BANNER_SCREEN)}
          style={[styles.edit, { backgroundColor: 'rgba(255, 255, 255, 0.3)' }]}
        >
          <QueltText BodyEmphasized color={colors.white}>
            {GLYPHS['edit-fill'].char}
          </QueltText>
        </IconButton>
      </Banner>
      <CardView>
        <QueltTextInput
          label="First Name"
          value={firstName}
          onChangeText={setFirstName}
          rightIconName={clear}
          handleIconPress={() => setFirstName('')}
          autoFocus={false}
          bottomSeparator
        />
        <QueltTextInput
          label="Last Name"
          value={lastName}
          onChangeText={setLastName}
          rightIconName={clear}
          handleIconPress={() => setLastName('')}
          autoFocus={false}
        />
      </CardView>
      <SettingsSection footnote="Only your contacts can see your birthday.">
        <ListCard
          title="Birthday"
          showDetail
          detail={formatDateFromUnix(Number(userData.dateOfBirth) || 0)}
          isRightIcon
          rightIconName={GLYPHS['chevron-right'].char}
          wrapperStyle={{ borderBottomWidth: 0 }}
          containerStyle={cornersOf(0, 1)}
          handlePressListCard={() => navigation.navigate(ROUTES.EDIT_BIRTHDAY_SCREEN)}
        />
      </SettingsSection>
    </SettingsFrame>
  );
}

const styles = StyleSheet.create({
  edit: { position: 'absolute', right: 18, bottom: 12, width: 48, height: 48 },
});
