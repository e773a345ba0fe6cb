/*
 * Puts the active call on the screen. useCallRoom gives the live state of the room, while the call
 * store holds what the person has chosen, such as mute and speaker. The camera buttons act
 * straight on the room. Mute goes into the store, and useCallRoom hands it on to the room from
 * there; the speaker changes the audio route first and the store after it. The time counts only
 * while the room is connected and a peer is in it, and otherwise a line of text says what is being
 * waited for.
 */
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { hangUp } from '@/calls/call-control';
import { callActions, talk, useCallDuration, useCallStore } from '@/calls/call-store';
import { phoneCalls } from '@/calls/phone-calls';
import { getInitials } from '@/chat/people-names';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { callMedia } from '@/platform/calls/call-media';
import { proximityService } from '@/platform/calls/proximity-service';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { Avatar } from '@/ui/components/pictures/Avatar';
import { QueltText } from '@/ui/design';
import { CallControlButton, CallGround, CallTimer, KeyboardRest } from './call-pieces';
import { useCallNames } from './use-call-names';
import { useCallRoom } from './use-call-room';

/** Seconds for which both were here; a pause stops the count, and it goes on from there. So does a call that one comes back into. */
function useSeconds(isRunning: boolean) {
  // The stored duration is only the starting value: useState ignores what the hook gives on later
  // renders.
  const [seconds, setSeconds] = useState(useCallDuration());
  // The effect below depends on isRunning alone, so its closure would see an old value of seconds.
  // The ref carries the current count from one run to the next.
  const latest = useRef(seconds);
  useEffect(() => {
    if (!isRunning) return;
    // Phones hold timers up while nobody looks.
    const begunAt = clock.now() - latest.current * 1000;
    // Each reading is worked out from the clock, not by adding up ticks, so late or missed ticks
    // cost nothing. With 65 seconds counted and the clock at 1,000,000, begunAt is 935,000; a
    // reading 2.4 seconds later gives floor(67.4), so 67.
    const read = () => {
      // The count also goes into the shared talk object, outside React state, so it isn't lost
      // with the state of this component.
      latest.current = talk.seconds = Math.floor((clock.now() - begunAt) / 1000);
      setSeconds(latest.current);
    };
    // Twice a second, so that a tick that comes a little late doesn't make the display skip a
    // second. Setting the same number again changes nothing on the screen.
    const timer = setInterval(read, 500);
    // The last reading takes in the time since the latest tick; without it every pause would lose
    // that part. Parts of a second are dropped by the floor: a stop at 67.9 goes on from 67.
    return () => {
      clearInterval(timer);
      read();
    };
  }, [isRunning]);
  return seconds;
}

/** The call in progress. What its buttons show is what the room does. */
export function LiveKitCallContent({ callId }: { callId: string }) {
  const insets = useSafeAreaInsets();
  // The callback is empty, so the dialog hook can't end or hide the call through it.
  const box = useDialog(true, () => {});
  const { room, connection, hasPeer, hasTalked, names, peerVideos, ownVideo, isCameraOn, isMirrored, isEncrypted, isSilenced } =
    useCallRoom(callId);
  const { width, height } = useWindowDimensions();
  // A phone on its side, say 390 high, gets the smaller avatar and tighter spacing, so that the
  // name and the buttons still fit.
  const isLow = height < 480;
  const { peerName, isMuted, isSpeakerOn, isInitiator, conversationId } = useCallStore();
  const { group, person } = useCallNames(conversationId);
  // A group's name goes first, then the joined names if the room gives more than one: 'Anna' and
  // 'Ben' without a group become 'Anna, Ben'. A single name from the room isn't used here; person,
  // found on this device, comes before the peerName of the store. The || also passes over empty
  // strings, which ?? would keep.
  const name = group ?? (names.length > 1 ? names.join(', ') : person || peerName || 'Unknown');
  const isConnected = connection === 'connected';
  // Being connected isn't enough: while one waits alone in the room, the count stands still.
  const seconds = useSeconds(isConnected && hasPeer);

  // True when the phone is likely to be held to the ear: sound can be routed and goes to the
  // earpiece, and the camera is off. A peer isn't required, so it also holds while waiting in a
  // connected room.
  const atEar = callMedia.audio.canChoose && !isSpeakerOn && !isCameraOn && isConnected;
  useEffect(() => {
    // The cleanup runs when any of these conditions ends and also when the call leaves the screen,
    // so the proximity service doesn't stay on after the call.
    if (!atEar) return;
    proximityService.setIsEnabled(true);
    return () => proximityService.setIsEnabled(false);
  }, [atEar]);

  // isMuted is the value of this render, so both calls get the same new state although the first
  // has already changed the store. The room isn't called here: an effect in useCallRoom follows
  // the store.
  const toggleMute = () => {
    callActions.setMuted(!isMuted);
    phoneCalls.muted(callId, !isMuted);
  };
  const toggleSpeaker = async () => {
    try {
      // The store changes only once the route has. If choose fails, the button and atEar go on
      // showing the route that was there before.
      await callMedia.audio.choose(isSpeakerOn ? 'earpiece' : 'speaker');
      callActions.setSpeaker(!isSpeakerOn);
    } catch (error) {
      log.error('[Audio] Error toggling speaker:', error);
    }
  };

  // The order matters. hasTalked is asked first, so a call that loses its connection or its peer
  // after talking says 'Reconnecting...' and not 'Connecting...'. Of those who are connected but
  // haven't talked yet, the one who called sees 'Waiting' and the one who was called sees the text
  // about keys.
  const waiting = hasTalked
    ? 'Reconnecting...'
    : !isConnected
      ? 'Connecting...'
      : isInitiator
        ? 'Waiting'
        : 'Exchanging encryption keys...';

  // Made once and placed in one of two spots below: under the name while there is no peer video,
  // at the top over the pictures when there is.
  const status = (
    <View style={styles.status}>
      {isConnected && hasPeer ? (
        <CallTimer seconds={seconds} isEncrypted={isEncrypted} />
      ) : (
        <QueltText SubheadRegular role="status" color="rgba(255, 255, 255, 0.7)">
          {waiting}
        </QueltText>
      )}
    </View>
  );

  // Later siblings lie over earlier ones: the peers' pictures cover the avatar and name, then come
  // the status, the person's own picture and the buttons. Moving the pictures further down would
  // hide the controls. Several pictures share the space side by side in a wide window and one
  // under another in a tall one.
  return (
    <CallGround>
      <View ref={box} role="dialog" aria-label={`Call with ${name}`} style={[styles.view, { paddingTop: insets.top }]}>
        <KeyboardRest style={[styles.middle, isLow && styles.low]}>
          <Avatar
            size={isLow ? 96 : 160}
            initial={getInitials(name)}
            backgroundColor="rgba(255, 255, 255, 0.14)"
            textColor="#FFFFFF"
            isBorderless
          />
          <QueltText Title1_Strong role="heading" numberOfLines={3} color="#FFFFFF" style={styles.centred}>
            {name}
          </QueltText>
          {group && names.length > 0 && (
            <QueltText SubheadRegular numberOfLines={3} color="rgba(255, 255, 255, 0.7)" style={styles.centred}>
              {names.join(', ')}
            </QueltText>
          )}
          {!peerVideos.length && status}
        </KeyboardRest>
        {peerVideos.length > 0 && (
          <>
            {/* The name stands behind until the first picture comes. */}
            <View style={[styles.fill, { flexDirection: width > height ? 'row' : 'column' }]}>
              {peerVideos.map((track) => (
                <callMedia.VideoView key={track.sid} track={track} style={styles.share} />
              ))}
            </View>
            <View style={[styles.top, { top: insets.top + 16 }]}>{status}</View>
          </>
        )}
        {ownVideo && (
          <callMedia.VideoView track={ownVideo} isMirrored={isMirrored} isAbove style={[styles.own, { top: insets.top + 60 }]} />
        )}
        <View style={[styles.foot, { bottom: insets.bottom + (isLow ? 16 : 48) }]}>
          {isSilenced && (
            <QueltText BodyEmphasized role="button" color="#FFFFFF" onPress={room.unsilence} style={styles.sound}>
              Turn on the sound
            </QueltText>
          )}
          <View style={styles.controls}>
            {callMedia.audio.canChoose && (
              <CallControlButton
                glyph={isSpeakerOn ? 'speaker-wave-3-fill' : 'speaker-wave-1'}
                label={isSpeakerOn ? 'Turn off speaker' : 'Turn on speaker'}
                isActive={isSpeakerOn}
                onPress={toggleSpeaker}
              />
            )}
            <CallControlButton
              glyph={isCameraOn ? 'video-fill' : 'video-slash-fill'}
              label={isCameraOn ? 'Turn off camera' : 'Turn on camera'}
              isActive={isCameraOn}
              onPress={() => void room.setCamera(!isCameraOn)}
            />
            {isCameraOn && callMedia.canFlipCamera && (
              <CallControlButton
                glyph="arrow-trianglehead-2-clockwise-rotate-90"
                label="Other camera"
                onPress={() => void room.flipCamera()}
              />
            )}
            <CallControlButton
              glyph={isMuted ? 'mic' : 'mic-fill'}
              label={isMuted ? 'Unmute' : 'Mute'}
              isActive={!isMuted}
              isCrossedOut={isMuted}
              onPress={toggleMute}
            />
            <CallControlButton glyph="Phone-down-fill" label="Hang up" isDestructive onPress={() => void hangUp(callId)} />
          </View>
        </View>
      </View>
    </CallGround>
  );
}

/**
 * The bottom padding of middle keeps the name clear of the buttons, which are 58 high: 48 + 58 =
 * 106 fits in 120, and in a low window 16 + 58 = 74 fits in 90, not counting the inset. The zero
 * minimums of share let pictures shrink below their natural size, so that all of them fit.
 */
const styles = StyleSheet.create({
  view: { flex: 1 },
  fill: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
  share: { flex: 1, minHeight: 0, minWidth: 0 },
  middle: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: 16, paddingHorizontal: 24, paddingBottom: 120 },
  low: { paddingBottom: 90, gap: 12 },
  centred: { textAlign: 'center' },
  // Nothing moves when the timer takes the text's place.
  status: { height: 28, justifyContent: 'center' },
  top: { position: 'absolute', left: 0, right: 0, alignItems: 'center' },
  own: {
    position: 'absolute',
    right: 16,
    width: 120,
    height: 160,
    borderRadius: 12,
    borderWidth: 2,
    borderColor: 'rgba(255, 255, 255, 0.6)',
    overflow: 'hidden',
    backgroundColor: '#1C1C1E',
    boxShadow: '0 4px 16px rgba(0, 0, 0, 0.4)',
  },
  foot: { position: 'absolute', left: 0, right: 0, alignItems: 'center', gap: 16 },
  controls: { flexDirection: 'row', justifyContent: 'center', gap: 16 },
  sound: { paddingHorizontal: 20, paddingVertical: 12, borderRadius: 22, overflow: 'hidden', backgroundColor: 'rgba(255, 255, 255, 0.24)' },
});
