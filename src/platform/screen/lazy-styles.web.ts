import { StyleSheet } from 'react-native';

const { create } = StyleSheet;

/**
 * The browser's React Native makes rules of every style as soon as a file is read, for all the screens that nobody opens. Each style waits
 * here until something wears it.
 */
StyleSheet.create = ((styles: Record<string, object>) => {
  const worn = {};
  for (const name of Object.keys(styles))
    Object.defineProperty(worn, name, {
      enumerable: true,
      configurable: true,
      get() {
        const value = create({ [name]: styles[name] as object })[name];
        Object.defineProperty(worn, name, { value, enumerable: true });
        return value;
      },
    });
  return worn;
}) as typeof create;
