/*
 * Offers buttons that open the app's overlays, menus and sheets, so that each can be tried by
 * hand. Overlays are requested through a call, menus open from their own trigger, and sheets are
 * rendered all along and shown by a flag. The choices offered in them do nothing beyond closing a
 * sheet or ending an overlay. The three groups are exported together and share only the helpers at
 * the top.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { alerts } from '@/platform/system/alerts';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { icons } from '@/ui/components/icons/icons';
import { DropdownTrigger } from '@/ui/components/menu/DropdownTrigger';
import type { Placement } from '@/ui/components/menu/menu-place';
import { useOverlay } from '@/ui/components/overlay/overlay';
import { SelectableListItem } from '@/ui/components/rows/SelectableListItem';
import { BottomContainerModal } from '@/ui/components/sheets/BottomContainerModal';
import { BottomModal } from '@/ui/components/sheets/BottomModal';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { QueltText, useTheme } from '@/ui/design';
import { Sample } from './Sample';

const nothing = () => {};
/**
 * The space at the end matters: the text is repeated 4 times for a toast and 20 times for a modal,
 * and the copies would run together without it.
 */
const LONG = 'The picture could not be sent, because the server took longer than anybody should have to wait for a picture. ';

/**
 * The name is both the visible text and, in the lists below, the key, so it has to be unique among
 * its neighbours. Menus can't use this button, because a dropdown trigger hands over a ref and
 * this one takes none.
 */
function Press({ name, onPress }: { name: string; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <Touchable onPress={onPress} style={{ padding: 12, borderRadius: 12, backgroundColor: colors.fill_tertiary }}>
      <QueltText BodyRegular color={colors.colors_blue}>
        {name}
      </QueltText>
    </Touchable>
  );
}

/**
 * Each request is built inside its press handler, so rendering the group opens nothing. The alert
 * is the exception in its route: it goes through alerts.show, and its buttons carry no handler.
 */
function Overlays() {
  const { showOverlay } = useOverlay();
  // Shared by a toast, a modal and a sheet. The modal spreads it into a new object to add its
  // style, which leaves the other two without one.
  const retry = { label: 'Retry', onPress: nothing };
  // The variants are listed "as const" so that each keeps its literal type instead of widening to
  // string. The long sheet counts from index 0 to 23, which gives labels from "1 hours" to "24
  // hours".
  return (
    <>
      <Sample name="Toasts">
        {(['success', 'error', 'warning', 'info'] as const).map((variant) => (
          <Press
            key={variant}
            name={`Toast: ${variant}`}
            onPress={() => showOverlay({ type: 'toast', variant, title: 'Toast', message: `This is ${variant}.` })}
          />
        ))}
        <Press
          name="Toast that stays"
          onPress={() => showOverlay({ type: 'toast', message: LONG.repeat(4), duration: 0, actions: [retry] })}
        />
      </Sample>
      <Sample name="Modals">
        <Press name="Modal" onPress={() => showOverlay({ type: 'modal', title: 'Saved', message: 'Your picture was saved.' })} />
        <Press
          name="Modal with much to say"
          onPress={() =>
            showOverlay({
              type: 'modal',
              title: 'Error',
              message: LONG.repeat(20),
              actions: [
                { ...retry, style: 'primary' },
                { label: 'Delete', onPress: nothing, style: 'destructive' },
                { label: 'Remind me tomorrow', onPress: nothing },
              ],
            })
          }
        />
        <Press
          name="Alert"
          onPress={() =>
            alerts.show('Delete this chat?', 'The others keep their copy.', [
              { text: 'Cancel', style: 'cancel' },
              { text: 'Delete', style: 'destructive' },
            ])
          }
        />
      </Sample>
      <Sample name="Action sheets">
        <Press
          name="Action sheet"
          onPress={() =>
            showOverlay({
              type: 'actionSheet',
              title: 'Message failed to send',
              actions: [retry, { label: 'Delete Message', onPress: nothing, style: 'destructive' }],
            })
          }
        />
        <Press
          name="Long action sheet"
          onPress={() =>
            showOverlay({
              type: 'actionSheet',
              title: 'Mute',
              message: LONG,
              actions: Array.from({ length: 24 }, (_, at) => ({ label: `${at + 1} hours`, onPress: nothing })),
            })
          }
        />
      </Sample>
    </>
  );
}

function Menus() {
  const { colors } = useTheme();
  // One list serves all the placements. It mixes entries with and without an icon, one disabled
  // and one destructive, so each menu shows these side by side.
  const items = [
    { label: 'Settings', onPress: nothing, icon: <AppIconComponent name={icons.manage} size={20} /> },
    { label: 'Search', onPress: nothing, icon: <AppIconComponent name={icons.search} size={20} /> },
    { label: 'Verify Safety Number', onPress: nothing, disabled: true },
    { label: 'Clear Chat', onPress: nothing },
    { label: 'Leave Chat', onPress: nothing, destructive: true },
  ];
  // The order counts, since the index picks the side: 0 and 2 (auto, top-left) sit at the start of
  // the row, 1 and 3 (bottom-right, top-right) at its end. Moving an entry by one place would put
  // its trigger at the opposite edge.
  const placements: Placement[] = ['auto', 'bottom-right', 'top-left', 'top-right'];
  // The trigger's child is a function: the ref and the press handler it receives both have to go
  // to the same Touchable.
  return (
    <Sample name="Dropdown menus">
      {placements.map((placement, at) => (
        <View key={placement} style={{ alignItems: at % 2 === 0 ? 'flex-start' : 'flex-end' }}>
          <DropdownTrigger items={items} placement={placement}>
            {({ ref, onPress }) => (
              <Touchable ref={ref} onPress={onPress} style={{ padding: 12, borderRadius: 12, backgroundColor: colors.fill_tertiary }}>
                <QueltText BodyRegular>{placement}</QueltText>
              </Touchable>
            )}
          </DropdownTrigger>
        </View>
      ))}
    </Sample>
  );
}

function Sheets() {
  // Holds the name of the open sheet, so no two can be open at once. Pressing "BottomModal" stores
  // that text, and only the sheet compared with it becomes visible. The names in the button list
  // must match those comparisons letter for letter: a differing one still compiles, but its button
  // opens nothing.
  const [open, setOpen] = useState('');
  const close = () => setOpen('');
  // The same elements are passed to all the sheets, and each place that renders them gets its own
  // instances. The selected value is fixed, so a choice closes the sheet without moving the mark.
  const choices = ['1 hour', '8 hours', 'Always'].map((name) => (
    <SelectableListItem
      key={name}
      item={{ name }}
      selectedValue="8 hours"
      onModalClose={close}
      containerStyle={{ paddingHorizontal: 18 }}
    />
  ));
  return (
    <Sample name="Sheets">
      {['BottomSheetModal', 'BottomSheetModal, fixed', 'BottomModal', 'BottomContainerModal', 'BottomContainerModal, swipeable'].map(
        (name) => (
          <Press key={name} name={name} onPress={() => setOpen(name)} />
        ),
      )}
      <BottomSheetModal visible={open === 'BottomSheetModal'} onClose={close} headerTitle="Mute" subtitle="Ada Byron" isRenderBackdrop>
        {choices}
      </BottomSheetModal>
      <BottomSheetModal
        visible={open === 'BottomSheetModal, fixed'}
        onClose={close}
        headerTitle="A title that is longer than the sheet is wide"
        isRenderBackdrop
        enableDynamicSizing={false}
        initialHeight={300}
        showBackButton
        onBackPress={close}
      >
        {choices}
      </BottomSheetModal>
      <BottomModal visible={open === 'BottomModal'} onRequestClose={close} headerTitle="Duration" showbackIcon>
        {choices}
      </BottomModal>
      <BottomContainerModal visible={open === 'BottomContainerModal'} onRequestClose={close} headerTitle="Share Location">
        {choices}
      </BottomContainerModal>
      <BottomContainerModal
        visible={open === 'BottomContainerModal, swipeable'}
        onRequestClose={close}
        headerTitle="Options"
        subtitle="Drag the header"
        isSwipeable
        initialHeight={300}
      >
        {choices}
      </BottomContainerModal>
    </Sample>
  );
}

/**
 * The keys are the functions' own names, so renaming a component renames its topic too.
 */
export const overlayTopics = { Overlays, Menus, Sheets };
