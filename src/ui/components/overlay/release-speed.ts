/** The speed at which a drag was released. Browsers report the speed of the last movement, even after a pause: that counts as 0. */
export function releaseSpeed(speed: number, movedAt: number): number {
  'worklet';
  return Date.now() - movedAt > 100 ? 0 : speed;
}
