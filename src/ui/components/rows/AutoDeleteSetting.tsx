import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { OptionSheet } from '../sheets/OptionSheet';
import { AutoDeleteModal, autoDeleteLabel } from './AutoDeleteModal';

type Props = {
  value: string | undefined;
  onChange: (value: string) => void;
  children: (label: string, choose: () => void) => ReactNode;
};

/** A group's auto-delete time: `children` draws the row that shows it and opens the choice. */
export function AutoDeleteSetting({ value, onChange, children }: Props) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      {children(autoDeleteLabel(value), () => setOpen(true))}
      <OptionSheet title="Auto Delete Messages" visible={isOpen} onClose={() => setOpen(false)}>
        <AutoDeleteModal
          selectedAutoDeleteOption={value}
          onSelectOption={(option) => {
            onChange(option.value);
            setOpen(false);
          }}
        />
      </OptionSheet>
    </>
  );
}

/** Stands before the setting's name. */
export function TimerDisc() {
  const { colors } = useTheme();
  return (
    <View style={[styles.timer, { backgroundColor: colors.colors_purple }]}>
      <QueltText Title3_Regular aria-hidden color={colors.white}>
        {GLYPHS.timer.char}
      </QueltText>
    </View>
  );
}

const styles = StyleSheet.create({
  timer: { width: 40, height: 40, borderRadius: 20, alignItems: 'center', justifyContent: 'center' },
});
