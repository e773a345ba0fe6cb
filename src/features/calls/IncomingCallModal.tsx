/*
 * Shows an incoming call over the app, with ringtone and vibration, and passes the choice to
 * `acceptCall` or `rejectCall`. The outer component keeps the last call after the store has
 * dropped it; the inner one then gets `isOver`, falls silent, slides out and reports back through
 * `onGone`, which removes it. Sound and movement are separate effects that both follow `isOver`,
 * so an answer, a refusal and a caller who gives up end the same way.
 */
import { useEffect, useRef, useState } from 'react';
import { Animated, Easing, StyleSheet, useWindowDimensions, Vibration, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { IncomingCall } from '@/calls/call-records';
import { useAsksForMicrophone, useIncomingCall } from '@/calls/call-store';
import { acceptCall, rejectCall } from '@/calls/incoming-calls';
import { getInitials } from '@/chat/people-names';
import { appState } from '@/platform/app/app-state';
import { events } from '@/platform/basics/events';
import { RingtoneService } from '@/platform/calls/ringtone-service';
import { useReducedMotion } from '@/platform/motion/motion';
import { keyboard } from '@/platform/screen/keyboard';
import { Touchable } from '@/platform/screen/touchable';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { Avatar } from '@/ui/components/pictures/Avatar';
import { GLYPHS, type GlyphName, QueltText, SPACING_16 } from '@/ui/design';
import { CallGround, KeyboardRest, UNLOCK } from './call-pieces';
import { PulsingRings } from './PulsingRings';
import { useCallNames } from './use-call-names';

/**
 * Milliseconds, on Android a wait and a vibration in turn: no wait, then three bursts of 500 with
 * 200 between them.
 */
const VIBRATION = [0, 500, 200, 500, 200, 500];
const FADE_MS = 300;
/**
 * The browser has no native driver. Elsewhere it can move opacity and transforms but not layout,
 * so the two animated values below should drive nothing else.
 */
const useNativeDriver = process.env.EXPO_OS !== 'web';

/** Somebody calls: above everything, until it is answered, declined or over. */
export function IncomingCallModal() {
  const ringing = useIncomingCall();
  // Keeps the last call on the screen while it slides out.
  const [shown, setShown] = useState(ringing);
  // Setting state while rendering makes React draw again at once, and the comparison ends that
  // after one round. A call that is over gives no `ringing`, so `shown` keeps the old one.
  if (ringing && ringing !== shown) setShown(ringing);
  // The key gives another call a fresh start: its own animation values, and buttons that haven't
  // been pressed.
  return shown && <RingingCall key={shown.callId} call={shown} isOver={!ringing} onGone={() => setShown(null)} />;
}

function RingingCall({ call, isOver, onGone }: { call: IncomingCall; isOver: boolean; onGone: () => void }) {
  const { callId, conversationId } = call;
  const { group, person } = useCallNames(conversationId, call.callerId);
  const caller = person || call.initiatedBy || 'Unknown Caller';
  const { width, height } = useWindowDimensions();
  // A phone on its side has no room for the buttons below.
  const isFlat = width > height && height < 560;
  const insets = useSafeAreaInsets();
  const isStill = useReducedMotion();
  const isAsked = useAsksForMicrophone();
  const [isChosen, setChosen] = useState(false);
  // Locks both buttons from the first press until its step is done, and also while the panel
  // slides out.
  const isBusy = isChosen || isOver;
  // Whoever opens the phone for a call finds it there.
  const [isSolid, setSolid] = useState(() => appState.current() !== 'active');
  // Starts one screen height down, at 800 on a screen 800 high, and springs up to 0. With reduced
  // motion, or when the app wasn't active at the first draw, it is in place from the start.
  const [offset] = useState(() => new Animated.Value(isStill || isSolid ? 0 : height));
  const [darkness] = useState(() => new Animated.Value(isSolid ? 1 : 0));
  // `onGone` is a new function at each redraw of the parent. Read through a ref it needn't be a
  // dependency of the animation effect, which would otherwise start over each time.
  const gone = useRef(onGone);
  gone.current = onGone;
  // A call is answered or declined, never closed by accident.
  const box = useDialog(!isOver, () => {});

  // The cleanup silences the phone both when the call is over and when the component is removed
  // while it still rings.
  useEffect(() => {
    if (isOver) return;
    keyboard.dismiss();
    Vibration.vibrate(VIBRATION, true);
    RingtoneService.playIncomingRingtone();
    return () => {
      Vibration.cancel();
      RingtoneService.stopIncomingRingtone();
    };
  }, [isOver]);

  // When `isOver` changes halfway through the entrance, the cleanup stops those animations and the
  // way out starts from where they were.
  useEffect(() => {
    const fade = Animated.timing(darkness, { toValue: isOver ? 0 : 1, duration: FADE_MS, useNativeDriver });
    const move = isOver
      ? Animated.timing(offset, { toValue: isStill ? 0 : height, duration: FADE_MS, easing: Easing.in(Easing.ease), useNativeDriver })
      : Animated.spring(offset, { toValue: 0, damping: 20, stiffness: 90, useNativeDriver });
    move.start();
    // A stopped fade reports `finished` as false and does nothing here. On the way out the slide
    // takes the same 300 ms as the fade, so the panel has left when `gone` removes it.
    fade.start(({ finished }) => {
      if (finished && isOver) gone.current();
      else if (finished) setSolid(true);
    });
    return () => {
      move.stop();
      fade.stop();
    };
  }, [isOver, isStill, height, offset, darkness]);

  // Silences the phone at the press, without waiting for the network. If the call still rings
  // after the step, the buttons work again but the sound stays off, since its effect depends on
  // `isOver` alone.
  const choose = (step: () => Promise<unknown>) => async () => {
    if (isBusy) return;
    setChosen(true);
    Vibration.cancel();
    RingtoneService.stopIncomingRingtone();
    await step();
    setChosen(false);
  };

  // The label does more than name the button: the pulsing rings appear where it is exactly
  // "Accept", so changing that word means changing the comparison too.
  const button = (glyph: GlyphName, label: string, color: string, onPress: () => void) => (
    <View style={styles.column}>
      <View style={styles.place}>
        {label === 'Accept' && !isBusy && <PulsingRings color={color} />}
        <Touchable
          role="button"
          aria-label={`${label} call`}
          disabled={isBusy}
          onPress={onPress}
          style={[styles.button, { backgroundColor: color }, isBusy && { opacity: 0.6 }]}
        >
          <QueltText Title2_Emphasized aria-hidden color="#FFFFFF">
            {GLYPHS[glyph].char}
          </QueltText>
        </Touchable>
      </View>
      <QueltText SubheadRegular aria-hidden color="#FFFFFF">
        {label}
      </QueltText>
    </View>
  );

  // While it slides out, the ground is no longer solid and lets touches through, so the app below
  // can be used before the panel is gone.
  return (
    <CallGround isSolid={isSolid && !isOver} style={[styles.ground, isOver && { pointerEvents: 'none' }]}>
      <Animated.View style={[styles.dark, { opacity: darkness }]} />
      <Animated.View
        ref={box}
        role="alertdialog"
        aria-label={`${caller} is calling${group ? ` ${group}` : ''}`}
        style={[
          styles.panel,
          isFlat ? styles.flat : { paddingTop: insets.top + 76, paddingBottom: insets.bottom + 40 },
          { transform: [{ translateY: offset }] },
        ]}
      >
        <KeyboardRest style={[styles.caller, isFlat && styles.beside]}>
          <Avatar size={186} initial={getInitials(caller)} backgroundColor="#3A3B40" textColor="#FFFFFF" isBorderless />
          <QueltText Title1_Strong role="heading" numberOfLines={3} color="#FFFFFF" style={styles.name}>
            {caller}
          </QueltText>
          <QueltText SubheadRegular numberOfLines={3} color="rgba(255, 255, 255, 0.7)" style={styles.kind}>
            {isAsked ? UNLOCK : group ? `Mivra voice call in ${group}` : 'Mivra voice call'}
          </QueltText>
        </KeyboardRest>
        <View style={styles.buttons}>
          {button(
            'Phone-down-fill',
            'Decline',
            '#FF3B30',
            choose(() => rejectCall(callId, 'declined', call.callActionToken)),
          )}
          {button(
            'phone-fill',
            'Accept',
            '#34C759',
            choose(async () => {
              // A failed answer comes back as an `Error` value, hence the check instead of a
              // `catch`. The toast explains why the call is still there to be tried again.
              const answer = await acceptCall(call);
              if (answer instanceof Error) events.emit('toast', "The call couldn't be answered. Check your connection and try again.");
            }),
          )}
        </View>
      </Animated.View>
    </CallGround>
  );
}

const styles = StyleSheet.create({
  ground: { overflow: 'hidden' },
  dark: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, backgroundColor: '#000000' },
  panel: { flex: 1, backgroundColor: '#000000', justifyContent: 'space-between', alignItems: 'center' },
  flat: { flexDirection: 'row', justifyContent: 'space-evenly' },
  beside: { flexShrink: 1 },
  caller: { alignItems: 'center', paddingHorizontal: 24 },
  name: { marginTop: 24, marginBottom: 4, textAlign: 'center' },
  kind: { textAlign: 'center' },
  buttons: { flexDirection: 'row', gap: 94, paddingHorizontal: SPACING_16 },
  column: { alignItems: 'center', gap: 16 },
  place: { width: 84, height: 84, alignItems: 'center', justifyContent: 'center' },
  button: { width: 68, height: 68, borderRadius: 34, alignItems: 'center', justifyContent: 'center' },
});
