/*
 * Shows the selected people as chips in a row that scrolls sideways, in the order of the
 * selection. Removing one changes the shared store, and the strip redraws from there.
 */
import { ScrollView } from 'react-native';
import { SPACING_8 } from '@/ui/design';
import { SelectedMemberChip } from './SelectedMemberChip';
import { useSelection } from './use-selection';

export function SelectedMembersStrip() {
  const { selected, deselect } = useSelection();
  // With nobody selected the strip takes no room.
  if (!selected.length) return null;
  return (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      keyboardShouldPersistTaps="handled"
      // A long list below it would squeeze it.
      style={{ flexGrow: 0, flexShrink: 0 }}
      contentContainerStyle={{ gap: SPACING_8 }}
    >
      {selected.map((user) => (
        <SelectedMemberChip key={user.id} user={user} onRemove={deselect} />
      ))}
    </ScrollView>
  );
}
