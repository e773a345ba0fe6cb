import { useSyncExternalStore } from 'react';
import { Dimensions, Platform } from 'react-native';

const watch = (changed: () => void) => {
  const subscription = Dimensions.addEventListener('change', changed);
  return () => subscription.remove();
};
const fontScale = () => Dimensions.get('window').fontScale;

/** The divisor for nominal sizes. It cancels the platform's font scale, which multiplies them again. */
export function useFontDivisor() {
  const scale = useSyncExternalStore(watch, fontScale, fontScale);
  return Platform.OS === 'ios' ? scale : scale * 1.1;
}

/** The variants whose flags are set, in the table's order, and the inputs that are no flags of the table. */
export function chosenVariants<Variant, Rest>(table: Record<string, Variant>, inputs: object): [Variant[], Rest] {
  const rest: Record<string, unknown> = {};
  const set = new Set<string>();
  for (const [name, value] of Object.entries(inputs)) {
    if (!Object.hasOwn(table, name)) rest[name] = value;
    else if (value) set.add(name);
  }
  const chosen = set.size > 0 ? Object.entries(table).flatMap(([name, variant]) => (set.has(name) ? [variant] : [])) : [];
  return [chosen, rest as Rest];
}
