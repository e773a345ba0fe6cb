import { SwitchView, useTheme } from '@/ui/design';

type Props = { isOn: boolean; onChange?: (isOn: boolean) => void; 'aria-label'?: string };

/** The switch at the end of a row. Without `onChange` the whole row is the switch, and this shows how it stands. */
export function RowSwitch({ isOn, onChange, ...label }: Props) {
  const { colors } = useTheme();
  return <SwitchView {...label} switchSize="small" trackColorTrue={colors.colors_green} toggleValue={isOn} onToggleChange={onChange} />;
}
