import { StyleSheet } from 'react-native';
import { useTheme } from '@/ui/design';
import { SearchBox } from './SearchBox';

type Props = {
  placeholder: string;
  text: string;
  onChange: (text: string) => void;
  /** in place of an empty text, where a search has more to end */
  onClear?: () => void;
  /** Cards lie on a shaded ground, and the box is one of them. */
  isOnCards?: boolean;
};

/** Stands above a list and searches it. */
export function ListSearch({ placeholder, text, onChange, onClear = () => onChange(''), isOnCards = false }: Props) {
  const { colors } = useTheme();
  const ground = isOnCards ? colors.background_grouped_secondary : colors.fill_secondary;
  return (
    <SearchBox
      placeholder={placeholder}
      searchText={text}
      onChangeText={onChange}
      onClose={onClear}
      containerStyle={[styles.box, { backgroundColor: ground, borderColor: ground }]}
    />
  );
}

const styles = StyleSheet.create({ box: { minHeight: 42, height: 42, borderRadius: 21 } });
