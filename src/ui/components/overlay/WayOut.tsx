import { Pressable, StyleSheet } from 'react-native';

type Props = { role?: 'button' | 'menuitem'; onPress: () => void };

/** Closes a box for who listens: they have no eyes for what lies beside it, and on a phone no key. */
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
