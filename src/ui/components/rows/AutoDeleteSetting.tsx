/*
 * Joins a row of the caller's choosing to the sheet in which the auto-delete time is picked. It
 * keeps only whether the sheet is open; the value belongs to the caller and changes through
 * `onChange`.
 */
import { type ReactNode, useState } from 'react';
import { useTheme } from '@/ui/design';
import { OptionSheet } from '../sheets/OptionSheet';
import { AutoDeleteModal, autoDeleteLabel } from './AutoDeleteModal';
import { RowDisc } from './RowDisc';

type Props = {
  /**
   * One of the option codes, such as "30s". Undefined or an unknown code is labelled "Off".
   */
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
            // The choice doesn't close the sheet by itself, so that is done here after the value
            // is passed on.
            onChange(option.value);
            setOpen(false);
          }}
        />
      </OptionSheet>
    </>
  );
}

/** Stands before the setting's name. */
export const TimerDisc = () => <RowDisc glyph="timer" color={useTheme().colors.colors_purple} />;
