/*
 * Shows a form with a text field and a row for the time after which the status clears. Pressing
 * the row opens a sheet with the durations, and picking one there changes the text on the row.
 * Text, duration and the open flag are local state that nothing here stores or sends, so they are
 * gone once the screen unmounts.
 */
import { useState } from 'react';
import { StyleSheet, TextInput, useWindowDimensions, View } from 'react-native';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { ProfileCard } from '@/ui/components/rows/ProfileCard';
import { SelectableListItem } from '@/ui/components/rows/SelectableListItem';
import { RowEnd } from '@/ui/components/rows/SettingsCard';
import { BottomModal } from '@/ui/components/sheets/BottomModal';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { NotKeptNote } from './SettingsFrame';

/**
 * Each string is label, React key and picked value at once, so the entries must be unique, and
 * rewording one also changes the value that is held.
 */
const DURATIONS = ['Today', '4 Hours', '1 Hour', '30 Minutes', 'Dont delete'];

/** Opened by the link "status". What is typed and picked lasts as long as the screen. */
export function StatusScreen() {
  const { colors: appColors } = useAppTheme();
  // The sheet is sized from the window, so it follows a rotation or a resize: at a height of 800
  // its content is at least 304 and at most 640 high.
  const { height } = useWindowDimensions();
  const [text, setText] = useState('');
  // Has to be one of DURATIONS, because the same string is shown on the row and handed to the list
  // as its selected value.
  const [duration, setDuration] = useState('Today');
  // The sheet is mounted only while this is true, which is why its visible prop can be constant.
  const [isOpen, setOpen] = useState(false);
  // Shared by the sheet's own close request and by the list items, so both ways out leave the
  // picked duration as it is.
  const close = () => setOpen(false);
  return (
    <ScreenFrame title="Status Message" scrolls>
      <NotKeptNote />
      <ProfileCard caption="Custom Status message">
        <TextInput
          aria-label="Custom Status message"
          value={text}
          onChangeText={setText}
          placeholder="Hey, whats up?"
          placeholderTextColor={String(appColors.figure_secondary)}
          autoCorrect={false}
          style={[styles.field, { color: appColors.figure_gray }]}
        />
      </ProfileCard>
      <ProfileCard>
        <ConversationBaseButton
          role="button"
          onPress={() => setOpen(true)}
          leftContent={<AppIconComponent name="refresh" size={20} />}
          value={
            <View style={{ justifyContent: 'center' }}>
              <MivraText Callout color={appColors.figure_secondary}>
                {duration}
              </MivraText>
            </View>
          }
          rightContent={<RowEnd />}
        >
          <MivraText Title3_medium color={appColors.figure_gray}>
            Clear after
          </MivraText>
        </ConversationBaseButton>
      </ProfileCard>
      {isOpen && (
        <BottomModal visible headerTitle="Duration" onRequestClose={close}>
          <View style={{ minHeight: height * 0.38, maxHeight: height * 0.8, padding: 16 }}>
            <ProfileCard>
              {DURATIONS.map((name) => (
                <SelectableListItem key={name} item={{ name }} selectedValue={duration} onSelect={setDuration} onModalClose={close} />
              ))}
            </ProfileCard>
          </View>
        </BottomModal>
      )}
    </ScreenFrame>
  );
}

/**
 * An outlineWidth of 0 removes the focus outline that browsers draw around an input, and minHeight
 * keeps the empty field tall enough to tap.
 */
const styles = StyleSheet.create({
  field: { minHeight: 44, padding: 0, outlineWidth: 0, outlineStyle: 'solid', fontFamily: 'Quelt-Regular', fontSize: 17, lineHeight: 24 },
});
