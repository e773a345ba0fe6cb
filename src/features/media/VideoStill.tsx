import { useVideoPlayer, VideoView } from 'expo-video';
import { useShownAddress } from '@/platform/shown-address';

/** The first picture of a video that has no still of its own. */
export function VideoStill({ address }: { address: string }) {
  const shown = useShownAddress(address);
  const player = useVideoPlayer(shown || null, (created) => {
    created.muted = true;
  });
  return <VideoView player={player} nativeControls={false} contentFit="cover" style={{ width: '100%', height: '100%' }} />;
}
