import { Pressable, StyleSheet } from 'react-native';

type Props = { role?: 'button' | 'menuitem'; onPress: () => void };

/** An invisible close button for screen readers: they can't press beside the box, and phones have no Escape key. */
export const WayOut = ({ role = 'button', onPress }: Props) => (
  <Pressable
    role={role}
    aria-label="Close"
    tabIndex={-1}
    onPress={onPress}
    style={styles.unseen}
    {...({ dataSet: { unseen: '' } } as object)}
  />
);

const styles = StyleSheet.create({ unseen: { position: 'absolute', bottom: 0, width: 1, height: 1 } });
