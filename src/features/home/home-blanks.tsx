import { useNavigation } from '@react-navigation/native';
import { ROUTES } from '@/navigation/routes';
import { Blank } from '@/ui/components/waiting/Blank';

export function FirstStep() {
  const navigation = useNavigation();
  return (
    <Blank
      glyph="bubble-left-and-bubble-right"
      title="Say hello to someone"
      text="Find a friend by name and write the first message."
      action="Find a friend"
      onAction={() => navigation.navigate(ROUTES.ADD_CONVERSATION_SCREEN as never)}
    />
  );
}

export const NoHits = ({ query }: { query: string }) => (
  <Blank glyph="magnifying-glass" title="Nothing found" text={`No chat and no message matches “${query.trim()}”.`} />
);
