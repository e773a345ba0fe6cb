let compare: Intl.Collator['compare'] | undefined;

/** As people order names where the device is. `localeCompare` makes the rules anew for each two of them, which phones take long for. */
export function compareNames(one: string, other: string): number {
  compare ??= new Intl.Collator().compare;
  return compare(one, other);
}
