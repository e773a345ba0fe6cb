import { SheetChoices } from '../sheets/SheetChoices';

export type AutoDeleteOption = { id: string; label: string; value: string };

const option = (value: string, label: string): AutoDeleteOption => ({ id: value, label, value });

/** After how long messages delete themselves. The values are codes that the server reads. */
export const autoDeleteOptions = [
  option('5m', '5 Minutes'),
  option('1m', '1 Minute'),
  option('30s', '30 Seconds'),
  option('10s', '10 Seconds'),
  option('5s', '5 Seconds'),
  option('off', 'Off'),
];

export const autoDeleteLabel = (value: string | undefined) => autoDeleteOptions.find((entry) => entry.value === value)?.label ?? 'Off';

type Props = { onSelectOption: (option: AutoDeleteOption) => void; selectedAutoDeleteOption?: string };

/** What the auto-delete sheet holds. Whoever shows the sheet closes it. */
export const AutoDeleteModal = ({ onSelectOption, selectedAutoDeleteOption = 'off' }: Props) => (
  <SheetChoices
    options={autoDeleteOptions}
    selected={selectedAutoDeleteOption}
    onSelect={onSelectOption}
    text="All new messages in this chat will automatically delete messages in the group for everyone after selected duration"
  />
);
