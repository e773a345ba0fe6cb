import { useNavigation } from '@react-navigation/native';
import { useHomeSearchText } from '@/navigation/home-search';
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
      onAction={() => navigation.navigate(ROUTES.ADD_CONVERSATION_SCREEN)}
    />
  );
}

/** Whoever is looked for may not be among the chats yet. */
export function NoHits({ query }: { query: string }) {
  const navigation = useNavigation();
  const searchPeople = () => {
    // The way back leads to the whole list, with the new chat in it, not to this search.
    useHomeSearchText.setState({ text: '' });
    navigation.navigate(ROUTES.ADD_CONVERSATION_SCREEN, { query });
  };
  return (
    <Blank
      glyph="magnifying-glass"
      title="Nothing found"
      text={`No chat and no message matches “${query}”. Somebody you don’t chat with yet is found among the people.`}
      action="Search all people"
      onAction={searchPeople}
    />
  );
}
