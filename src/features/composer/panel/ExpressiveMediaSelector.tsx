/*
 * Shows an emoji, GIF or sticker page in a panel that takes the keyboard's height and can be
 * dragged higher or closed. The resting and raised heights follow from the keyboard and window,
 * and a shared value holds the height being drawn. A drag writes that value directly, and on
 * release `releasePanel` picks where it goes. `settle` then brings the React state into line, or
 * calls `onDismiss`. The chosen tab lives both in state, for rendering, and in the caller's
 * `place` ref, so that it outlasts this component.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { StyleSheet, type TextInput, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { GifItem } from '@/chat/message-input-handle';
import { features } from '@/platform/basics/features';
import { settings } from '@/platform/basics/settings';
import { tabStop, useGroupKeys } from '@/platform/focus/group-keys';
import { KeepsFocus } from '@/platform/focus/keeps-focus';
import { Gesture, GestureDetector } from '@/platform/motion/gestures';
import Animated, { scheduleOnRN, useAnimatedStyle, useSharedValue, withTiming } from '@/platform/motion/motion';
import { COLUMN } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { getDefaultKeyboardHeight, useKeyboardHeight } from '@/ui/components/fields/keyboard-height';
import { releaseSpeed } from '@/ui/components/overlay/release-speed';
import { useIsCentred } from '@/ui/components/overlay/sheet-place';
import { useDragGuard } from '@/ui/components/overlay/use-drag-guard';
import { later } from '@/ui/components/waiting/later';
import { QueltText, SPACING_4, SPACING_8, SPACING_12, SPACING_24, useTheme } from '@/ui/design';
import { useCardLook } from '../use-card-look';
import { EmojiList, type PanelPlace } from './EmojiList';
import { type Release, releasePanel } from './panel-height';
import { loadRecentEmojis } from './recent-emojis';

/**
 * The picker is a named export, so the imported module is unwrapped to the component before
 * `later` gets it.
 */
const GifPicker = later(() => import('./GifPicker').then((loaded) => loaded.GifPicker));

/**
 * Worked out once, when the module loads, so a later change of `settings.gifUrl` doesn't bring the
 * tab in or take it away. What differs from place to place comes through `hasGifs`.
 */
const isOffered = features.gifs && settings.gifUrl !== '';
const MOVE = { duration: 250 };
/** the tabs and two rows of emojis */
const LOWEST = 136;
/**
 * Below this height the handle is hidden and the emoji list is told, which leaves the little room
 * to the emojis. As `LOWEST` is the floor, that means heights from 136 up to, but not including,
 * 220.
 */
const LOW = 220;

type Props = {
  /** where somebody left the panel: it opens there again */
  place: RefObject<PanelPlace>;
  onSelectEmoji: (emoji: string) => void;
  onSelectGif: (gif: GifItem) => void;
  onDeleteCharacter: () => void;
  onDismiss: () => void;
  /** grows whenever emojis were sent */
  refreshKey?: number;
  /** Whether GIFs may be sent here. */
  hasGifs?: boolean;
};

/** Emojis, GIFs and stickers in place of the keyboard, and as high as it. Its handle makes it higher, or closes it. */
export function ExpressiveMediaSelector({ refreshKey = 0, hasGifs = true, place, ...props }: Props) {
  const { onSelectEmoji, onSelectGif, onDeleteCharacter, onDismiss } = props;
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const isCentred = useIsCentred();
  const highest = useWindowDimensions().height;
  // In a very low window, as in a page zoomed to 400 %, there are still two rows to choose from.
  const base = Math.max(useKeyboardHeight() || getDefaultKeyboardHeight(), LOWEST);
  const isLow = base < LOW;
  // Three quarters of the window, but never less than the resting height. A window of 800 with a
  // base of 300 gives 600; a window of 360 with the same base would give 270, so it stays at 300
  // and expanding changes nothing.
  const expanded = Math.max(base, highest * 0.75);
  // Each name is key, visible label and the value that the pages below compare with, so renaming
  // one means changing it there too.
  const names = ['Emoji', ...(isOffered && hasGifs ? ['Gifs'] : []), 'Stickers'];
  const [chosen, setChosen] = useState(place.current.tab);
  // The remembered tab may not be offered here, such as 'Gifs' where `hasGifs` is false. Then
  // Emoji is shown, while `place` and `chosen` keep the old name, and it is shown again once it is
  // offered.
  const tab = names.includes(chosen) ? chosen : 'Emoji';
  const setTab = (name: string) => {
    // Writing to a ref renders nothing, so the state has to be set as well; the ref alone would
    // remember the tab without showing it.
    place.current.tab = name;
    setChosen(name);
  };
  const [isExpanded, setExpanded] = useState(false);
  // Undefined until the first load is done, and the emoji page waits for that. An empty list is
  // different: it means that nothing was sent yet, and the page is shown.
  const [recent, setRecent] = useState<string[]>();
  const search = useRef<TextInput>(null);
  const tabs = useRef<View>(null);
  useGroupKeys(tabs);

  // Needs no catch, because `loadRecentEmojis` logs a failure and gives an empty list. A new
  // `refreshKey` reads the list again, while the old one stays on screen until the new one is
  // there.
  useEffect(() => void loadRecentEmojis().then(setRecent), [refreshKey]);

  const target = isExpanded ? expanded : base;
  // Begins at the resting height, so the effect below has no distance to cover on the first
  // render.
  const height = useSharedValue(base);
  const start = useSharedValue(0);
  const movedAt = useSharedValue(0);
  // Runs when `target` changes: after `settle` or a focused GIF search changed `isExpanded`, or
  // when the keyboard or window got another height. A drag that ends with the same target doesn't
  // pass through here.
  useEffect(() => height.set(withTiming(target, MOVE)), [height, target]);

  // `ended` hangs on the gesture's finalizing and not on its end, so that a drag which is
  // cancelled halfway is also reported as over.
  const { box, began, ended } = useDragGuard();
  const settle = (release: Release) => {
    // Focusing the GIF search raises the panel. If the field kept its focus in a lowered panel,
    // tapping it again would bring no new focus event and the panel would stay low.
    if (release !== 'expand') search.current?.blur();
    if (release === 'dismiss') return onDismiss();
    setExpanded(release === 'expand');
  };
  /** Lowers the panel, so that the GIF is seen in the conversation. */
  const sendGif = (gif: GifItem) => {
    settle('collapse');
    onSelectGif(gif);
  };
  const drag = Gesture.Pan()
    .enabled(!isCentred)
    .onStart(() => {
      // The translation counts from where the gesture began, so the height at that moment is kept
      // and each update is worked out from it, not from the height already moved.
      start.set(height.get());
      scheduleOnRN(began);
    })
    .onUpdate(({ translationY }) => {
      movedAt.set(Date.now());
      // Moving up has a negative translation and adds height. From 300, a finger 120 points down
      // gives 180; 400 points up would give 700 and is held at an `expanded` of 600.
      height.set(Math.min(expanded, Math.max(0, start.get() - translationY)));
    })
    .onEnd(({ velocityY }) => {
      // Screen coordinates grow downwards, while `releasePanel` counts upward speed as positive,
      // hence the minus. With a base of 300, letting go at 200 with an upward speed of -100
      // dismisses, because 200 is below 0.7 × 300 = 210.
      const release = releasePanel(-releaseSpeed(velocityY, movedAt.get()), height.get(), base, expanded);
      // The animation has to start here. A panel pulled from 300 to 260 that collapses again
      // leaves `isExpanded` false and `target` unchanged, so the effect above wouldn't run and the
      // panel would stay at 260.
      height.set(withTiming({ expand: expanded, collapse: base, dismiss: 0 }[release], MOVE));
      scheduleOnRN(settle, release);
    })
    .onFinalize(() => scheduleOnRN(ended));
  // The bottom inset is added only for drawing, so the drag and `releasePanel` work with heights
  // that leave it out. The page below has the same inset as its margin, which keeps its content
  // above that strip.
  const stretch = useAnimatedStyle(() => ({ height: height.get() + bottom }), [height, bottom]);

  return (
    <KeepsFocus>
      <Animated.View
        role="group"
        aria-label="Emojis and GIFs"
        style={[styles.panel, { backgroundColor: colors.fill_secondary }, useCardLook(), stretch]}
      >
        <GestureDetector gesture={drag}>
          <View ref={box} style={[styles.head, isLow && styles.away]}>
            <View style={[styles.handle, !isCentred && { backgroundColor: colors.figure_tertiary }]} />
          </View>
        </GestureDetector>
        <View ref={tabs} role="tablist" style={[styles.tabs, { backgroundColor: colors.fill_tertiary }]}>
          {names.map((name) => (
            <Touchable
              key={name}
              role="tab"
              aria-selected={name === tab}
              tabIndex={tabStop(name === tab)}
              onFocus={() => setTab(name)}
              onPress={() => setTab(name)}
              style={[styles.tab, name === tab && { backgroundColor: colors.fill_primary }]}
            >
              <QueltText FootnoteRegular={name !== tab} FootnoteEmphasized={name === tab} color={colors.figure_gray}>
                {name}
              </QueltText>
            </Touchable>
          ))}
        </View>
        <View style={[styles.page, { marginBottom: bottom }]}>
          {tab === 'Emoji' && recent && (
            <EmojiList place={place} recent={recent} isLow={isLow} onSelectEmoji={onSelectEmoji} onDeleteCharacter={onDeleteCharacter} />
          )}
          {tab === 'Gifs' && <GifPicker onSelectGif={sendGif} onInputFocus={() => setExpanded(true)} searchInputRef={search} />}
          {tab === 'Stickers' && (
            <View style={styles.note}>
              <QueltText BodyEmphasized color={colors.figure_gray}>
                Stickers coming soon
              </QueltText>
              <QueltText FootnoteRegular color={colors.figure_secondary}>
                This feature will be available in a future update
              </QueltText>
            </View>
          )}
        </View>
      </Animated.View>
    </KeepsFocus>
  );
}

const styles = StyleSheet.create({
  panel: { ...COLUMN, overflow: 'hidden' },
  away: { display: 'none' },
  head: { alignItems: 'center', paddingVertical: SPACING_8 },
  handle: { width: 36, height: 5, borderRadius: 3 },
  tabs: { flexDirection: 'row', marginHorizontal: SPACING_12, marginBottom: SPACING_8, padding: 2, borderRadius: 9 },
  tab: { flex: 1, alignItems: 'center', justifyContent: 'center', minHeight: 36, borderRadius: 7 },
  page: { flex: 1, minHeight: 0 },
  note: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: SPACING_4, padding: SPACING_24 },
});
