/** The speed at which a drag was let go. After a pause a browser's gesture still tells how fast the last movement was. */
export function releaseSpeed(speed: number, movedAt: number): number {
  'worklet';
  return Date.now() - movedAt > 100 ? 0 : speed;
}
