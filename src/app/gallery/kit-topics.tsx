/*
 * Shows parts of the design kit in three groups: headers, rows and controls, with each example
 * wrapped in a named Sample. The handlers passed in are either a shared function that does nothing
 * or setters of state kept inside the group, so using a control changes only the group it sits in.
 * The groups share no state with each other, and the map at the end is the way to reach them.
 */
import { useState } from 'react';
import {
  Button,
  CardView,
  DateSelector,
  GLYPHS,
  Header,
  icons,
  ListCard,
  NavigationHeader,
  QueltText,
  QueltTextInput,
  SwipeableListItem,
  SwitchView,
} from '@/ui/design';
import { Sample } from './Sample';

/**
 * Stands in wherever a text may outgrow its place: a centred title, a row's name, a card's title
 * and subtitle. The row's message joins it twice, to be longer still.
 */
const LONG = 'A name that is much longer than any screen is wide, with a second half that nobody will ever read';
const nothing = () => {};

/**
 * Icons are given in two forms here: Header.Right takes the char of a glyph, while
 * NavigationHeader takes an entry of icons. The last header puts the overlong title beside a back
 * label, where the two compete for room.
 */
const KitHeaders = () => (
  <>
    <Sample name="Header" bare>
      <Header>
        <Header.Row>
          <Header.Left backIcon label="Chats" onBackPress={nothing} />
          <Header.Center>
            <QueltText BodyEmphasized>Settings</QueltText>
          </Header.Center>
          <Header.Right
            icons={[
              { name: GLYPHS.edit.char, label: 'Edit' },
              { name: GLYPHS['menu-vertical'].char, label: 'More' },
            ]}
          />
        </Header.Row>
        <Header.Title title="Large title" />
        <Header.Search placeholder="Search" />
      </Header>
    </Sample>
    <Sample name="Header with a contact" bare>
      <Header>
        <Header.Row>
          <Header.Left isContact isOnline contactName="AB" contactTitle="Ada Byron" contactSubTitle="online" />
          <Header.Right isButton buttonTitle="Done" />
        </Header.Row>
      </Header>
    </Sample>
    <Sample name="NavigationHeader" bare>
      <NavigationHeader backIcon title="Title" showCenterSubtitle subtitle="Subtitle" iconsList={[{ name: icons.search }]} />
      <NavigationHeader backIcon label="Back" title={LONG} titlePosition="center" />
    </Sample>
  </>
);

/**
 * The rows go from full to sparse: one with every kind of metadata, one with overlong text, one
 * without a fallback name that is typing, and one deleted without a message.
 */
function KitRows() {
  const [isOn, setOn] = useState(true);
  const [isSelected, setSelected] = useState(true);
  return (
    <>
      <Sample name="SwipeableListItem: swipe both ways" bare>
        <SwipeableListItem onPress={nothing}>
          <SwipeableListItem.Avatar fallbackName="Ada Byron" />
          <SwipeableListItem.Content name="Ada Byron" message="See you at the station, platform four" />
          <SwipeableListItem.Metadata timestamp="12:45" unreadCount={3} isMentioned isPinned pinnedIcon={GLYPHS['pin-fill'].char} />
          <SwipeableListItem.SwipeActions
            readStatus="unread"
            showPinAction
            onTogglePin={nothing}
            onMute={nothing}
            onArchive={nothing}
            onMore={nothing}
          />
        </SwipeableListItem>
        <SwipeableListItem>
          <SwipeableListItem.Avatar fallbackName="🌻 Garden" />
          <SwipeableListItem.Content name={LONG} message={`${LONG}. ${LONG}`} />
          <SwipeableListItem.Metadata timestamp="Yesterday" />
        </SwipeableListItem>
        <SwipeableListItem>
          <SwipeableListItem.Avatar />
          <SwipeableListItem.Content name="Kim" isTyping />
        </SwipeableListItem>
        <SwipeableListItem>
          <SwipeableListItem.Avatar fallbackName="Lee" />
          <SwipeableListItem.Content name="Lee" isDeleted />
        </SwipeableListItem>
      </Sample>
      <Sample name="SwipeableListItem, being selected" bare>
        <SwipeableListItem isSelection selected={isSelected} onSelectChange={setSelected}>
          <SwipeableListItem.Selection />
          <SwipeableListItem.Avatar fallbackName="Ada Byron" />
          <SwipeableListItem.Content name="Ada Byron" message="Selected by a tap" />
        </SwipeableListItem>
      </Sample>
      <Sample name="ListCard">
        <CardView>
          <ListCard title="Notifications" isLeftIcon leftIconName={GLYPHS.bell.char} showToggle toggleValue={isOn} onToggleChange={setOn} />
          <ListCard title="Theme" showDetail detail="System" isRightIcon rightIconName={GLYPHS['chevron-right'].char} />
          <ListCard title={LONG} subtitle={LONG} tallList />
        </CardView>
      </Sample>
    </>
  );
}

function KitControls() {
  // Both live switches hang on this one value, the medium one inverted. At first small is on and
  // medium off; turning medium on calls setOn(!true), so small goes off with it. The disabled
  // switch is fixed at on.
  const [isOn, setOn] = useState(true);
  const [text, setText] = useState('');
  // The date is built on each render, but only the first is kept, so the chosen day stays until
  // the selector changes it.
  const [day, setDay] = useState(new Date());
  return (
    <>
      <Sample name="Button">
        <Button name="Logout" />
      </Sample>
      <Sample name="SwitchView">
        <SwitchView aria-label="Small" switchSize="small" toggleValue={isOn} onToggleChange={setOn} />
        <SwitchView aria-label="Medium" toggleValue={!isOn} onToggleChange={() => setOn(!isOn)} />
        <SwitchView aria-label="Disabled" switchSize="large" toggleValue disabled />
      </Sample>
      <Sample name="QueltTextInput">
        <QueltTextInput label="Name" placeholder="Your name" value={text} onChangeText={setText} bottomSeparator />
      </Sample>
      <Sample name="DateSelector">
        <DateSelector selectedDate={day} onDateChange={setDay} headerTitle="Day" />
      </Sample>
    </>
  );
}

/**
 * The values are components, not elements: nothing is rendered, and no state exists, until one of
 * them is mounted.
 */
export const kitTopics = { 'Kit headers': KitHeaders, 'Kit rows': KitRows, 'Kit controls': KitControls };
