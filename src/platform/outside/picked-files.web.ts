const MOST = 200;
const picked = new Map<string, File>();

/** Files that a person has chosen stay where they are; an address stands for each until it is copied. */
export function addressOfPicked(file: File): string {
  const address = URL.createObjectURL(file);
  picked.set(address, file);
  return address;
}

/** Before others are chosen: of those that were chosen at once all are needed, however many they are. */
export function forgetOldPicks() {
  for (const oldest of picked.keys()) {
    if (picked.size <= MOST) break;
    picked.delete(oldest);
    URL.revokeObjectURL(oldest);
  }
}

export const pickedFile = (address: string) => picked.get(address);
