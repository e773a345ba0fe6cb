/*
 * Shows one video through an expo-video player, either with the native controls or as a muted,
 * cropped still without them. It keeps in step with the app's other sounds over the shared events:
 * it announces when it starts to play, and pauses when something else needs the quiet.
 */
import { useVideoPlayer, VideoView } from 'expo-video';
import { useEffect } from 'react';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { useShownAddress } from '@/platform/media/shown-address';

type Props = {
  address: string;
  /** Shows the first picture and no more. */
  isStill?: boolean;
  /** A video that is no longer looked at falls silent. */
  isCurrent?: boolean;
};

export function VideoFile({ address, isStill = false, isCurrent = false }: Props) {
  const shown = useShownAddress(address);
  // An address that is still empty becomes null, which gives the player no source for now.
  const player = useVideoPlayer(shown || null, (created) => {
    created.muted = isStill;
  });
  useEffect(() => {
    if (!shown) return;
    const listener = player.addListener('statusChange', ({ error }) => error && log.error('Video loading error:', error));
    return () => listener.remove();
  }, [player, shown]);
  useEffect(() => {
    if (!isCurrent) player.pause();
    const stops = [
      events.on('listens', () => player.pause()),
      events.on('callRings', () => player.pause()),
      events.on('plays', (what) => what === 'sound' && player.pause()),
    ];
    // Its own announcement says 'video', and the listener above pauses only for 'sound', so
    // starting to play doesn't stop it again.
    const listener = player.addListener('playingChange', ({ isPlaying }) => isPlaying && events.emit('plays', 'video'));
    return () => {
      listener.remove();
      for (const stop of stops) stop();
    };
  }, [player, isCurrent]);
  return (
    <VideoView
      player={player}
      nativeControls={!isStill}
      contentFit={isStill ? 'cover' : 'contain'}
      style={{ width: '100%', height: '100%' }}
    />
  );
}
