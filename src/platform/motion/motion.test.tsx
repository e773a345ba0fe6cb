/*
 * Mounts an endless animation in a real browser and counts requested frames to see that unmounting
 * ends it.
 */
import { useEffect } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import Animated, { useAnimatedStyle, useSharedValue, withRepeat, withTiming } from './motion';

afterEach(() => void vi.restoreAllMocks());

function Pulse() {
  const size = useSharedValue(1);
  // The -1 repeats without end, so nothing but the unmounting can stop it.
  useEffect(() => size.set(withRepeat(withTiming(2, { duration: 100 }), -1)), [size]);
  return <Animated.View style={useAnimatedStyle(() => ({ opacity: size.get() }))} />;
}

test('what moves without end stops when it has left the screen', async () => {
  const frames = vi.spyOn(window, 'requestAnimationFrame');
  const screen = await render(<Pulse />);
  await expect.poll(() => frames.mock.calls.length).toBeGreaterThan(3);
  await screen.unmount();
  // A frame asked for before the unmounting may still run; it gets 100 ms before the count starts
  // anew.
  await new Promise((done) => setTimeout(done, 100));
  frames.mockClear();
  await new Promise((done) => setTimeout(done, 200));
  expect(frames).not.toHaveBeenCalled();
});
